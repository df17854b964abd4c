#include "gui/statistics/StatisticsDlg.h"

CStatisticsDlg::CStatisticsDlg(wxWindow* parent, CMirror& /*mirror*/) : wxPanel(parent) {}
