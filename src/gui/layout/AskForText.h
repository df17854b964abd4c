#pragma once

#include <wx/string.h>

class wxWindow;

/// Asks for one line, in a dialog that is wide enough for the text that it begins with.
/// @return empty when the user doesn't want to
[[nodiscard]] wxString AskForText(
    wxWindow* parent, const wxString& question, const wxString& title, const wxString& text = {});
