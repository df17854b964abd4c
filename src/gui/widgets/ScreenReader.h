#pragma once

class wxListCtrl;
class wxString;
class wxTreeCtrl;
class wxWindow;

/// Screen readers say this when the window has the focus, and again at each change.
void TellScreenReader(const wxWindow& window, const wxString& text);
/// Has them say each row that the user comes to. The toolkit tells nothing of such lists and trees.
void SpeakRows(wxListCtrl& list);
void SpeakRows(wxTreeCtrl& tree);
