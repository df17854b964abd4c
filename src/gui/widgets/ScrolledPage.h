#pragma once

#include <wx/scrolwin.h>
#include <wx/utils.h>

/// A page that scrolls where it has no room for all. It comes to what gets the focus, but not by a click:
/// what slips away from a pressed mouse isn't clicked.
class CScrolledPage : public wxScrolledWindow {
public:
	using wxScrolledWindow::wxScrolledWindow;

protected:
	bool ShouldScrollToChildOnFocus(wxWindow* child) override
	{
		const wxPoint mouse = wxGetMousePosition();
		return !(GetScreenRect().Contains(mouse) && child->GetScreenRect().Contains(mouse));
	}
};
