/*
 * Removes a download category from the preferences and saves those that remain.
 */
#include "daemon/runtime/GuiEvents.h"

#include "prefs/Preferences.h"

void VarkNotify::CategoryRemove(CPreferences& preferences, uint32_t category)
{
	if (category == 0) {
		return;
	}
	preferences.RemoveCat(category);
	// Only category 0, which can't be removed, is left.
	if (preferences.GetCatCount() == 1) {
		CPreferences::AllcatType = {};
	}
	preferences.SaveCats();
}
