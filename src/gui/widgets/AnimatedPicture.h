#pragma once

#include <vector>

#include <wx/bmpbndl.h>
#include <wx/statbmp.h>
#include <wx/timer.h>

/// Shows pictures one after the other, again and again.
class CAnimatedPicture : public wxStaticBitmap {
public:
	/// @param delay in milliseconds, for each
	CAnimatedPicture(wxWindow* parent, wxWindowID id, std::vector<wxBitmapBundle> pictures, int delay = 100);

private:
	std::vector<wxBitmapBundle> m_pictures;
	std::size_t m_shown = 0;
	wxTimer m_timer{this};
};
