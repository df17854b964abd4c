#include "gui/widgets/Colours.h"

#include <cmath>

wxColour ReadableOn(const wxColour& ground, const wxColour& colour)
{
	if (std::abs(colour.GetLuminance() - ground.GetLuminance()) > 0.5) {
		return colour;
	}
	return colour.ChangeLightness(ground.GetLuminance() < 0.5 ? 160 : 40);
}
