#pragma once

#include <wx/panel.h>

class CMirror;

/// The networks: servers, Kad, and the log.
class CServerWnd : public wxPanel {
public:
	CServerWnd(wxWindow* parent, CMirror& mirror);
};
