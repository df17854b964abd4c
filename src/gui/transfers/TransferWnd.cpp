#include "gui/transfers/TransferWnd.h"

CTransferWnd::CTransferWnd(wxWindow* parent, CMirror& /*mirror*/) : wxPanel(parent) {}
