#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include <wx/scrolwin.h>

#include "gui/list/RowStore.h"
#include "gui/list/TypeToSelect.h"

class CVarkListCtrl;

/// The rows of a list: paints the visible ones, and takes the mouse and the keys.
class CListBody : public wxScrolledCanvas {
public:
	explicit CListBody(CVarkListCtrl& list);

	void UpdateSize(); ///< after other rows or widths
	/// Before rows come, go or move: a click that follows at once is aimed at what stood there.
	void RememberRows();
	/// Makes this row the current one, and scrolls as little as needed to show it.
	void GoTo(RowId row);
	/// Tells screen readers; without rows, why there are none.
	void TellCurrentRow();
	/// How much room the visible cells of a column would take, without their margins.
	[[nodiscard]] int MeasureColumn(std::size_t column);
	void ScrollWindow(int dx, int dy, const wxRect* rect) override; ///< takes the heading along

private:
	void OnPaint(wxPaintEvent& event);
	void DrawEmptyText(wxDC& dc);
	void DrawRow(wxDC& dc, std::size_t position);
	[[nodiscard]] wxColour FillRow(wxDC& dc, RowId row, const wxRect& whole); ///< @return that of the text
	void DoSetSize(int x, int y, int width, int height, int flags) override;
	void OnFocus(wxFocusEvent& event);
	void OnLeftDown(wxMouseEvent& event);
	void OnLeftUp(wxMouseEvent& event);
	void OnOtherButton(wxMouseEvent& event);
	void OnDoubleClick(wxMouseEvent& event);
	void OnContextMenu(wxContextMenuEvent& event);
	void OnChar(wxKeyEvent& event);
	/// The row to which a key leads from this one; none: it doesn't move.
	[[nodiscard]] std::optional<std::size_t> FindTarget(int key, std::size_t position) const;
	/// Moves the current row, and the selection with it.
	void MoveTo(std::size_t position, const wxKeyEvent& event);
	/// @return whether a row begins with what has been typed
	bool Type(const wxKeyEvent& event);
	/// Without scrolling: what the mouse has hit stays below it, also for the second click of two.
	void MakeCurrent(RowId row);
	[[nodiscard]] std::size_t GetPageSize() const; ///< how many whole rows are visible, at least one
	[[nodiscard]] RowId GetRowAt(int y) const;     ///< NO_ROW below the last one
	/// The same, as it was when the user aimed; NO_ROW when that one has gone since.
	/// @param time that he had for it
	[[nodiscard]] RowId GetAimedRow(int y, std::chrono::milliseconds time) const;
	[[nodiscard]] wxRect GetRowRect(std::size_t position) const; ///< unscrolled

	CVarkListCtrl& m_list;
	CRowStore& m_rows;
	int m_rowHeight = 0;
	CTypeToSelect m_typed;
	std::vector<RowId> m_seen; ///< the visible rows before they last changed
	int m_seenFrom = 0;        ///< the place of the first one
	std::chrono::milliseconds m_changed{0};
	RowId m_clicked = NO_ROW;         ///< a double click opens only what both clicks have hit
	RowId m_selectOnRelease = NO_ROW; ///< one of several selected rows was pressed: perhaps to drag them
};
