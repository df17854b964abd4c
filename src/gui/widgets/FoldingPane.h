#pragma once

#include <functional>

#include <wx/event.h>

class wxBitmapButton;
class wxSplitterEvent;
class wxSplitterWindow;

/// The lower pane of a page, which the user can fold so that only its heading is left: with a button in the
/// heading, or by dragging the sash down there.
class CFoldingPane : public wxEvtHandler {
public:
	/// @param heading everything that stays; the button is part of it
	/// @param sash where it was when the program ended, in pixels
	CFoldingPane(wxSplitterWindow& splitter, wxBitmapButton& button, int sash, bool isOpen);

	[[nodiscard]] bool IsOpen() const { return m_isOpen; }
	/// Where the sash is, or would be if the pane were open.
	[[nodiscard]] int GetSash() const;
	/// Called when the user has folded or opened the pane.
	std::function<void()> onToggled;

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
	int m_sash;
	bool m_isOpen;
	bool m_isMoved = false; ///< by the user; until then the sash stays where it was
};
