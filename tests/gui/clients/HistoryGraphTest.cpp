/*
 * Feeds made-up statistics through the mirror into the history graphs, and checks the averages,
 * the drawn pixels and the scales. For each step a test first requests the history and then lets
 * the core answer with packed points, so the request has to come before its answer. The
 * preferences that a graph starts with are set before its window is made.
 */
#include "gui/clients/HistoryGraph.h"

#include <gtest/gtest.h>
#include <wx/stattext.h>

#include "gui/mirror/WindowSettings.h"
#include "gui/mirror/WindowTest.h"
#include "gui/widgets/OScopeCtrl.h"
#include "prefs/Preferences.h"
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
	// For 0 values the latest one counts alone, and for more than there are, all of them: 120 / 4
	// = 30.
	EXPECT_EQ(averages.GetOfLast(0), 60);
	EXPECT_EQ(averages.GetOfLast(100), 30);
	// The second number skips the newest values: without the 60, the last two are 20 and 30. If it
	// skips more than there are, nothing is left and the result is 0.
	EXPECT_EQ(averages.GetOfLast(2, 1), 25);
	EXPECT_EQ(averages.GetOfLast(2, 9), 0);
}

namespace {

/// What the daemon tells at a time: its latest points, with so many connections and kB/s of uploads.
CECPacket Points(std::size_t count, uint8_t connections, double time, uint8_t uploadRate = 0)
{
	std::vector<uint8_t> points(count * 16);
	for (std::size_t i = 0; i < points.size(); i += 16) {
		// A point is 16 bytes of big-endian numbers, and byte 6 is worth 256 a unit. A rate of 60
		// is stored as 240; from 64 on, the byte would overflow.
		points[i + 6] = static_cast<uint8_t>(uploadRate * 4); // 256 * 4 = 1024
		points[i + 11] = connections;
	}
	return {EC_OP_STATSGRAPHS, {CECTag(EC_TAG_STATSGRAPH_DATA, std::span<const uint8_t>(points)),
	                               CECTag(EC_TAG_STATSGRAPH_LAST, time, 17)}};
}

/// How many pixels of a window have this colour.
int CountPixels(wxWindow& window, const wxColour& colour)
{
	window.Refresh();
	const wxImage image = TakePicture(window);
	int count = 0;
	for (int y = 0; y < image.GetHeight(); ++y) {
		for (int x = 0; x < image.GetWidth(); ++x) {
			const wxColour pixel(image.GetRed(x, y), image.GetGreen(x, y), image.GetBlue(x, y));
			count += pixel == colour ? 1 : 0;
		}
	}
	return count;
}

using HistoryGraph = WindowTest;

} // namespace

TEST_F(HistoryGraph, ActiveTransfersAreDrawnWhileTheWindowFollowsThem)
{
	CPreferences::VariousStatisticsMaxValue = 10;
	CPreferences::StatGraphsInterval = 3;
	// An unusual colour, so that no other part of the graph is counted as a download.
	const wxColour downloads(1, 2, 250);
	WindowSettings::StatColors.at(9) = downloads.GetRGB();
	TestWindow window(
	    [&](wxWindow* parent) { return new CHistoryGraph(parent, mirror, GraphKind::Connections); });
	wxWindow& graph = *wxWindow::FindWindowByName("otherScope", &window.GetFrame());
	PaintAll();

	const CECTag client = WithChildren(
	    CECTag(EC_TAG_CLIENT, 7U), {CECTag(EC_TAG_CLIENT_DOWNLOAD_STATE, unsigned{DS_DOWNLOADING})});
	Tell({WithChildren(CECEmptyTag(EC_TAG_CLIENT), {client})});
	constexpr int COUNT = 30;
	for (int i = 1; i <= COUNT; ++i) {
		// Each answer brings two points that are 3 seconds apart. The earlier one repeats the end
		// of the answer before, so 30 rounds add one new point each.
		mirror.statistics.RequestHistory(std::chrono::seconds(3));
		core.Answer(EC_OP_GET_STATSGRAPHS, Points(2, 5, 3 * i)); // the first one is known
	}
	EXPECT_TRUE(loop.RunUntil([&] { return CountPixels(graph, downloads) >= COUNT - 1; }));
}

TEST_F(HistoryGraph, ManyConnectionsGetAScaleOfTheirOwn)
{
	CPreferences::VariousStatisticsMaxValue = 100;
	TestWindow window(
	    [&](wxWindow* parent) { return new CHistoryGraph(parent, mirror, GraphKind::Connections); });
	const auto& text = window.Get<wxStaticText>(10093);
	EXPECT_EQ(text.GetLabelText(), "Active connections (1:1)");

	mirror.statistics.RequestHistory(std::chrono::seconds(3));
	core.Answer(EC_OP_GET_STATSGRAPHS, Points(1, 250, 3));
	// At 1:2 the scale would end at 200, too low for 250 connections; 1:3 reaches 300. With a
	// maximum of 200, below, 1:2 is enough, as it reaches 400.
	EXPECT_EQ(text.GetLabelText(), "Active connections (1:3)");

	CPreferences::VariousStatisticsMaxValue = 200;
	mirror.Tell({.settings = true});
	EXPECT_EQ(text.GetLabelText(), "Active connections (1:2)");
}

TEST_F(HistoryGraph, NoSpeedIsTooHighForItsScale)
{
	CPreferences::UploadCapacity = 26;
	TestWindow window(
	    [&](wxWindow* parent) { return new CHistoryGraph(parent, mirror, GraphKind::Uploads); });
	const auto& graph = dynamic_cast<COScopeCtrl&>(*wxWindow::FindWindowByName("uloadScope"));
	PaintAll();
	// The scale grows in steps: 30 still fits under 30, but 31 needs 50, and 60 needs 100.
	for (const auto& [time, speed, upper] :
	    std::vector<std::tuple<int, uint8_t, double>>{{3, 30, 30}, {6, 31, 50}, {9, 60, 100}}) {
		mirror.statistics.RequestHistory(std::chrono::seconds(3));
		core.Answer(EC_OP_GET_STATSGRAPHS, Points(1, 0, time, speed));
		EXPECT_EQ(graph.GetUpper(0), upper) << int{speed};
	}

	mirror.statistics.RequestHistory(std::chrono::seconds(3));
	// So many slow points push out the 60. The scale falls to 30 and no further, though the points
	// need only 5.
	core.Answer(EC_OP_GET_STATSGRAPHS, Points(StatisticsHistory::MAX_POINTS, 0, 9000, 5));
	EXPECT_EQ(graph.GetUpper(0), 30) << "what was higher has left the picture";
}

TEST_F(HistoryGraph, APageThatOpensLaterIsScaledForAllThatItShows)
{
	CPreferences::UploadCapacity = 26;
	constexpr int LATER = 60;
	mirror.statistics.RequestHistory(std::chrono::seconds(3));
	core.Answer(EC_OP_GET_STATSGRAPHS, Points(1, 0, 3, 60));
	mirror.statistics.RequestHistory(std::chrono::seconds(3));
	// The 60 points run from second 6 to second 183, right behind the fast one at second 3. That
	// one is old by now but still in the picture, so the scale has to be 100 and not 30.
	core.Answer(EC_OP_GET_STATSGRAPHS, Points(LATER, 0, 3 + 3 * LATER, 5));
	TestWindow window(
	    [&](wxWindow* parent) { return new CHistoryGraph(parent, mirror, GraphKind::Uploads); });
	const auto& graph = dynamic_cast<COScopeCtrl&>(*wxWindow::FindWindowByName("uloadScope"));
	EXPECT_TRUE(loop.RunUntil([&] { return graph.GetUpper(0) == 100; })) << graph.GetUpper(0);
}
