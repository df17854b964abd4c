/*
 * Sends double-click events straight to the tray icon and counts how often the action given to it
 * runs.
 */
#include "gui/window/TrayIcon.h"

#include <gtest/gtest.h>
#include <wx/menu.h>
#include <wx/settings.h>

#include "support/EventLoop.h"

TEST(TrayIcon, ADoubleClickCountsOnceThoughItArrivesAsTwo)
{
	EventLoop loop;
	int count = 0;
	CVarkTrayIcon icon([] { return std::make_unique<wxMenu>(); }, [&] { ++count; });
	const auto click = [&] {
		wxTaskBarIconEvent event(wxEVT_TASKBAR_LEFT_DCLICK, &icon);
		icon.ProcessEvent(event);
	};
	click();
	click();
	EXPECT_EQ(count, 1);
	const std::chrono::milliseconds longest(wxSystemSettings::GetMetric(wxSYS_DCLICK_MSEC));
	// The pause outlasts the system's double-click time by 50 ms, so the third event counts as a
	// new double click.
	loop.RunFor(longest + std::chrono::milliseconds(50));
	click();
	EXPECT_EQ(count, 2);
}
