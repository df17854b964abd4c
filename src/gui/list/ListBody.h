#pragma once

#include <wx/scrolwin.h>

#include "gui/list/RowStore.h"

class CVarkListCtrl;

/// The rows of a list: paints the visible ones, and takes the mouse and the keys.
class CListBody : public wxScrolledCanvas {
public:
	explicit CListBody(CVarkListCtrl& list);

	void OnRowsChanged();
	void ScrollTo(RowId row); ///< as little as needed
	/// How many rows fit, at least one.
	[[nodiscard]] std::size_t GetPageSize() const;
	void ScrollWindow(int dx, int dy, const wxRect* rect) override; ///< takes the heading along

private:
	void OnPaint(wxPaintEvent& event);
	void DrawRow(wxDC& dc, std::size_t position);
	void OnMouse(wxMouseEvent& event);
	void OnClick(RowId row, const wxMouseEvent& event);
	void OnChar(wxKeyEvent& event);
	void OnContextMenu(wxContextMenuEvent& event);
	/// Moves the current row, and the selection with it.
	void MoveTo(std::size_t position, const wxKeyEvent& event);
	[[nodiscard]] RowId GetRowAt(int y) const;
	[[nodiscard]] wxRect GetRowRect(std::size_t position) const; ///< unscrolled

	CVarkListCtrl& m_list;
	int m_rowHeight;
	RowId m_clicked = NO_ROW;         ///< a double click opens only what both clicks have hit
	RowId m_selectOnRelease = NO_ROW; ///< one of several selected rows was pressed: perhaps to drag them
};
