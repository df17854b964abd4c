#pragma once

#include <wx/panel.h>

class CMirror;

/// The downloads, and below them where they come from.
class CTransferWnd : public wxPanel {
public:
	CTransferWnd(wxWindow* parent, CMirror& mirror);
};
