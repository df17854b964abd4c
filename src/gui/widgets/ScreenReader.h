#pragma once

class wxListCtrl;
class wxStaticText;
class wxString;
class wxWindow;

/// Screen readers say this when the window has the focus, and again at each change. Don't leave a list
/// without any: they take a nameless window that gets the focus for decoration, and never look at it again.
void TellScreenReader(const wxWindow& window, const wxString& text);
/// Has them say now what the label shows, wherever the focus is.
void AnnounceNews(const wxStaticText& label, const wxString& text);
/// Has them say each row that the user comes to. The toolkit tells nothing of such lists.
void SpeakRows(wxListCtrl& list);
