/*
 * Checks how texts and file names are split into lower-case words for keywords, including
 * oversized input that must not take long.
 */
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
	// The word "of" is two bytes in UTF-8 and is dropped, while 中 and ÜB have three and stay.
	EXPECT_EQ(Joined(GetWords(text, true)), "the old man the sea 中 üb");
	// With false a repeated word keeps its last place, so the first "the" goes.
	EXPECT_EQ(Joined(GetWords(text, false)), "old man the sea 中 üb");
}

TEST(Keywords, AnEndlessTextOfAStrangerIsSplitAtOnce)
{
	wxString accents = "word";
	for (int i = 0; i < 500'000; ++i) {
		accents += L"\u0301\u0323";
	}
	EXPECT_EQ(GetWords(wxString(' ', 1'000'000) + "word", true).size(), 1U);
	EXPECT_EQ(GetWords(accents, true).size(), 1U);
	for (const wchar_t accent : {L'\u0301', L'\u0F73'}) {
		// Normalising would have to sort these marks; so long a run comes back unchanged.
		const wxString name = "word" + wxString(accent, 200) + wxString(L'\u0323', 200);
		EXPECT_EQ(ToCommonForm(name), name) << "thousands of such names would take a minute to sort";
	}
}

TEST(Keywords, AFileNameLosesTheExtensionOfItsType)
{
	// A double extension such as tar.gz goes as a whole, but disk.img.gz loses just gz. Words with
	// inner punctuation give themselves and their parts: rock&roll, rock and roll, while the l of
	// l'été is too short.
	for (const auto& [name, words] : std::vector<std::pair<const char*, const char*>>{
	         {"archive.tar.bz2", "archive"}, {"archive.tar.gz", "archive"}, {"disk.img.gz", "disk img"},
	         {"clip.AVI", "clip"}, {"clip.mpeg", "clip"}, {"notes.text", "notes text"},
	         {"page.jpg.html", "page jpg html"}, {"Rock&Roll.mp3", "rock&roll rock roll"},
	         {"L'Été.mp3", "l'été été"}, {"L’E\u0301te\u0301.mp3", "l'été été l’été"}, // as a Mac writes it
	         {"İstanbul'da.mp3", "istanbul'da istanbul"},
	         {"Foo\u00A0–\u00A0Bar.mp3", "foo bar foo\u00A0–\u00A0bar"}, {"«Héros».mp3", "héros «héros»"},
	         {"\u200Eשלום\u200F.mp3", "שלום \u200Eשלום\u200F"}, // as a page has it
	     }) {
		EXPECT_EQ(Joined(GetFileKeywords(CPath(wxString::FromUTF8(name)))), words) << name;
	}
}
