/*
 * Turns a download category into a tag for the remote protocol, and a received tag back into a
 * category. Create and Apply both go through Read and leave it to CPreferences to accept the
 * directory, to keep or draw the id and to save.
 */
#include "prefs/ECCategoryTag.h"

#include "prefs/CfgItems.h"
#include "prefs/Preferences.h"

CEC_Category_Tag::CEC_Category_Tag(uint32_t index, const CCategory& category, ECDetailLevel detail)
    : CECTag(EC_TAG_CATEGORY, index)
{
	// Relies on the order of the detail levels: those above EC_DETAIL_INC_UPDATE get the bare
	// index.
	if (detail > EC_DETAIL_INC_UPDATE) {
		return;
	}
	if (detail != EC_DETAIL_MINIMAL) {
		AddTag(CECTag(EC_TAG_CATEGORY_PATH, category.incomingDir.GetRaw()));
		AddTag(CECTag(EC_TAG_CATEGORY_COMMENT, category.comment));
		AddTag(CECTag(EC_TAG_CATEGORY_COLOR, category.color));
		AddTag(CECTag(EC_TAG_CATEGORY_PRIO, category.priority));
	}
	AddTag(CECTag(EC_TAG_CATEGORY_TITLE, category.title));
}

CCategory CEC_Category_Tag::Read(const CECTag& received)
{
	CCategory category;
	// A tag that is missing leaves the default of CCategory, not the value of the category that
	// Apply changes.
	received.AssignIfExist(EC_TAG_CATEGORY_PRIO, category.priority);
	received.AssignIfExist(EC_TAG_CATEGORY_COLOR, category.color);
	received.AssignIfExist(EC_TAG_CATEGORY_COMMENT, category.comment);
	received.AssignIfExist(EC_TAG_CATEGORY_TITLE, category.title);
	category.incomingDir =
	    ReadTypedDirectory(received.GetTagByNameSafe(EC_TAG_CATEGORY_PATH).GetStringData());
	return category;
}

bool CEC_Category_Tag::Create(const CECTag& received, CPreferences& preferences)
{
	return preferences.CreateCategory(Read(received));
}

bool CEC_Category_Tag::Apply(const CECTag& received, CPreferences& preferences)
{
	return preferences.UpdateCategory(received.GetInt(), Read(received));
}
