#pragma once

class wxString;
class wxWindow;

/// Screen readers say this when the window has the focus, and again at each change.
void TellScreenReader(const wxWindow& window, const wxString& text);
