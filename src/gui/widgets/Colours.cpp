#include "gui/widgets/Colours.h"

#include <algorithm>
#include <cmath>

#include <wx/window.h>

wxColour ReadableOn(const wxColour& ground, const wxColour& colour)
{
	if (std::abs(colour.GetLuminance() - ground.GetLuminance()) > 0.5) {
		return colour;
	}
	return colour.ChangeLightness(ground.GetLuminance() < 0.5 ? 160 : 40);
}

int FirstWidth(const wxWindow& list, const wxString& title, int given)
{
	constexpr int STANDARD_CHAR_WIDTH = 6;
	constexpr int PADDING = 16;
	return std::max(given * list.GetCharWidth() / STANDARD_CHAR_WIDTH, list.GetTextExtent(title).x) + PADDING;
}
