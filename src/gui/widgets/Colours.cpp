#include "gui/widgets/Colours.h"

#include <algorithm>
#include <cmath>

wxColour ReadableOn(const wxColour& ground, const wxColour& colour)
{
	if (std::abs(colour.GetLuminance() - ground.GetLuminance()) > 0.5) {
		return colour;
	}
	if (ground.GetLuminance() >= 0.5) {
		return colour.ChangeLightness(40);
	}
	// Black becomes white, since grey would look disabled.
	const int strongest = std::max({colour.Red(), colour.Green(), colour.Blue()});
	return colour.ChangeLightness(200 - 40 * strongest / 255);
}
