#pragma once

#include <wx/frame.h>

class CMirror;

/// The main window: a page of each kind, of which one is shown.
class CtarvoDlg : public wxFrame {
public:
	explicit CtarvoDlg(CMirror& mirror);
};
