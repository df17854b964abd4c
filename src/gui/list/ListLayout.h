#pragma once

#include <cstddef>
#include <vector>

/// One key of the order of a list.
struct SortKey {
	std::size_t column = 0;
	bool isDescending = false;
	bool isSecond = false; ///< by the second of the column's two comparisons

	bool operator==(const SortKey&) const = default;
};

/// How the user has arranged a list. What he hasn't touched is missing.
struct ListLayout {
	/// Each column once, the one that he has clicked last first. Empty: by the first column.
	std::vector<SortKey> order;
	/// In pixels, by column. A hidden column has the one that it had, as a negative number, or 0.
	std::vector<int> widths;

	bool operator==(const ListLayout&) const = default;
};

/// After a click on the heading of this column.
[[nodiscard]] std::vector<SortKey> OrderAfterClick(
    std::vector<SortKey> order, std::size_t column, bool hasSecond);
/// With this key first. The others decide where it finds no difference.
[[nodiscard]] std::vector<SortKey> OrderBy(std::vector<SortKey> order, const SortKey& key);
