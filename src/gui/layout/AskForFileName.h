#pragma once

#include <wx/string.h>

class wxWindow;

/// Asks for a new name in place of the old one, in a dialog that is wide enough for that.
/// @return empty when the user doesn't want to
[[nodiscard]] wxString AskForFileName(
    wxWindow* parent, const wxString& question, const wxString& title, const wxString& oldName);
