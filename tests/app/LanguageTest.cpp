/*
 * Checks how languages are found by name, which direction texts take and how they are translated.
 * The catalogues are built here, so no installed translation is needed: Catalogue makes the bytes
 * of a .mo file, the test stores them under the language's LC_MESSAGES directory and adds the
 * place to the search path of wxWidgets, and InitLocale then finds them.
 */
#include "app/Language.h"

#include <clocale>

#include <gtest/gtest.h>
#include <wx/intl.h>
#include <wx/log.h>
#include <wx/translation.h>

#include "data/MemFile.h"
#include "data/SizeText.h"
#include "support/TempDir.h"

namespace {

/// A catalogue as the system keeps it: two tables of lengths and offsets, and the texts, sorted.
std::string Catalogue(const std::vector<std::pair<std::string, std::string>>& translations)
{
	const auto count = static_cast<uint32_t>(translations.size());
	CMemFile file;
	// Seven numbers of 4 bytes make 28, where the first table starts. An entry takes 8 bytes, so
	// for one translation the second table starts at 36 and the texts at 44.
	for (const uint32_t number : {0x950412DEU, 0U, count, 28U, 28 + 8 * count, 0U, 0U}) {
		file.WriteUInt32(number);
	}
	std::string texts;
	const auto writeText = [&](const std::string& text) {
		file.WriteUInt32(static_cast<uint32_t>(text.size()));
		// Offsets count from the start of the file. The length written before leaves out the
		// closing zero byte.
		file.WriteUInt32(static_cast<uint32_t>(28 + 16 * count + texts.size()));
		texts += text + '\0';
	};
	// Nothing is sorted here, so callers have to list the pairs in the order of their original
	// texts.
	for (const auto& translation : translations) {
		writeText(translation.first);
	}
	for (const auto& translation : translations) {
		writeText(translation.second);
	}
	return std::string(file.GetData().begin(), file.GetData().end()) + texts;
}

} // namespace

TEST(Language, IsKnownByNameAndCode)
{
	// What follows the dot or the @ is dropped. A name that is not known gives an empty code.
	for (const auto& [name, code] : std::vector<std::pair<const char*, const char*>>{{"de_DE.UTF-8", "de_DE"},
	         {"de_DE@euro", "de_DE"}, {"German", "de"}, {"", ""}, {"Klingon", ""}}) {
		EXPECT_EQ(GetLanguageCode(GetLanguageId(name)), code) << name;
	}
	EXPECT_EQ(GetLanguageId("zh_TW"), wxLANGUAGE_CHINESE_TRADITIONAL);
}

TEST(Language, UntranslatedTextsAreReadFromTheLeftAlsoOnAHebrewDesktop)
{
	const auto getDirection = [] {
		wxLocale locale;
		InitLocale(locale, wxLANGUAGE_HEBREW);
		return GetTextDirection(locale);
	};
	// This has to come before the search path is extended, as the Hebrew catalogue must not be
	// found yet.
	EXPECT_EQ(getDirection(), wxLayout_LeftToRight);

	const TempDir dir;
	const auto messages = dir.Path() / "he" / "LC_MESSAGES";
	std::filesystem::create_directories(messages);
	WriteWholeFile(messages / "orvex.mo", Catalogue({{"Days", "ימים"}}));
	wxFileTranslationsLoader::AddCatalogLookupPathPrefix(dir.Path().string());
	EXPECT_EQ(getDirection(), wxLayout_RightToLeft);
}

TEST(Language, TranslatesTextsAlsoWhenTheSystemLacksTheLanguage)
{
	const TempDir dir;
	const auto messages = dir.Path() / "de" / "LC_MESSAGES";
	std::filesystem::create_directories(messages);
	WriteWholeFile(messages / "orvex.mo", Catalogue({{"", "Content-Type: text/plain; charset=UTF-8\n"},
	                                          {"Days", "Tage"}, {"hours", "Stünden"}}));
	wxFileTranslationsLoader::AddCatalogLookupPathPrefix(dir.Path().string());

	// The log is caught to show that a locale missing on the system brings no complaint. Target
	// and switch are put back before the first check.
	wxLogBuffer complaints;
	wxLog* const usual = wxLog::SetActiveTarget(&complaints);
	const bool wasHeard = wxLog::EnableLogging(true);
	wxLocale locale;
	InitLocale(locale, wxLANGUAGE_GERMAN);
	wxLog::EnableLogging(wasHeard);
	wxLog::SetActiveTarget(usual);
	EXPECT_EQ(complaints.GetBuffer(), "");
	// 90061 seconds are 86400 + 3600 + 60 + 1, so one day, one hour and one minute; the last
	// second is not shown.
	EXPECT_EQ(FormatDuration(90'061).utf8_string(), "1 Tage 01:01 Stünden");
	// 1572864 / 1048576 is 1.5, with a point although German writes a comma.
	EXPECT_EQ(FormatByteCount(1'572'864), "1.50 MB");
	EXPECT_EQ(wxString("\xC3\xA9", wxConvLibc), wxString::FromUTF8("é"));
}
