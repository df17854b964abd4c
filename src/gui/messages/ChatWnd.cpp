#include "gui/messages/ChatWnd.h"

CChatWnd::CChatWnd(wxWindow* parent, CMirror& /*mirror*/) : wxPanel(parent) {}
