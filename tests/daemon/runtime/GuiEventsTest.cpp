/*
 * Removes categories one by one through the notification function and watches when the global
 * category filter is reset.
 */
#include <gtest/gtest.h>

#include "daemon/runtime/GuiEvents.h"
#include "prefs/Settings.h"

TEST(GuiEvents, RemovingTheLastCategoryResetsTheFilter)
{
	Settings settings;
	CPreferences& prefs = settings.Prefs();
	for (const char* title : {"a", "b"}) {
		CCategory category;
		category.title = title;
		prefs.CreateCategory(category);
	}
	const auto filter = static_cast<AllCategoryFilter>(3);
	CPreferences::AllcatType = filter;
	VarkNotify::CategoryRemove(prefs, 0);
	// These two calls leave two categories, so the filter stays. It is reset below, where only one
	// is left.
	VarkNotify::CategoryRemove(prefs, 2);
	EXPECT_EQ(CPreferences::AllcatType, filter);
	EXPECT_EQ(prefs.GetCatCount(), 2U);
	VarkNotify::CategoryRemove(prefs, 1);
	EXPECT_NE(CPreferences::AllcatType, filter);
	EXPECT_EQ(prefs.GetCatCount(), 1U);
}
