#pragma once

#include <cstddef>
#include <vector>

#include <wx/string.h>

/// One key of the order of a list.
struct SortKey {
	std::size_t column = 0;
	bool isDescending = false;
	bool isSecond = false; ///< by the second of the column's two comparisons

	bool operator==(const SortKey&) const = default;
};

/// How the user has arranged a list.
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

/// Between the least and the most, so that all columns fit into the room if they can.
[[nodiscard]] std::vector<int> FitWidths(std::vector<int> least, const std::vector<int>& most, int room);

/// A layout in the configuration, where columns go by their short names: "N:0:0,Z:1:0" and "N:260,Z:-80".
/// Columns without a name aren't kept.
struct StoredLayout {
	wxString order;
	wxString widths;

	bool operator==(const StoredLayout&) const = default;
};
/// Widths that the user hasn't changed aren't kept either: with another font they will be others.
/// @param firstWidths those of a new list
[[nodiscard]] StoredLayout StoreLayout(
    const ListLayout& layout, const std::vector<int>& firstWidths, const std::vector<wxString>& names);
/// What is unknown or can't be read leaves the layout as it is.
void TakeStoredLayout(const StoredLayout& stored, const std::vector<wxString>& names, ListLayout& layout);
/// Old versions have stored all widths, whether the user had changed them or not.
[[nodiscard]] bool HasAllWidths(const StoredLayout& stored, const std::vector<wxString>& names);
/// Old versions have stored positions instead of names: "0 4096" and "260,80".
/// @param oldColumns the names in the order of that time, as "N,Z"
void TakeOlderLayout(const StoredLayout& stored, const wxString& oldColumns,
    const std::vector<wxString>& names, ListLayout& layout);
