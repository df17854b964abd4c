/*
 * Follows the sash of a splitter while its window is resized, its lower pane is folded and a user
 * drags it. The pane writes to the sash and isOpen variables of the test, which therefore have to
 * outlive it. Sizes arrive through events, so positions are mostly awaited in the loop.
 */
#include "gui/widgets/FoldingPane.h"

#include <cstdlib>

#include <gtest/gtest.h>
#include <wx/bmpbuttn.h>
#include <wx/listbox.h>
#include <wx/panel.h>
#include <wx/splitter.h>

#include "gui/layout/Layout.h"
#include "gui/widgets/Pictures.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

enum : wxWindowID { SPLITTER = 100, BUTTON };

wxWindow* MakePage(wxWindow* parent)
{
	using namespace layout;
	// A window has one parent, so the piece holds a function that makes a list and can be used in
	// both panes.
	const CPiece list = Own([](wxWindow* pane) { return new wxListBox(pane, wxID_ANY); }).Grow();
	auto* page = new wxPanel(parent);
	FillPart(page)({Split(SPLITTER, list, Lines({Button(BUTTON, GetPicture("down")), list}))});
	return page;
}

} // namespace

TEST(FoldingPane, StaysWhereItWasWhateverTheWindowDoes)
{
	constexpr int SASH = 463;
	int sash = SASH;
	bool isOpen = true;
	EventLoop loop;
	TestWindow window(MakePage);
	auto& splitter = window.Get<wxSplitterWindow>(SPLITTER);
	const CFoldingPane pane(splitter, window.Get<wxBitmapButton>(BUTTON), sash, isOpen);
	const auto isAt = [&](int wanted) {
		return loop.RunUntil([&] { return splitter.GetSashPosition() == wanted; });
	};

	window.GetFrame().SetClientSize(1000, 600);
	EXPECT_TRUE(isAt(SASH));
	window.GetFrame().SetClientSize(1000, 1000);
	// The sash is at 463 already, so without waiting for the new size the next check could pass
	// before the resize has happened.
	EXPECT_TRUE(loop.RunUntil([&] { return splitter.GetClientSize().y == 1000; }));
	EXPECT_TRUE(isAt(SASH));

	window.Press(BUTTON);
	EXPECT_FALSE(isOpen);
	// Folding moves the sash of the splitter but not the remembered position, which the second
	// press goes back to.
	EXPECT_GT(splitter.GetSashPosition(), 900) << "only the heading is left";
	EXPECT_EQ(sash, SASH) << "for the next start";
	window.Press(BUTTON);
	EXPECT_TRUE(isAt(SASH));

	// The event tells of a drag as a user's would, and the call after it moves the sash.
	wxSplitterEvent drag(wxEVT_SPLITTER_SASH_POS_CHANGING, &splitter);
	drag.SetSashPosition(700);
	splitter.ProcessWindowEvent(drag);
	splitter.SetSashPosition(700);
	window.GetFrame().SetClientSize(1000, 400);
	EXPECT_TRUE(loop.RunUntil([&] {
		// A sash at 700 can't fit into 400 pixels, so it goes near the middle, between 150 and
		// 250. The wish for 700 is kept and returns with the space.
		return splitter.GetClientSize().y == 400 && std::abs(splitter.GetSashPosition() - 200) < 50;
	})) << "both lists have room";
	window.GetFrame().SetClientSize(1000, 1000);
	EXPECT_TRUE(isAt(700));
}
