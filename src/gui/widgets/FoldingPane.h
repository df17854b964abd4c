#pragma once

#include <wx/event.h>

class wxBitmapButton;
class wxSplitterEvent;
class wxSplitterWindow;

/// The lower pane of a page, which the user can fold so that only its heading is left: with a button in the
/// heading, or by dragging the sash down there.
class CFoldingPane : public wxEvtHandler {
public:
	/// Both settings follow what the user does, and nothing else.
	/// @param button stands in the heading, which is all that stays of a folded pane
	/// @param sash where it is while the pane is open, in pixels
	CFoldingPane(wxSplitterWindow& splitter, wxBitmapButton& button, int& sash, bool& isOpen);

private:
	void OnDragged(wxSplitterEvent& event);
	void OnSize(wxSizeEvent& event);
	void Toggle();
	void Show();
	/// So much stays of the pane.
	[[nodiscard]] int GetHeadingHeight() const;
	[[nodiscard]] int GetLowestSash() const;
	[[nodiscard]] int GetOpenSash() const;

	wxSplitterWindow& m_splitter;
	wxBitmapButton& m_button;
	int& m_sash;
	bool& m_isOpen;
};
