#pragma once

#include <wx/panel.h>

class CMirror;

/// What this daemon shares, and with whom.
class CSharedFilesWnd : public wxPanel {
public:
	CSharedFilesWnd(wxWindow* parent, CMirror& mirror);
};
