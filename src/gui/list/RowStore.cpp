/*
 * Keeps two lists of ids: the rows in display order, and the selection sorted by id so that it can
 * be searched by halves. Every change of the selection but Toggle ends in TakeSelection, which
 * tells whether anything is different. InOrder leads from the sorted form back to the display
 * order, so its results are sorted again before they are stored.
 */
#include "gui/list/RowStore.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

std::vector<RowId> Sorted(std::vector<RowId> rows)
{
	std::sort(rows.begin(), rows.end());
	return rows;
}

} // namespace

std::size_t CRowStore::GetPosition(RowId row) const
{
	const auto found = std::find(m_rows.begin(), m_rows.end(), row);
	return found == m_rows.end() ? NOWHERE : static_cast<std::size_t>(found - m_rows.begin());
}

bool CRowStore::SetRows(std::vector<RowId> rows)
{
	const std::vector<RowId> old = std::exchange(m_rows, std::move(rows));
	if (m_rows.empty()) {
		m_current = NO_ROW;
	} else if (GetPosition(m_current) == NOWHERE) {
		// The new current row has as many rows above it as are left of those above the old one.
		// With 5, 7, 9, 3 and 9 current, new rows 5, 3 leave only 5 above, so position 1, the 3,
		// becomes current. The limit is for a last row that has gone.
		const std::vector<RowId> left = Sorted(m_rows);
		const auto above = std::count_if(old.begin(), std::find(old.begin(), old.end(), m_current),
		    [&left](RowId row) { return std::binary_search(left.begin(), left.end(), row); });
		m_current = m_rows[std::min(static_cast<std::size_t>(above), m_rows.size() - 1)];
	}
	// GetSelected already looks through the new rows here, which is what drops the ids that have
	// gone.
	return TakeSelection(Sorted(GetSelected()));
}

bool CRowStore::IsSelected(RowId row) const
{
	return std::binary_search(m_selected.begin(), m_selected.end(), row);
}

std::vector<RowId> CRowStore::GetSelected() const
{
	return InOrder(m_selected);
}

bool CRowStore::Select(std::vector<RowId> rows)
{
	return TakeSelection(Sorted(InOrder(Sorted(std::move(rows)))));
}

bool CRowStore::SelectAll()
{
	return m_selected.size() != m_rows.size() && TakeSelection(Sorted(m_rows));
}

void CRowStore::Toggle(RowId row)
{
	const auto place = std::lower_bound(m_selected.begin(), m_selected.end(), row);
	if (place != m_selected.end() && *place == row) {
		m_selected.erase(place);
	} else {
		m_selected.insert(place, row);
	}
}

bool CRowStore::AddRange(std::size_t from, std::size_t to)
{
	const auto [first, last] = std::minmax(from, to);
	// Both positions must be below the count. The end is exclusive, hence the 1: from 4 to 2 takes
	// the positions 2, 3 and 4.
	const std::vector<RowId> range = Sorted({m_rows.begin() + static_cast<std::ptrdiff_t>(first),
	    m_rows.begin() + static_cast<std::ptrdiff_t>(last) + 1});
	std::vector<RowId> all;
	std::set_union(m_selected.begin(), m_selected.end(), range.begin(), range.end(), std::back_inserter(all));
	return TakeSelection(std::move(all));
}

std::vector<RowId> CRowStore::InOrder(const std::vector<RowId>& sorted) const
{
	std::vector<RowId> rows;
	for (auto row = m_rows.begin(); row != m_rows.end() && rows.size() < sorted.size(); ++row) {
		if (std::binary_search(sorted.begin(), sorted.end(), *row)) {
			rows.push_back(*row);
		}
	}
	return rows;
}

bool CRowStore::TakeSelection(std::vector<RowId> sorted)
{
	if (sorted == m_selected) {
		return false;
	}
	m_selected = std::move(sorted);
	return true;
}
