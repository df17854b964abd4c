#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// Names what a row shows: the id of a mirrored object, or two of them. Never a pointer, never a position.
using RowId = uint64_t;
constexpr RowId NO_ROW = ~RowId{0};

/// The rows of a list in their order, which of them are selected, and the one that the keyboard acts on.
/// Selection belongs to what a row shows: a new order keeps it, and it goes with the row.
class CRowStore {
public:
	static constexpr std::size_t NOWHERE = ~std::size_t{0};

	[[nodiscard]] const std::vector<RowId>& GetRows() const { return m_rows; }
	[[nodiscard]] std::size_t GetCount() const { return m_rows.size(); }
	/// NOWHERE when there is no such row.
	[[nodiscard]] std::size_t GetPosition(RowId row) const;

	/// When the current row has gone, the one in its place becomes current.
	/// @return whether a selected row has gone
	bool SetRows(std::vector<RowId> rows);

	[[nodiscard]] RowId GetCurrent() const { return m_current; }
	void SetCurrent(RowId row) { m_current = row; }

	[[nodiscard]] bool IsSelected(RowId row) const;
	[[nodiscard]] std::size_t GetSelectedCount() const { return m_selected.size(); }
	/// In the order of the rows.
	[[nodiscard]] std::vector<RowId> GetSelected() const;
	void Toggle(RowId row);
	// These tell whether the selection has changed.
	bool Select(std::vector<RowId> rows); ///< these and no others; what is no row is left out
	bool SelectAll();
	bool AddRange(std::size_t from, std::size_t to); ///< all between two positions, whichever comes first

private:
	/// Those of these, sorted by id, that are rows.
	[[nodiscard]] std::vector<RowId> InOrder(const std::vector<RowId>& sorted) const;
	bool TakeSelection(std::vector<RowId> sorted);

	std::vector<RowId> m_rows;
	std::vector<RowId> m_selected; ///< sorted by id
	RowId m_current = NO_ROW;
};
