#pragma once

#include <wx/panel.h>

class CMirror;

/// Searches, each in a tab of its own.
class CSearchDlg : public wxPanel {
public:
	CSearchDlg(wxWindow* parent, CMirror& mirror);
};
