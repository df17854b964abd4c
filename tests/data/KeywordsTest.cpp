#include "data/Keywords.h"

#include <gtest/gtest.h>

#include "libs/common/Path.h"

namespace {

std::string Joined(const std::vector<wxString>& words)
{
	std::string text;
	for (const wxString& word : words) {
		text += (text.empty() ? "" : " ") + word.utf8_string();
	}
	return text;
}

} // namespace

TEST(Keywords, ATextIsSplitIntoItsLongerWords)
{
	const wxString text = wxString::FromUTF8("The-OLD_man (the) sea, 中 of ÜB");
	EXPECT_EQ(Joined(GetWords(text, true)), "the old man the sea 中 üb");
	EXPECT_EQ(Joined(GetWords(text, false)), "old man the sea 中 üb");
}

TEST(Keywords, AFileNameLosesTheExtensionOfItsType)
{
	for (const auto& [name, words] : std::vector<std::pair<const char*, const char*>>{
	         {"archive.tar.bz2", "archive"},
	         {"archive.tar.gz", "archive"},
	         {"disk.img.gz", "disk img"},
	         {"clip.AVI", "clip"},
	         {"clip.mpeg", "clip"},
	         {"notes.text", "notes text"},
	         {"page.jpg.html", "page jpg html"},
	     }) {
		EXPECT_EQ(Joined(GetFileKeywords(CPath(name))), words) << name;
	}
}
