#pragma once

#include <wx/textctrl.h>

/// Commands of its menu, besides the toolkit's.
enum {
	CMTC_PASTE = 6665,
	CMTC_CLEAR,
	CMTC_SELECT_ALL,
};

/// A text control with a menu that can also empty it.
class CVarkTextCtrl : public wxTextCtrl {
public:
	explicit CVarkTextCtrl(wxWindow* parent, wxWindowID id = wxID_ANY, const wxString& text = {},
	    const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize, long style = 0,
	    const wxValidator& validator = wxDefaultValidator, const wxString& name = wxTextCtrlNameStr);

private:
	[[nodiscard]] wxSize DoGetBestSize() const override;

	void OnText(wxCommandEvent& event);
	void OnRightDown(wxMouseEvent& event);
};
