/*
 * Reads what a screen reader is told at the focus of a list while its rows come, vanish and come
 * again. SpeakRows is attached when the list is made, before it has columns or rows.
 */
#include "gui/widgets/ScreenReader.h"

#include <gtest/gtest.h>
#include <wx/listctrl.h>

#include "support/Asserts.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"
#include "support/window/Spoken.h"

TEST(ScreenReader, HearsTheChosenRowUntilThereIsNone)
{
	constexpr int LIST = 100;
	const EventLoop loop;
	const TestWindow window([](wxWindow* parent) {
		auto* list = new wxListCtrl(parent, LIST, wxDefaultPosition, wxDefaultSize, wxLC_REPORT);
		SpeakRows(*list);
		return list;
	});
	auto& list = window.Get<wxListCtrl>(LIST);
	list.AppendColumn("");
	list.AppendColumn("");
	const auto choose = [&list](const char* name, const char* value) {
		list.InsertItem(0, name);
		list.SetItem(0, 1, value);
		// The row takes the focus last, when both of its texts are in place.
		list.SetItemState(0, wxLIST_STATE_FOCUSED, wxLIST_STATE_FOCUSED);
	};

	list.SetFocus();
	choose("Users", "7");
	EXPECT_EQ(GetSpokenAtFocus(list), "Users, 7");
	// The list keeps the keyboard focus but has no row now. The next row must be read with its own
	// texts, not with those of the deleted one, and the empty moment must not raise an assertion.
	list.DeleteAllItems();
	choose("Files", "8");
	EXPECT_EQ(GetSpokenAtFocus(list), "Files, 8");
	EXPECT_EQ(TakeLastAssertion(), "") << "the list has no row to tell of";
}
