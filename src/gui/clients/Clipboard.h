#pragma once

#include <wx/string.h>

/// Puts a text on the clipboard, where it stays after the program has ended. An empty one changes nothing.
void CopyTextToClipboard(const wxString& text);

/// The same with what the user tells others of his files, below his name.
void CopyFeedbackToClipboard(const wxString& files);

/// A pasted destination as it was before a mail broke it into lines.
[[nodiscard]] wxString JoinLines(const wxString& destination);
