#pragma once

#include <string>
#include <vector>

#include "gui/list/ObjectList.h"
#include "support/window/Screen.h"

/// Which columns of a new list have no room for what they say of this object, at small and large text sizes.
/// Names may be longer.
template <typename T>
std::string FindShortenedValues(const std::vector<CListColumn<T>>& columns, const T& object)
{
	constexpr int LIST = 4711;
	constexpr int MARGINS = 8;
	std::string found;
	for (const int points : {9, 14, 20}) {
		const TextSize size(points);
		const TestWindow window([&columns](wxWindow* parent) {
			return new CObjectList<T>(parent, LIST, "", columns, [](RowId) { return nullptr; });
		});
		const auto& list = window.Get<CVarkListCtrl>(LIST);
		for (std::size_t i = 0; i < columns.size(); ++i) {
			const wxString text =
			    columns[i].text && !columns[i].isName ? columns[i].text(object) : wxString();
			if (list.GetTextExtent(text).x + MARGINS > list.GetLayout().widths[i]) {
				found += std::to_string(points) + ": " + text.utf8_string() + "\n";
			}
		}
	}
	return found;
}
