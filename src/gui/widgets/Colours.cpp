/*
 * Shifts the lightness of a text colour until it stands out from its ground, by measured contrast
 * on light grounds and by a simpler estimate on dark ones. Labels have this done again when the
 * desktop changes, from the colour first asked for.
 */
#include "gui/widgets/Colours.h"

#include <algorithm>
#include <cmath>

#include <wx/window.h>

#include "gui/widgets/DesktopLook.h"

namespace {

/// As the eye sees it: 0 is black, 1 is white.
double GetBrightness(const wxColour& colour)
{
	const auto getLight = [](unsigned char part) { return std::pow(part / 255.0, 2.2); };
	return 0.2126 * getLight(colour.Red()) + 0.7152 * getLight(colour.Green()) +
	       0.0722 * getLight(colour.Blue());
}

/// 1 for the same colour, 21 for black on white.
double GetContrast(const wxColour& a, const wxColour& b)
{
	constexpr double STRAY_LIGHT = 0.05;
	// The braces matter: with a list minmax returns copies, but with two temporaries it would
	// return dangling references.
	const auto [darker, lighter] = std::minmax({GetBrightness(a), GetBrightness(b)});
	return (lighter + STRAY_LIGHT) / (darker + STRAY_LIGHT);
}

} // namespace

wxColour ReadableOn(const wxColour& ground, const wxColour& colour)
{
	constexpr double ENOUGH = 4.5;
	constexpr int STEP = 10;
	wxColour readable = colour;
	if (ground.GetLuminance() >= 0.5) {
		for (int lightness = 100 - STEP; GetContrast(ground, readable) < ENOUGH && lightness > 0;
		     lightness -= STEP) {
			// Computed from the given colour each time, so the steps don't add up; the darkest one
			// tried is 10.
			readable = colour.ChangeLightness(lightness);
		}
		return readable;
	}
	if (colour.GetLuminance() - ground.GetLuminance() > 0.5) {
		return colour;
	}
	// Black becomes white, since grey would look disabled.
	const int strongest = std::max({colour.Red(), colour.Green(), colour.Blue()});
	// The darker the colour, the more it is lightened: black gets 200, which is white, and a full
	// red gets 160.
	return colour.ChangeLightness(200 - 40 * strongest / 255);
}

void SetTextColour(wxWindow& label, const wxColour& colour)
{
	AdaptToDesktop(label, [&label, colour] {
		label.SetForegroundColour(ReadableOn(label.GetParent()->GetBackgroundColour(), colour));
	});
}
