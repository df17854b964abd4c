#pragma once

#include <cstdint>
#include <unordered_map>

#include <wx/string.h>

#include "daemon/statistics/StatTreeItems.h"

/// Lines of the statistics tree that appear when something is first counted there, such as a version that a
/// peer reports. Since peers can invent as many as they like, those beyond a limit share one line.
class CDynamicCounters {
public:
	static constexpr std::size_t MAX_COUNTERS = 100;

	/// What every line of the group is made with.
	struct Style {
		unsigned flags = CStatTreeItemBase::PERCENTAGE | CStatTreeItemBase::HIDE_WHEN_ZERO;
		ECStatValueType type = ECStatValueType::NumberText;
		bool skipOneLevel = false; ///< percentages refer to the parent of the group
	};
	CDynamicCounters(CStatTreeItemBase& group, const Style& style) : m_group(group), m_style(style) {}

	/// Null for an id that was never counted.
	[[nodiscard]] CStatTreeItemCounter* Find(uint32_t id) const;
	/// Counts under an id that has no line yet.
	/// @param name comes from anybody
	CStatTreeItemCounter& Add(uint32_t id, const wxString& name);

private:
	CStatTreeItemBase& m_group;
	Style m_style;
	std::unordered_map<uint32_t, CStatTreeItemCounter*> m_counters;
	CStatTreeItemCounter* m_others = nullptr;
};
