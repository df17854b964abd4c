#pragma once

#include <wx/panel.h>

class CMirror;

/// Friends, and the chats with them.
class CChatWnd : public wxPanel {
public:
	CChatWnd(wxWindow* parent, CMirror& mirror);
};
