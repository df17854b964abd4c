/*
 * Checks how a magnet link is split into fields, printed again and turned into an ed2k link.
 */
#include "data/MagnetURI.h"

#include <gtest/gtest.h>

TEST(MagnetURI, BecomesAnED2KLink)
{
	const char* const HASH = "0123456789ABCDEF0123456789ABCDEF";
	// A result needs an ed2k hash and an xl field. An empty xl leaves the size blank, but a
	// missing one gives an empty text, as does a capital XT. Without dn the name is FileName.ext,
	// and of two ed2k hashes the first counts.
	for (const auto& [fields, link] : std::vector<std::pair<wxString, wxString>>{
	         {"xt=urn:ed2k:HASH&xl=1024&dn=a%20b", "ed2k://|file|a%20b|1024|HASH|/"},
	         {"xl=&xt=urn:btih:1&xt=urn:ed2khash:HASH&xt=urn:ed2k:2", "ed2k://|file|FileName.ext||HASH|/"},
	         {"xt=urn:ed2k:HASH&xl=7&dn=a|b", "ed2k://|file|a%7Cb|7|HASH|/"},
	         {"XT=urn:ed2k:HASH&xl=7", ""},
	         {"xt=urn:sha1:HASH&xl=7", ""},
	         {"xt=urn:ed2k:HASH", ""},
	     }) {
		wxString text = "magnet:?" + fields;
		wxString expected = link;
		text.Replace("HASH", HASH);
		expected.Replace("HASH", HASH);
		EXPECT_EQ(CMagnetURI(text).ToED2KLink(), expected) << text;
	}
}

TEST(MagnetURI, KeepsItsFieldsAsTheyStand)
{
	// Fields without an equals sign are dropped, and so is text before the question mark.
	for (const auto& [text, printed] : std::vector<std::pair<const char*, const char*>>{
	         {"magnet:?a=1&&b&c=x=y", "magnet:?a=1&c=x=y"},
	         {"magnet:ignored?=", "magnet:?="},
	         {"magnet:?", "magnet:"},
	         {"magnet:a=1", "magnet:"},
	         {"MAGNET:?a=1", "magnet:"},
	     }) {
		EXPECT_EQ(CMagnetURI(text).GetLink(), printed) << text;
	}
	EXPECT_EQ(CMagnetURI("magnet:?" + wxString('&', 1'000'000)).GetLink(), "magnet:"); // takes no minute
}
