#include "gui/clients/HistoryGraph.h"

#include <gtest/gtest.h>
#include <wx/stattext.h>

#include "gui/mirror/FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "prefs/Preferences.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

TEST(Averages, OfAllAndOfTheLastValues)
{
	CAverages averages;
	EXPECT_EQ(averages.GetOfAll(), 0);
	EXPECT_EQ(averages.GetOfLast(3), 0);
	for (const double value : {10, 20, 30, 60}) {
		averages.Add(value);
	}
	EXPECT_EQ(averages.GetOfAll(), 30);
	EXPECT_EQ(averages.GetOfLast(2), 45);
	EXPECT_EQ(averages.GetOfLast(0), 60);
	EXPECT_EQ(averages.GetOfLast(100), 30);
}

TEST(HistoryGraph, ManyConnectionsGetAScaleOfTheirOwn)
{
	EventLoop loop;
	FakeCore core;
	CMirror mirror(core);
	CPreferences::VariousStatisticsMaxValue = 100;
	TestWindow window(
	    [&](wxWindow* parent) { return new CHistoryGraph(parent, mirror, GraphKind::Connections); });
	const auto& text = window.Get<wxStaticText>(10093);
	EXPECT_EQ(text.GetLabelText(), "Active connections (1:1)");

	mirror.statistics.RequestHistory(std::chrono::seconds(3));
	std::vector<uint8_t> point(16);
	point[11] = 250;
	core.Answer(EC_OP_GET_STATSGRAPHS, CECPacket(EC_OP_STATSGRAPHS, {CECTag(EC_TAG_STATSGRAPH_DATA, point)}));
	EXPECT_EQ(text.GetLabelText(), "Active connections (1:3)");

	CPreferences::VariousStatisticsMaxValue = 200;
	mirror.Tell({.settings = true});
	EXPECT_EQ(text.GetLabelText(), "Active connections (1:2)");
}
