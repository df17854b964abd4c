/*
 * Fills a packet with the chosen groups of settings, and applies the groups of a received one.
 * Both ways walk the table from GetPrefsTable, so the add and apply of a setting have to agree on
 * their tag. Categories are added ahead of that loop.
 */
#include "prefs/ECPrefsPacket.h"

#include "prefs/ECCategoryTag.h"
#include "prefs/Preferences.h"
#include "prefs/PrefsTable.h"

namespace {

constexpr uint32_t SELECT_CATEGORIES = 0x0001;

CECTag CategoriesTag(const CPreferences& preferences)
{
	CECTag group = CECEmptyTag(EC_TAG_PREFS_CATEGORIES);
	for (uint32_t i = 0; i < preferences.GetCatCount(); ++i) {
		group.AddTag(CEC_Category_Tag(i, preferences.GetCategory(i)));
	}
	return group;
}

} // namespace

CEC_Prefs_Packet::CEC_Prefs_Packet(const CPreferences& preferences, uint32_t selection, ECDetailLevel detail)
    : CECPacket(EC_OP_SET_PREFERENCES, detail)
{
	// With category 0 alone no tag is sent; otherwise it goes along as index 0.
	if ((selection & SELECT_CATEGORIES) != 0 && preferences.GetCatCount() > 1) {
		AddTag(CategoriesTag(preferences));
	}
	for (const PrefsGroup& group : GetPrefsTable()) {
		if ((selection & group.selection) != 0) {
			CECTag tag = CECEmptyTag(group.tag);
			for (const PrefsSetting& setting : group.settings) {
				setting.add(tag, preferences);
			}
			AddTag(std::move(tag));
		}
	}
}

bool CEC_Prefs_Packet::Apply(const CECPacket& received, CPreferences& preferences)
{
	const bool presence = received.GetDetailLevel() != EC_DETAIL_FULL;
	for (const PrefsGroup& group : GetPrefsTable()) {
		// A group that the packet lacks keeps its settings.
		if (const CECTag* tag = received.GetTagByName(group.tag)) {
			for (const PrefsSetting& setting : group.settings) {
				setting.apply(*tag, presence, preferences);
			}
		}
	}
	return preferences.Save();
}
