#include "gui/shared/SharedFilesWnd.h"

CSharedFilesWnd::CSharedFilesWnd(wxWindow* parent, CMirror& /*mirror*/) : wxPanel(parent) {}
