/*
 * Measures the contrast between texts and their ground, first for colours that ReadableOn adapts
 * to a given ground, then for a label on a real window whose theme turns dark. Both tests share
 * GetContrast, which weighs the linear light of the three parts and returns a ratio from 1 for
 * equal colours to 21 for black on white.
 */
#include "gui/widgets/Colours.h"

#include <cmath>

#include <gtest/gtest.h>
#include <wx/settings.h>
#include <wx/stattext.h>

#include "gui/layout/Layout.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

// Turns a part of an sRGB colour into linear light from 0 to 1, as the weights in GetContrast
// apply to light and not to stored values.
double GetLight(unsigned char part)
{
	const double share = part / 255.0;
	return share <= 0.04045 ? share / 12.92 : std::pow((share + 0.055) / 1.055, 2.4);
}

/// As the rules for web pages reckon it, which want 4.5 for texts.
double GetContrast(const wxColour& a, const wxColour& b)
{
	const auto getBrightness = [](const wxColour& colour) {
		return 0.2126 * GetLight(colour.Red()) + 0.7152 * GetLight(colour.Green()) +
		       0.0722 * GetLight(colour.Blue());
	};
	// The braces choose the overload of minmax that returns copies; the one for two arguments
	// would return references to temporaries.
	const auto [darker, lighter] = std::minmax({getBrightness(a), getBrightness(b)});
	return (lighter + 0.05) / (darker + 0.05);
}

} // namespace

TEST(Colours, EachCanBeReadOnLightAndDarkLists)
{
	constexpr unsigned STEPS = 6; // of each of the three parts
	for (const wxColour& ground : {wxColour(255, 255, 255), wxColour(45, 45, 45)}) {
		for (unsigned i = 0; i < STEPS * STEPS * STEPS; ++i) {
			// The digits of i in base 6 are the three parts, each times 51 to reach 0 to 255,
			// packed with red lowest. So 5 is pure red, 6 is a green of 51 and 215 is white.
			const wxColour colour(
			    51 * (i % STEPS) | 51 * (i / STEPS % STEPS) << 8 | 51 * (i / STEPS / STEPS) << 16);
			EXPECT_GT(GetContrast(ground, ReadableOn(ground, colour)), 4.4)
			    << colour.GetAsString() << " on " << ground.GetAsString();
		}
	}
}

TEST(Colours, ALabelCanStillBeReadWhenTheThemeChanges)
{
	constexpr int LABEL = 100;
	EventLoop loop;
	const TestWindow window([](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		layout::FillPart(page)({layout::Value(LABEL, "7 sources")});
		return page;
	});
	// The theme changes after the label was made, so a colour chosen once at creation would not
	// do.
	const DarkTheme dark;
	EXPECT_TRUE(loop.RunUntil([&] {
		return GetContrast(wxSystemSettings::GetColour(wxSYS_COLOUR_WINDOW),
		           window.Get(LABEL).GetForegroundColour()) > 4.4;
	}));
}
