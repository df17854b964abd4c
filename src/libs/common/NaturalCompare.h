#pragma once

#include <wx/string.h>

/// Orders texts as people do, "file2" before "file10": -1, 0 or 1. Blanks and punctuation only separate.
[[nodiscard]] int NaturalCompare(const wxString& first, const wxString& second);
[[nodiscard]] int NaturalCompareNoCase(const wxString& first, const wxString& second);
