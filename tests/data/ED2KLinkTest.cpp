/*
 * Checks the parser for ed2k links by its results: CreateLinkFromUrl returns an object of the
 * link's kind or throws a wxString with the reason. The helpers turn reasons, sources and
 * reprinted links into plain texts for comparison. Later tests check that printed links survive
 * another parse, and that huge or damaged input ends in an object or a reason.
 */
#include "data/ED2KLink.h"

#include <gtest/gtest.h>

#include "data/MemFile.h"
#include "support/Mutate.h"

namespace {

const std::string HASH = "0123456789ABCDEF0123456789abcdef";
const std::string START = "ed2k://|file|a|12|" + HASH + "|";

/// "" for a good link.
std::string FailureOf(const wxString& link)
{
	try {
		(void)CreateLinkFromUrl(link);
		return "";
	} catch (const wxString& message) {
		return message.utf8_string();
	}
}

std::string SourcesOf(const std::string& parts)
{
	std::string text;
	const CED2KFileLink link(START + parts);
	// Gives address/options/hash and a space per source; "D1/0/ " has no options and no hash.
	for (const auto& source : link.GetSources()) {
		text += source.address.utf8_string() + "/" + std::to_string(source.cryptOptions) + "/" +
		        source.sourceHash.utf8_string() + " ";
	}
	return text;
}

/// As a program sees it that receives the printed link.
std::string Reprinted(const std::string& link)
{
	// The first print is parsed and printed again, so a text that is escaped twice or not at all
	// shows up.
	return CreateLinkFromUrl(CreateLinkFromUrl(wxString::FromUTF8(link))->GetLink())->GetLink().utf8_string();
}

} // namespace

TEST(ED2KLink, AFileLinkNamesItsFile)
{
	const CED2KFileLink link("ed2k://|file| Some%20File%2Favi |1024|" + HASH + "|/");
	EXPECT_EQ(link.GetName(), "Some File_avi");
	EXPECT_EQ(link.GetSize(), 1024U);
	EXPECT_EQ(link.GetHash().Encode(), wxString(HASH).Upper());
	EXPECT_FALSE(link.HasValidAICHHash());
	EXPECT_EQ(link.GetHashSet(), nullptr);
	EXPECT_EQ(SourcesOf("/"), "");
}

TEST(ED2KLink, OneThatWasCopiedWithEscapedBarsIsWhole)
{
	const auto link = CreateLinkFromUrl("ed2k://%7Cfile%7Ca%20b%7c12%7C" + HASH + "%7C/");
	ASSERT_EQ(link->GetKind(), CED2KLink::Kind::File);
	EXPECT_EQ(static_cast<const CED2KFileLink&>(*link).GetName(), "a b");
}

TEST(ED2KLink, MalformedOnesAreRefusedWithTheirReason)
{
	// 32 base32 characters of 5 bits make the 160 bits of a master-hash; 33 are refused.
	const std::string aich(32, 'A');
	// 274877906944 is 256 GiB, the largest size accepted. Neither 12a nor -5 passes as a number
	// and both count as 0. The size is judged before the hash, so 12a with a short hash reports
	// the size.
	for (const auto& [link, reason] : std::vector<std::pair<std::string, std::string>>{
	         {"ed2k://|file|a", "Not a valid ed2k-URI"},
	         {"ED2K://|file|a|12|" + HASH + "|/", "Not a valid file link"},
	         {"ed2k://|FILE|a|12|" + HASH + "|/", "Not a valid file link"},
	         {"ed2k://|file|a/b|12", "Not a valid file link"},
	         {"ed2k://|file|a/b|274877906944|" + HASH, ""},
	         {"ed2k://|file|a/b|274877906945|" + HASH, "Invalid file size 274877906945"},
	         {"ed2k://|file|a|12a|0123|/", "Invalid file size 0"},
	         {"ed2k://|file|a|-5|" + HASH + "|/", "Invalid file size 0"},
	         {"ed2k://|file|a|12|0123|/", "Invalid hash"},
	         {START + "/|sources,:1|/", "Empty address"},
	         {START + "/|sources,,D:0|/", "Empty address"},
	         {START + "sources,D:128|/", "Empty sourcehash conflicts with cryptoptions flag 0x80"},
	         {START + "p=" + HASH + ":|/", "Invalid hash in part-hashes list"},
	         {START + "h=" + aich + "|/", ""},
	         {START + "h=" + aich + "A|/", "Invalid master-hash"},
	         {"ed2k://|server|D||/", "Not a valid server link."},
	         {"ed2k://|server|" + std::string(515, 'A') + "!|1|/", "Not a valid server link."},
	         {"ed2k://|serverlist|x/", "Not a valid server-list link."},
	         {"ed2k://|serverlist|/", "Not a valid server-list link."},
	         {"ED2K://|SERVERLIST||/", ""},
	     }) {
		EXPECT_EQ(FailureOf(link), reason) << link;
	}
}

TEST(ED2KLink, SourcesMayComeWithOptionsAndHash)
{
	// The unknown field x=1 is skipped, a second list adds to the first, and the option x counts
	// as 0.
	EXPECT_EQ(SourcesOf("/|sources,D1:0,D2:128:ABcd|/|x=1|sources,D3:x"), "D1/0/ D2/128/abcd D3/0/ ");
	// Only the low byte of the options is kept: 384 - 256 leaves 128, whose flag 0x80 announces a
	// hash, while 256 leaves 0 and its H is dropped.
	EXPECT_EQ(SourcesOf("sources,D:384:H,E:256:H,F|/"), "D/128/h E/0/ F/0/ ");
	EXPECT_EQ(SourcesOf("sources,|/|sources,,|/"), "");
}

TEST(ED2KLink, PartHashesAreReadyForTheFileThatTakesThem)
{
	const std::string other(32, 'f');
	const CED2KFileLink link(START + "p=" + HASH + ":" + other + "|/");
	CMemFile& hashset = *link.GetHashSet();
	EXPECT_EQ(hashset.ReadHash(), link.GetHash());
	EXPECT_EQ(hashset.ReadUInt16(), 2U);
	EXPECT_EQ(hashset.ReadHash(), link.GetHash());
	EXPECT_EQ(hashset.ReadHash().Encode(), wxString(other).Upper());
	EXPECT_TRUE(hashset.Eof());
	EXPECT_EQ(CED2KFileLink(START + "p=|/").GetHashSet(), nullptr);
}

TEST(ED2KLink, APrintedLinkMeansTheSame)
{
	const std::string destination = std::string(512, 'B') + "AAAA";
	const std::string end = "|12|" + std::string(32, 'A') + "|/";
	for (const std::string& link : std::vector<std::string>{
	         "ed2k://|file|Some File é.avi" + end,
	         "ed2k://|file|100%25 %2541%7C%0Aed2k:__" + end,
	         "ed2k://|server|" + destination + "|4661|/",
	         "ed2k://|server|name.i2p|4661|/",
	         "ed2k://|serverlist|http://a.i2p/x?y=%7C|/",
	     }) {
		// %2541 must stay escaped: decoded once too often it would turn from %41 into A.
		EXPECT_EQ(Reprinted(link), link);
	}
	EXPECT_EQ(Reprinted("ed2k://|serverlist|x|y|/"), "ed2k://|serverlist|x%7Cy|/");
	EXPECT_EQ(Reprinted("ed2k://|server|name.i2p/"), "ed2k://|server|name.i2p|4661|/");
}

TEST(ED2KLink, ALongTextIsRefusedAtOnce)
{
	std::string text;
	for (int i = 0; i < 100'000; ++i) {
		text += "ed2k://|serverlist|x";
	}
	// The 100,000 starts make two million characters; a search begun anew at each of them would
	// take quadratic time.
	EXPECT_EQ(FailureOf(text), "Not a valid server-list link.");
	EXPECT_EQ(FailureOf(START + std::string(1'000'000, '|') + "h=/"), "Invalid master-hash");
	EXPECT_EQ(
	    FailureOf(START + "p=" + std::string(1'000'000, ':') + "|/"), "Invalid hash in part-hashes list");
}

TEST(ED2KLink, LivesThroughDamagedLinks)
{
	const std::string end =
	    "/|sources,D:128:ab,E|/|p=" + HASH + ":" + HASH + "|h=" + std::string(32, 'B') + "|/";
	// Damaged links may be accepted or refused; a crash or a foreign exception is the failure.
	// From8BitData takes each byte as one character, so invalid UTF-8 gets through to the parser.
	ForEachMutation({BytesOf(START + end), BytesOf("ed2k://|server|" + std::string(516, 'A') + "|4661|/"),
	                    BytesOf("ed2k://|serverlist|http://a%20b/|/")},
	    [](std::span<const uint8_t> input) {
		    (void)FailureOf(wxString::From8BitData(TextOf(input).data(), input.size()));
	    });
}
