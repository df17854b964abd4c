#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <vector>

#include "gui/list/ListColumns.h"
#include "gui/list/VarkListCtrl.h"

/// A list of objects of one kind, told by a table of its columns.
/// @param Found what a look-up gives: a pointer, or std::optional<T> when T is put together for the moment
template <typename T, typename Found = const T*>
class CObjectList : public CVarkListCtrl {
public:
	using Find = std::function<Found(RowId)>; ///< nothing for what is gone

	CObjectList(
	    wxWindow* parent, wxWindowID id, const wxString& name, std::vector<CListColumn<T>> columns, Find find)
	    : CVarkListCtrl(parent, id, name, GetHeadings(columns)), m_columns(std::move(columns)),
	      m_find(std::move(find))
	{
	}

	/// Shows these and no others.
	template <typename Ids>
	void SetItems(const Ids& items)
	{
		SetRows(Sorted(GetEntries(items)));
	}

	/// These are new, have changed, or are gone. One pass, one repaint.
	template <typename Ids>
	void UpdateItems(const Ids& touched)
	{
		std::vector<RowId> ids(std::begin(touched), std::end(touched));
		std::sort(ids.begin(), ids.end());
		ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
		const auto isTouched = [&](RowId row) { return std::binary_search(ids.begin(), ids.end(), row); };

		std::vector<RowId> rows;
		std::copy_if(GetRows().GetRows().begin(), GetRows().GetRows().end(), std::back_inserter(rows),
		    [&](RowId row) { return !isTouched(row); });
		rows.insert(rows.end(), ids.begin(), ids.end());
		SetItems(rows);
	}

	void SortList() override { SetItems(GetRows().GetRows()); }

protected:
	/// Filters. When the filter changes, all objects count as touched.
	[[nodiscard]] virtual bool IsShown(const T& /*object*/) const { return true; }
	/// Lower ones come first, whatever the user sorts by.
	[[nodiscard]] virtual int GetGroup(const T& /*object*/) const { return 0; }
	/// The row that this one stands below, whatever the order; NO_ROW when it stands for itself.
	[[nodiscard]] virtual RowId GetParentRow(const T& /*object*/) const { return NO_ROW; }
	/// Of the texts in a row that isn't selected; none: the usual one.
	[[nodiscard]] virtual wxColour GetTextColour(const T& /*object*/) const { return {}; }

	[[nodiscard]] wxString GetCellText(RowId row, std::size_t column) const override
	{
		const Found object = m_find(row);
		return object && m_columns[column].text ? m_columns[column].text(*object) : wxString();
	}

	void DrawCell(CListCell& cell, RowId row, std::size_t column) const override
	{
		const Found object = m_find(row);
		if (object && m_columns[column].draw) {
			m_columns[column].draw(cell, *object);
		} else {
			cell.DrawText(GetCellText(row, column));
		}
	}

	[[nodiscard]] wxColour GetRowColour(RowId row) const override
	{
		const Found object = m_find(row);
		return object ? GetTextColour(*object) : wxColour();
	}

private:
	/// A row while it is put in order. It stands with the head of its family, which most rows are themselves.
	struct Entry {
		RowId row;
		Found object;
		RowId head;
		Found headObject;
		int group;
	};

	static std::vector<Column> GetHeadings(const std::vector<CListColumn<T>>& columns)
	{
		std::vector<Column> headings;
		for (const CListColumn<T>& column : columns) {
			headings.push_back(
			    {column.title, column.width, column.shortName, column.compareSecond != nullptr});
		}
		return headings;
	}

	/// Of those that are there and pass the filter.
	template <typename Ids>
	std::vector<Entry> GetEntries(const Ids& items) const
	{
		std::vector<Entry> entries;
		for (const RowId row : items) {
			const Found object = m_find(row);
			if (!object || !IsShown(*object)) {
				continue;
			}
			Entry entry{row, object, row, object, 0};
			if (const RowId parent = GetParentRow(*object); parent != NO_ROW) {
				if (const Found head = m_find(parent)) {
					entry.head = parent;
					entry.headObject = head;
				}
			}
			entry.group = GetGroup(*entry.headObject);
			entries.push_back(entry);
		}
		return entries;
	}

	[[nodiscard]] std::vector<RowId> Sorted(std::vector<Entry> entries) const
	{
		const auto isBefore = [this](const Entry& a, const Entry& b) { return IsBefore(a, b); };
		if (!std::is_sorted(entries.begin(), entries.end(), isBefore)) {
			std::sort(entries.begin(), entries.end(), isBefore);
		}
		std::vector<RowId> rows;
		rows.reserve(entries.size());
		for (const Entry& entry : entries) {
			rows.push_back(entry.row);
		}
		return rows;
	}

	[[nodiscard]] bool IsBefore(const Entry& a, const Entry& b) const
	{
		if (a.group != b.group) {
			return a.group < b.group;
		}
		if (a.head != b.head) {
			return IsBefore(*a.headObject, a.head, *b.headObject, b.head);
		}
		if (a.row == a.head || b.row == b.head) {
			return a.row == a.head && b.row != b.head;
		}
		return IsBefore(*a.object, a.row, *b.object, b.row);
	}

	/// The columns that the user has clicked decide, the last one first. Then the ids: no two rows are equal.
	[[nodiscard]] bool IsBefore(const T& a, RowId rowA, const T& b, RowId rowB) const
	{
		for (const SortKey& key : GetOrder()) {
			const CListColumn<T>& column = m_columns[key.column];
			const auto& compare =
			    key.isSecond && column.compareSecond ? column.compareSecond : column.compare;
			if (const int result = compare ? compare(a, b) : 0; result != 0) {
				return (result < 0) != key.isDescending;
			}
		}
		return rowA < rowB;
	}

	std::vector<CListColumn<T>> m_columns;
	Find m_find;
};
