/*
 * Finds or makes the counter for an id, and lets one shared line stand in once the limit is
 * reached.
 */
#include "daemon/statistics/DynamicCounters.h"

namespace {

constexpr std::size_t MAX_NAME_LENGTH = 64;

/// A remote control takes the label for a format text.
wxString LabelFor(const wxString& name)
{
	wxString label = name.Left(MAX_NAME_LENGTH);
	// A name such as "50%" becomes "50%%", so that only the "%s" behind it takes a value.
	label.Replace("%", "%%");
	return label + ": %s";
}

} // namespace

CStatTreeItemCounter* CDynamicCounters::Find(uint32_t id) const
{
	const auto found = m_counters.find(id);
	return found == m_counters.end() ? m_others : found->second;
}

CStatTreeItemCounter& CDynamicCounters::Add(uint32_t id, const wxString& name)
{
	// The 101st id makes the shared line, under id 0. From then on Find returns that line for
	// unknown ids.
	const bool isFull = m_counters.size() == MAX_COUNTERS;
	auto counter = std::make_unique<CStatTreeItemCounter>(
	    LabelFor(isFull ? wxString("Others") : name), m_style.flags, m_style.type);
	CStatTreeItemCounter& added = m_group.AddChild(std::move(counter), isFull ? 0 : id, m_style.skipOneLevel);
	if (isFull) {
		m_others = &added;
	} else {
		m_counters.emplace(id, &added);
	}
	return added;
}
