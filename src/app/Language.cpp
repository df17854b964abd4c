/*
 * Translates between language names and the toolkit's numbers, and loads the program's catalogue.
 * GetTextDirection depends on what InitLocale has loaded, so it gives the direction of the chosen
 * language only afterwards.
 */
#include "app/Language.h"

#include <wx/filename.h>
#include <wx/log.h>
#include <wx/stdpaths.h>

#include "app/ProgramPaths.h"
#include "libs/common/PathText.h"
#include "libs/common/TextEncoding.h"

namespace {

constexpr const char* CATALOGUE = "orvex";

void AddCatalogPrefix(const wxString& directory)
{
	wxLocale::AddCatalogLookupPathPrefix(JoinPaths(directory, "locale"));
}

} // namespace

int GetLanguageId(const wxString& name)
{
	// Drops the encoding and the variant: "de_DE.UTF-8" leaves "de_DE", and "ca_ES@valencia"
	// leaves "ca_ES".
	const wxString language = name.BeforeFirst('.').BeforeFirst('@');
	if (language.empty()) {
		return wxLANGUAGE_DEFAULT;
	}
	const wxLanguageInfo* info = wxLocale::FindLanguageInfo(language);
	if (info == nullptr) {
		return wxLANGUAGE_DEFAULT;
	}
	// Chinese without a region counts as Traditional.
	return info->Language == wxLANGUAGE_CHINESE ? wxLANGUAGE_CHINESE_TRADITIONAL : info->Language;
}

wxString GetLanguageCode(int language)
{
	const wxLanguageInfo* info =
	    language == wxLANGUAGE_DEFAULT ? nullptr : wxLocale::GetLanguageInfo(language);
	return info == nullptr ? wxString() : info->CanonicalName;
}

void InitLocale(wxLocale& locale, int language)
{
	{
		const wxLogNull quiet; // whoever calls says better what a missing locale means
		locale.Init(language, wxLOCALE_LOAD_DEFAULT);
	}
	const wxString dataDir = wxStandardPaths::Get().GetDataDir();
	// The prefixes must be known before AddCatalog searches them.
	AddCatalogPrefix(dataDir);
	AddCatalogPrefix(GetExecutableDir());
	// GetPath drops the last part: "/usr/share/orvex" gives "/usr/share", and so
	// "/usr/share/locale".
	AddCatalogPrefix(wxFileName(dataDir).GetPath()); // where the system keeps the catalogues of all programs
	locale.AddCatalog(CATALOGUE);
	InitTextEncoding(); // undoes what the toolkit did to it
}

wxLayoutDirection GetTextDirection(const wxLocale& locale)
{
	// Without the catalogue the texts are English, and run from the left even where the language
	// is Arabic.
	const wxLanguageInfo* language =
	    locale.IsLoaded(CATALOGUE) ? wxLocale::GetLanguageInfo(locale.GetLanguage()) : nullptr;
	return language == nullptr ? wxLayout_LeftToRight : language->LayoutDirection;
}
