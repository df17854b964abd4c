#include "gui/window/Geometry.h"

#include <gtest/gtest.h>

TEST(Geometry, IsReadAsByOtherProgramsOfTheDesktop)
{
	const wxRect screen(0, 0, 1920, 1040);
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
