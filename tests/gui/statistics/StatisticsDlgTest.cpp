/*
 * Checks the tree of statistics: which branches are open after an update, how much room it takes,
 * its text size and what a screen reader says. Receive plays a whole exchange, from the request to
 * the daemon's answer, and GetText writes the visible tree as one line of text. Lines carry ids,
 * which let a branch be recognised when its text or its place changes.
 */
#include "gui/statistics/StatisticsDlg.h"

#include <gtest/gtest.h>
#include <wx/treectrl.h>

#include "gui/mirror/WindowTest.h"
#include "support/window/Hands.h"
#include "support/window/Screen.h"
#include "support/window/Spoken.h"

namespace {

CECTag Line(uint32_t id, const char* text, std::vector<CECTag> below = {})
{
	// The id travels among the children, next to the lines below this one. The list is a copy, so
	// the caller's stays as it was.
	below.emplace_back(EC_TAG_STATTREE_NODE_ID, id);
	return WithChildren(CECTag(EC_TAG_STATTREE_NODE, text), std::move(below));
}

class StatisticsDlg : public WindowTest {
protected:
	TestWindow window{[this](wxWindow* parent) { return new CStatisticsDlg(parent, mirror); }};
	wxTreeCtrl& tree = dynamic_cast<wxTreeCtrl&>(*wxWindow::FindWindowByName("statTree", &window.GetFrame()));

	void Receive(const std::vector<CECTag>& lines)
	{
		// The request comes first, since the answer is given to one that is waiting.
		mirror.statistics.RequestTree();
		core.Answer(EC_OP_GET_STATSTREE, CECPacket(EC_OP_STATSTREE, {Line(1, "Statistics", lines)}));
	}

	/// What one sees: each line below its parent, in brackets.
	[[nodiscard]] std::string GetText(const wxTreeItemId& item) const
	{
		std::string text = tree.GetItemText(item).utf8_string();
		// Lines below a closed item are left out, so the text also shows which branches are open.
		if (tree.IsExpanded(item)) {
			text += "(";
			wxTreeItemIdValue cookie = nullptr;
			for (wxTreeItemId child = tree.GetFirstChild(item, cookie); child.IsOk();
			     child = tree.GetNextChild(item, cookie)) {
				// The first child follows the bracket directly, later ones after a space, as in
				// "Clients(a: 2 b: 1)".
				text += (text.back() == '(' ? "" : " ") + GetText(child);
			}
			text += ")";
		}
		return text;
	}
	[[nodiscard]] std::string GetText() const { return GetText(tree.GetRootItem()); }
};

} // namespace

TEST_F(StatisticsDlg, BranchesStayOpenWhereverTheyMove)
{
	Receive({Line(2, "Transfer", {Line(3, "Uploads", {Line(4, "Slots")})}),
	    Line(5, "Clients", {Line(6, "a: 1")})});
	// Slots is missing, as Uploads is closed: a new tree opens just its upper levels.
	EXPECT_EQ(GetText(), "Statistics(Transfer(Uploads) Clients(a: 1))");

	wxTreeItemIdValue cookie = nullptr;
	tree.Collapse(tree.GetFirstChild(tree.GetRootItem(), cookie));
	// Uptime pushes both branches down by one. Transfer must stay closed and Clients open, which
	// would go wrong if their state were kept by position.
	Receive({Line(7, "Uptime"), Line(2, "Transfer", {Line(3, "Uploads")}),
	    Line(5, "Clients", {Line(6, "a: 2"), Line(8, "b: 1")})});
	EXPECT_EQ(GetText(), "Statistics(Uptime Transfer Clients(a: 2 b: 1))");

	Receive({Line(5, "Clients")});
	EXPECT_EQ(GetText(), "Statistics(Clients)");
}

TEST_F(StatisticsDlg, ALongTreeLeavesTheGraphsTheirRoom)
{
	const int height = tree.GetSize().y;
	std::vector<CECTag> lines;
	// This makes 78 lines, more than the tree has room for.
	for (uint32_t id = 2; id < 80; ++id) {
		lines.push_back(Line(id, "Uptime"));
	}
	Receive(lines);
	window.GetFrame().Layout();
	// Lays out the windows around the tree too, as a larger wish of the tree would take effect
	// there.
	tree.GetParent()->GetParent()->Layout();
	EXPECT_EQ(tree.GetSize().y, height);
}

TEST_F(StatisticsDlg, TheTreeTakesANewTextSize)
{
	const auto getHeight = [this] {
		wxRect line;
		tree.GetBoundingRect(tree.GetRootItem(), line, true);
		return line.height;
	};
	const int height = getHeight();
	{
		const TextSize large(20);
		EXPECT_TRUE(loop.RunUntil([&] { return getHeight() > height; }));
	}
	// The larger size ended with the block above, and the line has to shrink back to its first
	// height.
	EXPECT_TRUE(loop.RunUntil([&] { return getHeight() == height; }));
}

TEST_F(StatisticsDlg, ScreenReadersSayTheLineThatTheUserComesTo)
{
	Receive({Line(2, "Uptime: 10 secs")});
	PressKey(tree, WXK_DOWN);
	EXPECT_EQ(GetSpokenAtFocus(tree), "Uptime: 10 secs");
	PressKey(tree, WXK_UP);
	// The selection is on the root again, so the left arrow closes it and the right one opens it.
	PressKey(tree, WXK_LEFT);
	EXPECT_EQ(GetSpokenAtFocus(tree), "Statistics, collapsed");
	PressKey(tree, WXK_RIGHT);
	EXPECT_EQ(GetSpokenAtFocus(tree), "Statistics, expanded");
}
