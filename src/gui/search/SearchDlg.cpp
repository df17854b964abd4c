#include "gui/search/SearchDlg.h"

CSearchDlg::CSearchDlg(wxWindow* parent, CMirror& /*mirror*/) : wxPanel(parent) {}
