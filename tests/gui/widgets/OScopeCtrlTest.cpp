/*
 * Appends values to a graph and looks for its curve in pictures of the window. The fixture makes
 * the graph, waits until it has its full size, and compares the rows that have the colour of the
 * curve in one column. Since drawing may lag behind, IsCurveAt takes new pictures until the rows
 * match or the loop gives up.
 */
#include "gui/widgets/OScopeCtrl.h"

#include <gtest/gtest.h>

#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

const wxColour CURVE(255, 0, 0);

/// A graph from 0 to 10 that fills the window.
class OScopeCtrl : public ::testing::Test {
protected:
	EventLoop m_loop;
	// Has to be declared before m_window, whose initializer sets it; the other way round, nullptr
	// would overwrite the graph.
	COScopeCtrl* m_graph = nullptr;
	TestWindow m_window{[this](wxWindow* parent) {
		m_graph = new COScopeCtrl(parent, 1, 0);
		m_graph->SetRanges(0, 10);
		return m_graph;
	}};

	static constexpr int TOP = 10;
	static constexpr int BOTTOM = TestWindow::HEIGHT - 26;
	static constexpr int RIGHT = TestWindow::WIDTH - 15;

	void SetUp() override
	{
		ASSERT_TRUE(m_loop.RunUntil(
		    [this] { return m_graph->GetClientSize() == wxSize(TestWindow::WIDTH, TestWindow::HEIGHT); }));
	}

	void Append(const std::vector<double>& values)
	{
		std::vector<COScopeCtrl::Values> sets;
		for (const double value : values) {
			// Each value becomes a set of its own, as the graph has one curve.
			sets.push_back({value});
		}
		m_graph->AppendPoints(sets);
	}

	/// Whether the curve is in these rows of the column, and in no others.
	[[nodiscard]] bool IsCurveAt(int column, const std::vector<int>& rows)
	{
		return m_loop.RunUntil([&] { return GetCurve(column) == rows; });
	}

private:
	[[nodiscard]] std::vector<int> GetCurve(int column)
	{
		m_graph->Refresh();
		const wxImage image = TakePicture(*m_graph);
		std::vector<int> rows;
		for (int y = TOP; y <= BOTTOM; ++y) {
			// Only the exact colour counts, so pixels blended with the ground are left out.
			if (wxColour(image.GetRed(column, y), image.GetGreen(column, y), image.GetBlue(column, y)) ==
			    CURVE) {
				rows.push_back(y);
			}
		}
		return rows;
	}
};

} // namespace

TEST_F(OScopeCtrl, DrawsValuesAtTheirHeight)
{
	constexpr int HEIGHT = BOTTOM - TOP + 1;
	// Values outside the range stick to its edges. For 10 the formula would give BOTTOM - HEIGHT,
	// which is TOP - 1 and above the graph, so the curve is held at TOP + 1.
	for (const auto& [value, row] : std::vector<std::pair<double, int>>{
	         {-3, BOTTOM},
	         {0, BOTTOM},
	         {4, BOTTOM - 4 * HEIGHT / 10},
	         {10, TOP + 1},
	         {1e9, TOP + 1},
	     }) {
		// The graph is kept from case to case; three equal values make the curve flat around the
		// column that is looked at.
		Append({value, value, value});
		EXPECT_TRUE(IsCurveAt(RIGHT - 1, {row})) << value;
	}
}

TEST_F(OScopeCtrl, ItsCurveWandersAndStaysUntilTheRangeChanges)
{
	Append(std::vector<double>(2 * TestWindow::WIDTH, 7)); // more than fit
	Append({4, 4});
	for (const double value : {4, 0, 0}) {
		Append({value});
	}
	// Now three fours are followed by five zeros. Counted back from RIGHT, one column a value, the
	// fours are at RIGHT - 5 to RIGHT - 7, and RIGHT - 6 is the middle one, where the curve is
	// flat.
	Append({0, 0, 0});
	constexpr int ROW = BOTTOM - 4 * (BOTTOM - TOP + 1) / 10;
	EXPECT_TRUE(IsCurveAt(RIGHT - 6, {ROW}));
	m_graph->SetGridColour(*wxWHITE);
	m_graph->Stop();
	// Setting the same range again must not wipe the curve, nor may a new grid colour or Stop. A
	// different range does, as the last check shows.
	m_graph->SetRanges(0, 10);
	EXPECT_TRUE(IsCurveAt(RIGHT - 6, {ROW}));
	m_graph->SetRanges(0, 20);
	EXPECT_TRUE(IsCurveAt(RIGHT - 6, {}));
}
