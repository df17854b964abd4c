#pragma once

#include <wx/dialog.h>

class CMirror;

/// The preferences: one page for each subject.
class PrefsUnifiedDlg : public wxDialog {
public:
	PrefsUnifiedDlg(wxWindow* parent, CMirror& mirror);
};
