#include "gui/widgets/VarkTextCtrl.h"

#include <wx/clipbrd.h>
#include <wx/menu.h>

#include "gui/widgets/BindCommand.h"
#include "gui/widgets/GtkFunction.h"

namespace {

bool HasClipboardText()
{
	const wxClipboardLocker clipboard;
	return !clipboard ? false : wxTheClipboard->IsSupported(wxDF_UNICODETEXT);
}

/// Several lines would begin right at the edge of the field, and a single one doesn't.
void KeepFromEdge(wxTextCtrl& field)
{
	constexpr int MARGIN = 8;
	static const auto getChild = FindGtkFunction<void* (*)(void*)>("gtk_bin_get_child");
	for (const char* const setMargin : {"gtk_text_view_set_left_margin", "gtk_text_view_set_right_margin",
	         "gtk_text_view_set_top_margin", "gtk_text_view_set_bottom_margin"}) {
		FindGtkFunction<void (*)(void*, int)>(setMargin)(getChild(field.GetHandle()), MARGIN);
	}
}

/// The field is as high as one line, and scrollbars would cover half of it.
void HideScrollbars(wxTextCtrl& field)
{
	constexpr int NEVER_SHOWN = 3;
	static const auto setPolicy =
	    FindGtkFunction<void (*)(void*, int, int)>("gtk_scrolled_window_set_policy");
	setPolicy(field.GetHandle(), NEVER_SHOWN, NEVER_SHOWN);
}

} // namespace

CVarkTextCtrl::CVarkTextCtrl(wxWindow* parent, wxWindowID id, const wxString& text, const wxPoint& position,
    const wxSize& size, long style, const wxValidator& validator, const wxString& name)
    : wxTextCtrl(parent, id, text, position, size, style, validator, name)
{
	if (IsMultiLine()) {
		KeepFromEdge(*this);
		HideScrollbars(*this);
	} else {
		Bind(wxEVT_TEXT, &CVarkTextCtrl::OnText, this);
	}
	InvalidateBestSize(); // the toolkit has asked before there was DoGetBestSize
	Bind(wxEVT_RIGHT_DOWN, &CVarkTextCtrl::OnRightDown, this);
	BindCommand(*this, wxEVT_MENU, CMTC_PASTE, [this] { Paste(); });
	BindCommand(*this, wxEVT_MENU, CMTC_CLEAR, [this] { Clear(); });
	BindCommand(*this, wxEVT_MENU, CMTC_SELECT_ALL, [this] { SelectAll(); });
}

/// The toolkit's grows with the height that the field has, each time that it is asked.
wxSize CVarkTextCtrl::DoGetBestSize() const
{
	wxSize size = wxTextCtrl::DoGetBestSize();
	if (IsSingleLine()) {
		size.y = GTKGetPreferredSize(m_widget).y;
	}
	return size;
}

/// Whoever copies a line mostly has its end with it, which GTK takes for a part of the password, or of
/// whatever else he pastes.
void CVarkTextCtrl::OnText(wxCommandEvent& event)
{
	wxString text = GetValue();
	if (text.find_first_of("\r\n") == wxString::npos) {
		event.Skip();
		return;
	}
	text.Replace("\r", "");
	text.Replace("\n", " ");
	SetValue(text.Trim()); // brings the next event
	SetInsertionPointEnd();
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
