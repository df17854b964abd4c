#pragma once

#include <algorithm>
#include <functional>
#include <iterator>
#include <optional>
#include <unordered_set>
#include <vector>

#include "gui/list/ListColumns.h"
#include "gui/list/VarkListCtrl.h"
#include "gui/widgets/BindCommand.h"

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
		SetRows(GetIds(Sorted(TakeEntries(items))));
	}

	/// These are new, have changed, or are gone. One pass, one repaint.
	template <typename Ids>
	void UpdateItems(const Ids& touched)
	{
		std::unordered_set<RowId> moving(std::begin(touched), std::end(touched));
		std::vector<RowId> staying;
		staying.reserve(GetRows().GetCount());
		for (const RowId row : GetRows().GetRows()) {
			if (MustMove(row, moving)) {
				moving.insert(row);
			} else {
				moving.erase(row);
				staying.push_back(row);
			}
		}
		std::vector<Entry> entries = TakeEntries(moving);
		// Where the rows aren't in order, a new one would find no place. Where they are, it is quicker to
		// sort all than to find the places of many.
		const std::size_t few = IsSortedLive() ? staying.size() / 8 : 0;
		if (!IsMenuOpen() && entries.size() > few) {
			std::ranges::move(TakeEntries(staying), std::back_inserter(entries));
			SetRows(GetIds(Sorted(std::move(entries))));
		} else {
			SetRows(Merged(staying, Sorted(std::move(entries))));
		}
	}

	void SortList() override { SetItems(GetRows().GetRows()); }

protected:
	using Command = std::function<void(const T& object)>;

	/// Filters. When the filter changes, all objects count as touched.
	[[nodiscard]] virtual bool IsShown(const T& /*object*/) const { return true; }
	/// Lower ones come first, whatever the user sorts by.
	[[nodiscard]] virtual int GetGroup(const T& /*object*/) const { return 0; }
	/// The row that this one stands below, whatever the order; NO_ROW when it stands for itself.
	[[nodiscard]] virtual RowId GetParentRow(const T& /*object*/) const { return NO_ROW; }
	/// Of the texts in a row that isn't selected; none: the usual one.
	[[nodiscard]] virtual wxColour GetTextColour(const T& /*object*/) const { return {}; }

	/// The one that was clicked, for commands on one object only.
	[[nodiscard]] Found FindMenuObject() const { return m_find(GetMenuRow()); }

	/// In the order of the rows. What opens a box or a menu must not stand in here: objects may go meanwhile.
	void ForEachSelected(const Command& command) const
	{
		for (const RowId row : GetSelectedItems()) {
			if (const Found object = m_find(row)) {
				command(*object);
			}
		}
	}
	/// Has a command of the menu done to each selected one.
	void BindForEach(int id, Command command)
	{
		BindCommand(
		    *this, wxEVT_MENU, id, [this, command = std::move(command)] { ForEachSelected(command); });
	}
	/// Has a command of the menu done to the one that was clicked.
	void BindForOne(int id, Command command)
	{
		BindCommand(*this, wxEVT_MENU, id, [this, command = std::move(command)] {
			if (const Found object = FindMenuObject()) {
				command(*object);
			}
		});
	}

	/// A text of each, one below the other.
	[[nodiscard]] wxString DescribeSelected(const std::function<wxString(const T& object)>& describe) const
	{
		wxString text;
		ForEachSelected([&](const T& object) { text += (text.empty() ? "" : "\n") + describe(object); });
		return text;
	}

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
		} else if (m_columns[column].isName) {
			cell.DrawName(GetCellText(row, column));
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
		uint64_t rank; ///< of the head, see GetRank
	};

	using Iterator = typename std::vector<Entry>::iterator;

	static std::vector<Column> GetHeadings(const std::vector<CListColumn<T>>& columns)
	{
		std::vector<Column> headings;
		for (const CListColumn<T>& column : columns) {
			headings.push_back(
			    {column.title, column.room, column.shortName, column.compareSecond != nullptr});
		}
		return headings;
	}

	/// Nothing for what is gone, or doesn't pass the filter.
	std::optional<Entry> GetEntry(RowId row) const
	{
		const Found object = m_find(row);
		if (!object || !IsShown(*object)) {
			return {};
		}
		Entry entry{row, object, row, object, 0, 0};
		if (const RowId parent = GetParentRow(*object); parent != NO_ROW) {
			if (const Found head = m_find(parent)) {
				entry.head = parent;
				entry.headObject = head;
			}
		}
		entry.group = GetGroup(*entry.headObject);
		return entry;
	}

	/// Of those that are shown. Remembers whether some stand below others.
	template <typename Ids>
	std::vector<Entry> TakeEntries(const Ids& rows)
	{
		std::vector<Entry> entries;
		entries.reserve(std::size(rows));
		for (const RowId row : rows) {
			if (const auto entry = GetEntry(row)) {
				m_hasFamilies = m_hasFamilies || entry->head != row;
				entries.push_back(*entry);
			}
		}
		return entries;
	}

	static std::vector<RowId> GetIds(const std::vector<Entry>& entries)
	{
		std::vector<RowId> rows;
		rows.reserve(entries.size());
		for (const Entry& entry : entries) {
			rows.push_back(entry.row);
		}
		return rows;
	}

	/// @param moving rows that have changed
	[[nodiscard]] bool MustMove(RowId row, const std::unordered_set<RowId>& moving) const
	{
		if (moving.contains(row)) {
			return MayMoveRows() || !GetEntry(row);
		}
		const Found object = m_hasFamilies ? m_find(row) : Found();
		return object && moving.contains(GetParentRow(*object));
	}

	[[nodiscard]] std::vector<Entry> Sorted(std::vector<Entry> entries) const
	{
		const auto isBefore = [this](const Entry& a, const Entry& b) { return IsBefore(a, b); };
		if (!std::is_sorted(entries.begin(), entries.end(), isBefore)) {
			Sort(entries.begin(), entries.end());
		}
		return entries;
	}

	/// By ranks as far as they go. Most of the time is spent on fetching objects, and each rank needs only
	/// one.
	/// @param keyNumber in the order; by those before it, all are equal
	void Sort(Iterator begin, Iterator end, std::size_t keyNumber = 0, std::size_t depth = 0) const
	{
		constexpr std::ptrdiff_t FEW = 16;
		constexpr std::size_t DEEPEST = 20;
		const SortKey key = keyNumber < GetOrder().size() ? GetOrder()[keyNumber] : SortKey{.isSecond = true};
		const CListColumn<T>& column = m_columns[key.column];
		if (end - begin <= FEW || depth == DEEPEST || !column.rank || key.isSecond) {
			std::stable_sort(begin, end, [this](const Entry& a, const Entry& b) { return IsBefore(a, b); });
			return;
		}
		std::for_each(begin, end, [&](Entry& entry) { entry.rank = column.rank(*entry.headObject, depth); });
		std::sort(begin, end, [&](const Entry& a, const Entry& b) {
			return a.group != b.group ? a.group < b.group
			                          : (key.isDescending ? b.rank < a.rank : a.rank < b.rank);
		});
		while (begin != end) {
			const Iterator next = std::find_if(begin, end,
			    [&](const Entry& entry) { return entry.group != begin->group || entry.rank != begin->rank; });
			if (begin->rank == 0 && column.isRankWhole) {
				Sort(begin, next, keyNumber + 1);
			} else if (begin->rank == 0) {
				std::stable_sort(
				    begin, next, [this](const Entry& a, const Entry& b) { return IsBefore(a, b); });
			} else {
				Sort(begin, next, keyNumber, depth + 1);
			}
			begin = next;
		}
	}

	/// Both are in order.
	[[nodiscard]] std::vector<RowId> Merged(
	    const std::vector<RowId>& staying, const std::vector<Entry>& moving) const
	{
		std::vector<RowId> rows;
		rows.reserve(staying.size() + moving.size());
		auto rest = staying.begin();
		for (const Entry& entry : moving) {
			const auto place = std::partition_point(rest, staying.end(), [&](RowId row) {
				const auto other = GetEntry(row);
				return !other || IsBefore(*other, entry);
			});
			rows.insert(rows.end(), rest, place);
			rows.push_back(entry.row);
			rest = place;
		}
		rows.insert(rows.end(), rest, staying.end());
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
	bool m_hasFamilies = false; ///< some rows have stood below others
};
