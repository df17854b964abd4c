#pragma once

#include <wx/panel.h>

class CMirror;

/// The daemon's statistics as a tree and as graphs.
class CStatisticsDlg : public wxPanel {
public:
	CStatisticsDlg(wxWindow* parent, CMirror& mirror);
};
