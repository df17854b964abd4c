/*
 * Small helpers for texts, numbers in names, pieces of lists, containers and digests are called
 * with fixed input, mostly from tables of input and expected result. Texts beyond ASCII pass
 * through one conversion from UTF-8, so the tests don't depend on the locale. A failing row prints
 * its input where the table alone would not tell which one it was.
 */
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "libs/common/ContainerHelpers.h"
#include "libs/common/MD5Sum.h"
#include "libs/common/NaturalCompare.h"
#include "libs/common/SeparatorTokenizer.h"
#include "libs/common/StringFunctions.h"

namespace {

wxString Utf8(const char* text)
{
	return wxString::FromUTF8(text);
}

} // namespace

TEST(StringFunctions, HexadecimalDigitsHaveAValue)
{
	// A wrong digit makes the whole result 0. Of a longer number the lower 16 bits remain, so
	// 0x10000 gives 0 and 0x12345 gives 0x2345.
	for (const auto& [text, value] : std::vector<std::pair<const char*, int>>{{"41", 65}, {"ff", 255},
	         {"4g", 0}, {"10000", 0}, {"12345", 0x2345}, {"", 0}, {"@1", 0}, {"я", 0}}) {
		EXPECT_EQ(HexPairToInt(Utf8(text)), value) << text;
	}
}

TEST(StringFunctions, EscapedTextIsReadAsUtf8WhereItIs)
{
	// Incomplete or wrong escapes and an escaped zero byte stay as written. C3 A9 is "é" in UTF-8;
	// E9 alone isn't valid there and is read as Latin-1.
	for (const auto& [text, expected] : std::vector<std::pair<const char*, const char*>>{
	         {"%41%42", "AB"},
	         {"100%", "100%"},
	         {"%zz%4", "%zz%4"},
	         {"%00", "%00"},
	         {"%C3%A9", "é"},
	         {"%E9", "é"},
	         {"é%41", "éA"},
	         {"", ""},
	     }) {
		EXPECT_EQ(UnescapeURL(Utf8(text)), Utf8(expected)) << text;
	}
	EXPECT_EQ(EscapeURL(Utf8("a b/cé\n50%")), "a+b%2Fc%C3%A9+50%25");
	// The step back through "a/.." is resolved and the blank is escaped, but the scheme keeps its
	// capitals.
	EXPECT_EQ(NormalizeURI("HTTP://host/a/../b c"), "HTTP://host/b%20c");
}

TEST(NaturalCompare, NumbersCompareByValue)
{
	// Leading zeros don't count, a dash equals a blank, and a missing number equals 0. The numbers
	// of 14 digits don't fit into 32 bits, yet their last digit has to decide.
	for (const auto& [first, second, order] : std::vector<std::tuple<const char*, const char*, int>>{
	         {"file2", "file10", -1},
	         {"x007", "x7", 0},
	         {"a-1", "a 1", 0},
	         {"abc", "abc 5", -1},
	         {"abc", "abc 0", 0},
	         {"B", "a", -1},
	         {"log 20240101120000", "log 20240101120001", -1},
	         {"log 20240101120000", "log 3", 1},
	         {"ä1", "ä", 1},
	         {"", "", 0},
	     }) {
		EXPECT_EQ(NaturalCompare(Utf8(first), Utf8(second)), order) << first << " / " << second;
		// Sorting needs the opposite answer when the two sides are swapped.
		EXPECT_EQ(NaturalCompare(Utf8(second), Utf8(first)), -order) << second << " / " << first;
	}
	EXPECT_EQ(NaturalCompareNoCase("B", "a"), 1);
	EXPECT_EQ(NaturalCompareNoCase(Utf8("Ж2"), Utf8("ж10")), -1);
}

TEST(SeparatorTokenizer, EmptyPiecesCount)
{
	CSeparatorTokenizer tokens("a,,b,c", ',');
	EXPECT_EQ(tokens.GetNextToken(), "a");
	EXPECT_EQ(tokens.GetNextToken(), "");
	// Looking at the remainder takes nothing away, so the next token is still "b".
	EXPECT_EQ(tokens.GetRemainder(), "b,c");
	EXPECT_EQ(tokens.GetNextToken(), "b");
	EXPECT_EQ(tokens.GetNextToken(), "c");
	EXPECT_EQ(tokens.GetNextToken(), "");
	EXPECT_EQ(tokens.GetRemainder(), "");
	// The count is that of the whole text and doesn't shrink as tokens are taken.
	EXPECT_EQ(tokens.GetSeparatorCount(), 3);
}

TEST(ContainerHelpers, AValueMayComeFromTheContainerItself)
{
	std::vector<int> values{1, 2, 1, 1, 3};
	// The argument refers into the vector itself. Erasing moves other elements into that place, so
	// the value must not be read from there afterwards.
	EXPECT_TRUE(EraseFirstValue(values, values[0]));
	EXPECT_EQ(values, (std::vector{2, 1, 1, 3}));
	EXPECT_EQ(EraseValue(values, values[1]), 2);
	EXPECT_EQ(values, (std::vector{2, 3}));
	EXPECT_FALSE(EraseFirstValue(values, 1));
}

TEST(MD5Sum, TheDigestCoversEveryByteOfAText)
{
	EXPECT_EQ(MD5Sum("").GetHash(), "d41d8cd98f00b204e9800998ecf8427e");
	EXPECT_EQ(MD5Sum("message digest").GetHash(), "f96b697d7cb7938d525a2f31aaf161d0");
	const std::vector<uint8_t> abc{'a', 'b', 'c'};
	MD5Sum sum;
	// Without any input there is no digest, unlike for the empty text above.
	EXPECT_EQ(sum.GetHash(), "");
	EXPECT_EQ(sum.Calculate(abc), "900150983cd24fb0d6963f7d28e17f72");
	EXPECT_EQ(sum.GetRawHash()[1], 0x01);
	// Both texts have 6 characters and begin with the same 6 bytes. A digest over as many bytes as
	// there are characters would be the same for both.
	EXPECT_NE(MD5Sum(Utf8("пароль")).GetHash(), MD5Sum(Utf8("парXYZ")).GetHash());
}

TEST(StringFunctions, ShownTextsFillOneLineInTheirTrueOrder)
{
	// Control characters and halves of letters become blanks, and marks that change the direction
	// of writing are dropped. Letters that are written from right to left stay.
	for (const auto& [text, shown] : std::vector<std::pair<const char*, const char*>>{
	         {"two\nhalf\tlines\x7F", "two half lines "},
	         {"half a letter: \xED\xA0\x80.", "half a letter:  ."},
	         {"invoice\u202Efdp.exe", "invoicefdp.exe"},
	         {"\u2067\u202Aa\u202C\u2069.txt", "a.txt"},
	         {"\u200Finvoice.pdf\u200F.\u200Fexe", "invoice.pdf.exe"}, // which reads as "exe.invoice.pdf"
	         {"שלום.mp3 مرحبا", "שלום.mp3 مرحبا"},
	     }) {
		EXPECT_EQ(OneLine(wxString::FromUTF8(text)), wxString::FromUTF8(shown)) << text;
	}
}
