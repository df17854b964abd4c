#include "prefs/ECCategoryTag.h"

#include "prefs/Preferences.h"

namespace {

CCategory ReadCategory(const CECTag& tag)
{
	CCategory category;
	tag.AssignIfExist(EC_TAG_CATEGORY_PRIO, category.priority);
	tag.AssignIfExist(EC_TAG_CATEGORY_COLOR, category.color);
	tag.AssignIfExist(EC_TAG_CATEGORY_COMMENT, category.comment);
	tag.AssignIfExist(EC_TAG_CATEGORY_TITLE, category.title);
	category.incomingDir = CPath(tag.GetTagByNameSafe(EC_TAG_CATEGORY_PATH).GetStringData());
	return category;
}

} // namespace

CEC_Category_Tag::CEC_Category_Tag(uint32_t index, const CCategory& category, ECDetailLevel detail)
    : CECTag(EC_TAG_CATEGORY, index)
{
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

bool CEC_Category_Tag::Create(const CECTag& received, CPreferences& preferences)
{
	return preferences.CreateCategory(ReadCategory(received));
}

bool CEC_Category_Tag::Apply(const CECTag& received, CPreferences& preferences)
{
	return preferences.UpdateCategory(received.GetInt(), ReadCategory(received));
}
