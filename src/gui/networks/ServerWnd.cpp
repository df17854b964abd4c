#include "gui/networks/ServerWnd.h"

CServerWnd::CServerWnd(wxWindow* parent, CMirror& /*mirror*/) : wxPanel(parent) {}
