#pragma once

#include <functional>
#include <vector>

#include <wx/bmpbndl.h>
#include <wx/panel.h>

#include "gui/list/ListCell.h"
#include "gui/list/ListLayout.h"
#include "gui/list/RowStore.h"

class CListBody;
class CListHeading;
class wxMenu;

/// The base of every list: a heading, and rows of which only the visible ones are ever asked for.
///
/// It sends wxEVT_LISTBOX when other rows are selected, also when a selected one has gone, and
/// wxEVT_LISTBOX_DCLICK when the user opens the current row. Keys come to it as wxEVT_CHAR first: what is
/// handled there does nothing else.
class CVarkListCtrl : public wxPanel {
public:
	struct Column {
		wxString title;
		int width;
		wxString shortName;
		bool hasSecondOrder;
	};

	/// @param name under which the configuration keeps the layout; empty: it isn't kept
	CVarkListCtrl(wxWindow* parent, wxWindowID id, wxString name, std::vector<Column> columns);
	~CVarkListCtrl() override;

	[[nodiscard]] const CRowStore& GetRows() const { return m_rows; }
	/// In the order of the rows.
	[[nodiscard]] std::vector<RowId> GetSelectedItems() const { return m_rows.GetSelected(); }
	/// As if the user had done it: these and no others, and the first of them is scrolled to.
	void SelectItems(const std::vector<RowId>& rows);

	/// Puts all rows in order, by the columns that the user has chosen.
	virtual void SortList() = 0;
	/// As a click on a heading does.
	void SetSorting(const SortKey& key);

	[[nodiscard]] ListLayout GetLayout() const { return m_layout; } ///< the tabs of searches share theirs
	void SetLayout(const ListLayout& layout);

protected:
	void SetRows(std::vector<RowId> rows);
	[[nodiscard]] const std::vector<SortKey>& GetOrder() const; ///< at least one key

	[[nodiscard]] virtual wxString GetCellText(RowId row, std::size_t column) const = 0;
	virtual void DrawCell(CListCell& cell, RowId row, std::size_t column) const = 0;
	/// Of the texts in a row that isn't selected; none: the usual one.
	[[nodiscard]] virtual wxColour GetRowColour(RowId row) const = 0;
	/// What is typed selects the next row that begins so.
	[[nodiscard]] virtual wxString GetTTSText(RowId row) const { return GetCellText(row, 0); }
	/// The menu of the selected rows. Its commands come to this list as wxEVT_MENU.
	virtual void FillMenu(wxMenu& /*menu*/) {}

private:
	friend CListBody;

	/// Its columns may be wider than any screen: it takes the room that there is.
	[[nodiscard]] wxSize DoGetBestClientSize() const override { return FromDIP(wxSize(200, 80)); }

	/// @param change tells whether the selection is another now
	void ChangeSelection(const std::function<bool()>& change);
	void ShowLayout();
	void SendListEvent(wxEventType type);

	wxString m_name;
	std::vector<Column> m_columns;
	ListLayout m_layout;
	CRowStore m_rows;
	CListHeading* m_heading; ///< the toolkit's, as is the body
	CListBody* m_body;
};
