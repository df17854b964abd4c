/*
 * Moves the real mouse pointer over a panel and times how long its tip takes to show, then checks
 * that a small move leaves it there. Whether a tip is visible is asked of GTK directly, through
 * functions looked up by name.
 */
#include "gui/widgets/ToolTipDelay.h"

#include <chrono>

#include <gtest/gtest.h>
#include <wx/panel.h>
#include <wx/uiaction.h>

#include "gui/widgets/GtkFunction.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

bool HasTip()
{
	// Matches the first two members of a GList, which is enough to walk a list that GLib made.
	struct List { ///< GLib's
		void* data;
		List* next;
	};
	constexpr int TIP = 10; // the toolkit's kind of window
	const auto getKind = FindGtkFunction<int (*)(void*)>("gtk_window_get_type_hint");
	const auto isShown = FindGtkFunction<int (*)(void*)>("gtk_widget_get_visible");
	List* const windows = FindGtkFunction<List* (*)()>("gtk_window_list_toplevels")();
	bool hasTip = false;
	for (const List* entry = windows; entry != nullptr; entry = entry->next) {
		// A window of this kind may exist while it is hidden, so it has to be visible as well.
		hasTip = hasTip || (getKind(entry->data) == TIP && isShown(entry->data) != 0);
	}
	// The list belongs to the caller, but the windows in it don't, so only the list is freed.
	FindGtkFunction<void (*)(List*)>("g_list_free")(windows);
	return hasTip;
}

} // namespace

TEST(ToolTipDelay, IsTheChosenOneAndATipStaysWhileTheMouseMovesOnItsControl)
{
	using namespace std::chrono_literals;
	EventLoop loop;
	TestWindow window([](wxWindow* parent) {
		auto* page = new wxPanel(parent);
		page->SetToolTip("what this is for");
		return page;
	});
	wxUIActionSimulator user;
	const wxPoint place = window.GetFrame().ClientToScreen(wxPoint(20, 20));
	// The pointer starts beside the window and the loop runs briefly, so that the later move
	// enters the panel and starts the delay anew.
	user.MouseMove(place + wxPoint(TestWindow::WIDTH, 0));
	loop.RunFor(100ms);
	SetToolTipDelay(1'500ms);
	const auto start = std::chrono::steady_clock::now();
	user.MouseMove(place);
	EXPECT_TRUE(loop.RunUntil(HasTip));
	EXPECT_GT(std::chrono::steady_clock::now() - start, 1'400ms);
	user.MouseMove(place + wxPoint(5, 5));
	// Passes only if the tip is still there after the full 300 ms.
	EXPECT_FALSE(loop.RunUntil([] { return !HasTip(); }, 300ms));
}
