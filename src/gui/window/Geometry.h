#pragma once

#include <wx/gdicmn.h>

class wxString;
class wxWindow;

/// Where a window stands while it is neither maximised nor minimised, and whether it is maximised.
struct WindowPlace {
	wxPoint position = wxDefaultPosition;
	wxSize size = wxDefaultSize;
	bool isMaximized = false;
};

/// Reads a place in the form of X11: [=][<width>{xX}<height>][{+-}<xoffset>{+-}<yoffset>]. What is missing or
/// wrong has its usual value.
/// @param screen without the desktop's bars
[[nodiscard]] WindowPlace ParseGeometry(const wxString& text, const wxRect& screen);

/// The same place, for a window that may come from larger screens.
/// @param screens what all of them show together
[[nodiscard]] WindowPlace FitInto(WindowPlace place, const wxRect& screens);

/// How much of its content a window can show on its screen, beside the toolbar.
[[nodiscard]] wxSize GetMostContent(const wxWindow& window);
