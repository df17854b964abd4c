#include "gui/widgets/VarkTextCtrl.h"

#include <wx/clipbrd.h>
#include <wx/menu.h>

#include "gui/widgets/BindCommand.h"

namespace {

bool HasClipboardText()
{
	const wxClipboardLocker clipboard;
	return !clipboard ? false : wxTheClipboard->IsSupported(wxDF_UNICODETEXT);
}

} // namespace

CVarkTextCtrl::CVarkTextCtrl(wxWindow* parent, wxWindowID id, const wxString& text, const wxPoint& position,
    const wxSize& size, long style, const wxValidator& validator, const wxString& name)
    : wxTextCtrl(parent, id, text, position, size, style, validator, name)
{
	Bind(wxEVT_RIGHT_DOWN, &CVarkTextCtrl::OnRightDown, this);
	BindCommand(*this, wxEVT_MENU, CMTC_PASTE, [this] { Paste(); });
	BindCommand(*this, wxEVT_MENU, CMTC_CLEAR, [this] { Clear(); });
	BindCommand(*this, wxEVT_MENU, CMTC_SELECT_ALL, [this] { SelectAll(); });
}

void CVarkTextCtrl::OnRightDown(wxMouseEvent& event)
{
	if (!HasFocus()) {
		SetFocus();
	}
	wxMenu menu;
	menu.Append(wxID_CUT, _("Cut"));
	menu.Append(wxID_COPY, _("Copy"));
	menu.Append(CMTC_PASTE, _("Paste"))->Enable(CanPaste() && HasClipboardText());
	menu.Append(CMTC_CLEAR, _("Clear"))->Enable(IsEditable() && !IsEmpty());
	menu.AppendSeparator();
	menu.Append(CMTC_SELECT_ALL, _("Select All"));
	PopupMenu(&menu, event.GetPosition());
}
