/*
 * Keeps the tree of statistics lines and turns it into nested EC tags. A parent owns its children
 * and holds them in the order they are shown; CreateECTag walks down from an item and lets each
 * subclass add its own values.
 */
#include "daemon/statistics/StatTreeItemBase.h"

#include <algorithm>

namespace {

uint32_t GetUniqueStatId()
{
	static uint32_t last = 0;
	return ++last;
}

} // namespace

CStatTreeItemBase::CStatTreeItemBase(const wxString& label, unsigned flags)
    : m_label(label), m_flags(flags), m_uniqueId(GetUniqueStatId())
{
}

void CStatTreeItemBase::Insert(std::unique_ptr<CStatTreeItemBase> child, uint32_t id, bool skipOneLevel)
{
	child->m_id = id;
	// Only the percentage skips a level; this item still owns the child. m_parent is read now, so
	// this item must have been inserted before.
	child->m_parent = skipOneLevel ? m_parent : this;
	const auto place = HasFlag(SORTED) ? std::ranges::find_if(m_children,
	                                         [id](const auto& other) { return other->m_id <= id; })
	                                   : m_children.end();
	m_children.insert(place, std::move(child));
}

bool CStatTreeItemBase::ChildLess(const CStatTreeItemBase& a, const CStatTreeItemBase& b)
{
	// Reported ids form one unbroken range, so the two rules don't contradict each other: 0x100
	// with count 9 comes before 0x200 with count 5, and id 0 after both.
	const auto isReported = [](uint32_t id) { return id >= 0x100 && id < 0x80000000; };
	return isReported(a.m_id) && isReported(b.m_id) ? a.GetCount() > b.GetCount() : a.m_id > b.m_id;
}

void CStatTreeItemBase::SortChildren()
{
	std::ranges::stable_sort(m_children, [](const auto& a, const auto& b) { return ChildLess(*a, *b); });
}

std::optional<CECTag> CStatTreeItemBase::CreateECTag(unsigned limit, std::chrono::milliseconds now) const
{
	if (!IsVisible()) {
		return std::nullopt;
	}
	CECTag tag(EC_TAG_STATTREE_NODE, m_label);
	tag.AddTag(CECTag(EC_TAG_STATTREE_NODE_ID, m_uniqueId));
	AddECValues(tag, now);
	unsigned shown = 0;
	for (const auto& child : m_children) {
		if (HasFlag(CAPPED) && limit != 0 && shown == limit) {
			break;
		}
		// A hidden child gives no tag and doesn't use up the limit.
		if (std::optional<CECTag> childTag = child->CreateECTag(limit, now)) {
			tag.AddTag(std::move(*childTag));
			++shown;
		}
	}
	return tag;
}
