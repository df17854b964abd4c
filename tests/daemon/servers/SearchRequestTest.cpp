/*
 * Checks the exact bytes that CreateSearchData makes of the search parameters, for a server and
 * for Kad. Text and conditions become one expression in prefix order, in which the two kinds of
 * reader differ in how conditions are written and where the operators stand. The last tests cover
 * the limits at which an error is returned.
 */
#include "daemon/servers/SearchRequest.h"

#include <gtest/gtest.h>

#include "support/Hex.h"

namespace {

/// What stands between "|" in the expected bytes is only there to be read.
std::string Expected(std::string text)
{
	std::erase(text, '|');
	// The way through bytes and back gives the expected text the same spelling as the result,
	// whatever spaces or letters it was written with.
	return HexOf(FromHex(text));
}

std::string RequestOf(const CSearchParams& params, SearchReader reader)
{
	const SearchRequest request = CreateSearchData(params, reader);
	EXPECT_TRUE(request.errors.empty());
	return HexOf(request.bytes);
}

constexpr uint64_t LARGE = 5'000'000'000;

} // namespace

TEST(SearchRequest, AServerReadsTextsAndConditions)
{
	struct Case {
		CSearchParams params;
		std::string expected;
	};
	// 0000 is AND and 0001 is OR. 01 starts a text, with its length in two bytes, lowest first:
	// 0500 for "a b c". Words alone travel as one text, and empty ones vanish. 1,000,000 is
	// 0xF4240 and becomes 40420F00; the larger limit does not fit four bytes and takes eight.
	// "Iso" is sent as "Pro".
	for (const auto& [params, expected] : std::vector<Case>{
	         {{"a b c", "", "", 0, 0, 0}, "01 0500 6120622063"},
	         {{"a \"\" b", "Any", "", 0, 0, 0}, "01 0300 612062"},
	         {{"abc", "", "", 1'000'000, 0, 0}, "0000 | 01 0300 616263 | 03 01 83 24 01000000 40420F00"},
	         {{"a OR b", "Audio", "", 0, 0, 0},
	             "0000 | 0001 | 01 0100 61 | 01 0100 62 | 02 0500 417564696F 0100 25"},
	         {{"\"\"", "Pro", "", 0, 0, 0}, "02 0300 50726F 0100 25"},
	         {{"a", "Iso", "iso", 1'000'000, LARGE, 5},
	             "0000 | 01 0100 61 | 0000 | 02 0300 50726F 0100 25 | 0000 | 03 01 83 24 01000000 40420F00 |"
	             "0000 | 03 02 A9 24 01000000 00F2052A01000000 | 0000 | 03 01 89 35 01000000 05 |"
	             "02 0300 69736F 0100 26"},
	     }) {
		const std::string bytes = Expected(expected);
		EXPECT_EQ(RequestOf(params, SearchReader::Server), bytes) << params.text;
	}
}

TEST(SearchRequest, AnExtensionMayHaveADotOrAStar)
{
	for (const char* const typed : {"mp3", ".mp3", "*.mp3", " mp3 \t"}) {
		EXPECT_EQ(RequestOf({"a", "", typed, 0, 0, 0}, SearchReader::Server),
		    Expected("0000 | 01 0100 61 | 02 0300 6D7033 0100 26"))
		    << typed;
	}
	EXPECT_EQ(RequestOf({"a", "", "*", 0, 0, 0}, SearchReader::Server), Expected("01 0100 61"));
}

TEST(SearchRequest, KadHasItsOwnFormOfConditions)
{
	// All five ANDs that join the six parts stand in front, while a server gets each before its
	// own part. Numbers come before their comparison, and names of tags have no length.
	EXPECT_EQ(RequestOf({"a NOT b", "Arc", "zip", 1'000'000, LARGE, 5}, SearchReader::Kad),
	    Expected("0000 0000 0000 0000 0000 | 0002 | 01 0100 61 | 01 0100 62 | 02 0300 50726F 25 |"
	             "03 40420F00 03 24 | 08 00F2052A01000000 04 24 | 03 05000000 03 35 | 02 0300 7A6970 26"));
}

TEST(SearchRequest, TurkishWordsAreAlsoLookedForAsNamesInCapitalsHaveThem)
{
	// The dotless letter takes two bytes, C4B1, so the second text has length 8 instead of 7. The
	// OR covers both spellings, and the AND before it applies the type to either.
	EXPECT_EQ(RequestOf({wxString::FromUTF8("altın a"), "Audio", "", 0, 0, 0}, SearchReader::Kad),
	    Expected("0000 | 0001 | 01 0700 616C74696E2061 | 01 0800 616C74C4B16E2061 | 02 0500 417564696F 25"));
}

TEST(SearchRequest, TenOperatorsAreEnough)
{
	// One OR and the nine implied ANDs between "b" and "k" make ten operators; " l" adds the
	// eleventh. Thirteen words without an operator are a single text of 13 + 12 = 25 bytes, which
	// is 0x19.
	wxString text = "a OR b c d e f g h i j k";
	EXPECT_TRUE(CreateSearchData({text, "", "", 0, 0, 0}, SearchReader::Server).errors.empty());
	EXPECT_EQ(CreateSearchData({text + " l", "", "", 0, 0, 0}, SearchReader::Server).errors,
	    std::vector<wxString>{"Search expression is too complex"});
	EXPECT_EQ(RequestOf({"a b c d e f g h i j k l m", "", "", 0, 0, 0}, SearchReader::Server),
	    Expected("01 1900 6120622063206420652066206720682069206A206B206C206D"))
	    << "words alone need none";
}

TEST(SearchRequest, ATextWithoutEndIsRefused)
{
	// A length has two bytes, which end at 65,535, so 70,000 characters cannot be written, neither
	// as text nor as extension.
	for (const CSearchParams& params : std::vector<CSearchParams>{
	         {wxString('a', 70'000), "", "", 0, 0, 0}, {"a", "", wxString('a', 70'000), 0, 0, 0}}) {
		EXPECT_EQ(CreateSearchData(params, SearchReader::Kad).errors,
		    std::vector<wxString>{"Search expression is too complex"});
	}
}
