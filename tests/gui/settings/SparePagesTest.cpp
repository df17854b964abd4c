/*
 * Builds settings pages in a test window and checks a few controls on each: how many choices they
 * offer, their size and whether they are enabled.
 */
#include "gui/settings/SparePages.h"

#include <gtest/gtest.h>

#include "gui/settings/SettingIds.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

TEST(SparePages, HaveTheirControls)
{
	EventLoop loop;
	// Wraps a function that fills a page, so that TestWindow gets what it needs: a function that
	// makes the page and returns it.
	const auto in = [](void (*fill)(wxWindow*)) {
		return [=](wxWindow* parent) {
			auto* page = new wxPanel(parent);
			fill(page);
			return page;
		};
	};
	const TestWindow proxy(in(PreferencesProxyTab));
	EXPECT_EQ(proxy.Get<wxChoice>(IDW_PROXY_TYPE).GetCount(), 4);
	const TestWindow import(in(partfileImportDlg));
	EXPECT_GT(import.Get(IDW_IMPORT_LIST).GetSize().y, TestWindow::HEIGHT / 2);
	const TestWindow notifications(in(PreferencesNotifyTab));
	EXPECT_FALSE(notifications.Get(IDW_NOTIFY_MAIL_SERVER).IsEnabled());
	EXPECT_TRUE(notifications.Get(IDW_NOTIFY_URGENT).IsEnabled());
}
