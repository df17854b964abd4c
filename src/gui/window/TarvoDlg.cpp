#include "gui/window/TarvoDlg.h"

#include "gui/transfers/TransferWnd.h"

CtarvoDlg::CtarvoDlg(CMirror& mirror) : wxFrame(nullptr, wxID_ANY, "Orvex")
{
	new CTransferWnd(this, mirror);
}
