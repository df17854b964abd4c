/*
 * Builds eD2k and magnet links from a file's name, size and hash, and checks the way back from a
 * link that a user passed in. Created links are compared as text or parsed again with
 * CED2KFileLink. The links in the other direction go through CheckPassedLink, which turns them
 * into one line with an optional category at its end, or refuses them and logs why.
 */
#include <gtest/gtest.h>

#include "app/LinkBuilder.h"
#include "data/ED2KLink.h"
#include "data/MagnetURI.h"
#include "support/CapturedLog.h"

namespace {

const wxString HASH = "0123456789ABCDEF0123456789ABCDEF";

LinkedFile FileNamed(const char* name)
{
	LinkedFile file{.name = CPath(wxString::FromUTF8(name)), .size = 1000, .hash = {}};
	EXPECT_TRUE(file.hash.Decode(HASH));
	return file;
}

std::string NameInLink(const wxString& link)
{
	return CED2KFileLink(link).GetName().utf8_string();
}

// Puts "refused" in place of an empty result, so that both outcomes can be compared as text.
std::string Passed(const wxString& link, unsigned category = 0)
{
	return CheckPassedLink(link, category).value_or("refused").utf8_string();
}

} // namespace

TEST(LinkBuilder, ALinkDescribesTheFileAndOurselves)
{
	const LinkedFile file = FileNamed("my file");
	const wxString plain = "ed2k://|file|my%20file|1000|" + HASH + "|/";
	EXPECT_EQ(CreateED2kLink(file), plain);
	EXPECT_EQ(CreateED2kAICHLink(file, ""), plain);
	// BeforeLast drops the final slash but keeps the bar before it, so the new part fits in
	// between.
	EXPECT_EQ(CreateED2kAICHLink(file, "AICH"), plain.BeforeLast('/') + "h=AICH|/");

	OwnSource source{.isReachable = true,
	    .hostname = "host",
	    .destination = "DEST",
	    .obfuscation = {.isSupported = true},
	    .userHash = file.hash};
	EXPECT_EQ(CreateED2kLink(file, source, false, false), plain + "|sources,DEST|/");
	EXPECT_EQ(CreateED2kLink(file, source, true, true), plain + "|sources,host:129:" + HASH + "|/");
	source.obfuscation = {};
	EXPECT_EQ(CreateED2kLink(file, source, true, true), plain + "|sources,host:0|/");

	CapturedLog log;
	source.isReachable = false;
	// Whoever can't be reached is no source: the link comes out plain and the log tells why.
	EXPECT_EQ(CreateED2kLink(file, source, false, false), plain);
	EXPECT_TRUE(log.Contains("You can't add yourself as a source"));
}

TEST(LinkBuilder, EveryNameComesBackFromItsLinks)
{
	// These names hold characters that have a meaning in links. Without escaping of the percent
	// sign, "50%41" would come back as "50A".
	for (const char* name : {"Tom & Jerry #1.avi", "50%41 | 100%.txt", "Жизнь=1?.ogg"}) {
		const LinkedFile file = FileNamed(name);
		EXPECT_EQ(NameInLink(CreateED2kLink(file)), name);
		EXPECT_EQ(NameInLink(CMagnetURI(CreateMagnetLink(file)).ToED2KLink()), name);
	}
	// Magnet links carry the hash in lower case, eD2k links in upper case.
	const wxString hash = HASH.Lower();
	EXPECT_EQ(CreateMagnetLink(FileNamed("a b")),
	    "magnet:?dn=a%20b&xt=urn:ed2k:" + hash + "&xt=urn:ed2khash:" + hash + "&xl=1000");
}

TEST(LinkBuilder, ALinkOfTheUserBecomesOneLine)
{
	const std::string plain = ("ed2k://|file|a|1000|" + HASH + "|/").utf8_string();
	const std::string hash = HASH.utf8_string();
	EXPECT_EQ(Passed(plain), plain);
	EXPECT_EQ(Passed(plain, 2), plain + ":2");
	// Here the separators themselves arrive escaped, in either case of the hex digits, and have to
	// become bars again.
	EXPECT_EQ(Passed("ed2k://%7Cfile%7Ca%7c1000%7C" + HASH + "%7C/"), plain);
	EXPECT_EQ(Passed("magnet:?xt=urn:ed2k:" + HASH + "&xl=1000&dn=a"), plain);
	// A server list gets no category, even when one is given.
	EXPECT_EQ(Passed("ed2k://|serverlist|http://host/list|/", 2), "ed2k://|serverlist|http://host/list|/");
	// the name's own bar stays in the name
	EXPECT_EQ(NameInLink(Passed("ed2k://|file|a%7Cb|1000|" + HASH + "|/")), "a|b");

	// The category goes behind the sources, and in the next line the missing end is added.
	EXPECT_EQ(Passed(plain + "|sources,DEST:1|/", 2), plain + "|sources,DEST:1|/:2");
	EXPECT_EQ(Passed(plain + "|sources,DEST:1"), plain + "|sources,DEST:1|/");
	// Each line is an entry of its own for the receiver, so a line break in a name would smuggle
	// in the command RAISE_DIALOG. It stays in the name as %0A.
	EXPECT_EQ(Passed("ed2k://|file|a\nRAISE_DIALOG\n|1000|" + HASH + "|/|sources,DEST|/"),
	    "ed2k://|file|a%0ARAISE_DIALOG%0A|1000|" + hash + "|/|sources,DEST|/");
	EXPECT_EQ(Passed("ed2k://|file|a%0Ab|1000|" + HASH + "|/").find('\n'), std::string::npos);
}

TEST(LinkBuilder, ATextThatIsNoLinkIsRefused)
{
	CapturedLog log;
	EXPECT_EQ(Passed("magnet:?dn=a"), "refused");
	// The upper-case scheme is not taken for a magnet link, so this complaint comes from the eD2k
	// parser.
	EXPECT_EQ(Passed("MAGNET:?xl=1"), "refused");
	EXPECT_EQ(Passed("ed2k://|file|a|0|" + HASH + "|/"), "refused");
	EXPECT_EQ(log.Lines(),
	    (std::vector<std::string>{"Cannot convert magnet link to eD2k: magnet:?dn=a",
	        "Invalid eD2k link \"MAGNET:?xl=1\" - ERROR: Not a valid ed2k-URI",
	        ("Invalid eD2k link \"ed2k://|file|a|0|" + HASH + "|/\" - ERROR: Invalid file size 0")
	            .utf8_string()}));
}
