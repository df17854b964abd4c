#pragma once

#include <wx/intl.h>
#include <wx/string.h>

/// The toolkit's number of a language, by a name such as "de_DE.UTF-8" or "German"; 0, the system's own
/// language, for an empty or unknown name.
[[nodiscard]] int GetLanguageId(const wxString& name);
/// Such as "de_DE"; "" for number 0 and unknown ones.
[[nodiscard]] wxString GetLanguageCode(int language);

/// From now on, texts are translated. English stays where a catalogue is missing.
void InitLocale(wxLocale& locale, int language);

/// How the texts are read: English ones from the left, also where the system's language is another.
[[nodiscard]] wxLayoutDirection GetTextDirection(const wxLocale& locale);
