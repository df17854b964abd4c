#pragma once

#include <wx/string.h>

/// Puts a text on the clipboard, where it stays after the program has ended.
void CopyTextToClipboard(const wxString& text);
