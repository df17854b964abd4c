/*
 * Checks how a window gets its place, either from a geometry text read for a given screen or from
 * a stored place fitted into the present screens.
 */
#include "gui/window/Geometry.h"

#include <gtest/gtest.h>

TEST(Geometry, IsReadAsByOtherProgramsOfTheDesktop)
{
	const wxRect screen(0, 0, 1920, 1040);
	// Heights come out 58 less than written: 768 gives 710. Offsets with a minus count from the
	// last pixel and use the full height: 1919 - 1024 = 895 and 1039 - 768 = 271.
	for (const auto& [text, rect] : std::vector<std::pair<const char*, wxRect>>{
	         {"1024x768", {0, 0, 1024, 710}},
	         {"=1024x768+10+20", {10, 20, 1024, 710}},
	         {"1024x768-0-0", {895, 271, 1024, 710}},
	         {"1024X768+5", {5, 0, 1024, 710}},
	         {"1024", {0, 0, 800, 542}},
	         {"+10+20", {0, 0, 800, 542}},
	         {"large", {0, 0, 800, 542}},
	     }) {
		const WindowPlace place = ParseGeometry(text, screen);
		EXPECT_EQ(wxRect(place.position, place.size), rect) << text;
		EXPECT_FALSE(place.isMaximized);
	}
}

TEST(Geometry, AWindowOfLargerScreensIsMadeToFit)
{
	const wxRect screens(0, 30, 1280, 870);
	// A width of 3400 is cut to 1280 and x moves to 0, but y stays, as 100 + 600 still fits.
	for (const auto& [stored, shown] : std::vector<std::pair<wxRect, wxRect>>{
	         {{100, 100, 800, 600}, {100, 100, 800, 600}},
	         {{100, 100, 3400, 600}, {0, 100, 1280, 600}},
	         {{100, 100, 3400, 1900}, {0, 30, 1280, 870}},
	     }) {
		const WindowPlace place = FitInto({stored.GetPosition(), stored.GetSize()}, screens);
		EXPECT_EQ(wxRect(place.position, place.size), shown);
	}
}
