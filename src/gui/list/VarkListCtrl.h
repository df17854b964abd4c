#pragma once

#include <functional>
#include <optional>
#include <vector>

#include <wx/panel.h>

#include "gui/list/ListCell.h"
#include "gui/list/ListLayout.h"
#include "gui/list/RowStore.h"

class CListBody;
class CListHeading;
class wxHeaderCtrlEvent;
class wxMenu;

/// How much a column shows at first, whatever the font.
struct ColumnRoom {
	/// For names and bars, at the standard font. They have less where a screen is too narrow for all columns.
	ColumnRoom(int standardPixels) : pixels(standardPixels) {}
	/// For all others: as long as the values usually are.
	ColumnRoom(wxString longText) : usualText(std::move(longText)) {}

	int pixels = 0;
	wxString usualText;
};

/// The base of every list: a heading, and rows of which only the visible ones are ever asked for.
///
/// It sends wxEVT_LISTBOX when other rows are selected, also when a selected one has gone, and
/// wxEVT_LISTBOX_DCLICK when the user opens the current row. Keys come to it first, as wxEVT_CHAR: those that
/// are handled do nothing else. So does a middle click on a row, which is selected then, as
/// wxEVT_MIDDLE_DOWN.
class CVarkListCtrl : public wxPanel {
public:
	/// Commands of the heading's menu, which shows and hides columns.
	static constexpr int FIRST_COLUMN_ID = 6061;
	static constexpr int LAST_COLUMN_ID = 6075;

	struct Column {
		wxString title;
		ColumnRoom room;
		wxString shortName;
		bool hasSecondOrder;
	};

	/// @param name under which the configuration keeps the layout; empty: it isn't kept
	CVarkListCtrl(wxWindow* parent, wxWindowID id, const wxString& name, std::vector<Column> columns);

	[[nodiscard]] const CRowStore& GetRows() const { return m_rows; }
	/// In the order of the rows.
	[[nodiscard]] std::vector<RowId> GetSelectedItems() const { return m_rows.GetSelected(); }
	/// As if the user had done it: these and no others, and the first of them is scrolled to.
	void SelectItems(const std::vector<RowId>& rows);
	/// For a list that shows other things now: scrolls to the first selected row, or to the
	/// first of all.
	void GoToBeginning();

	/// Puts all rows in order, by the columns that the user has chosen.
	virtual void SortList() = 0;
	/// By this column first. The earlier ones decide where it finds no difference.
	void SetSorting(const SortKey& key);

	// The tabs of searches share theirs.
	[[nodiscard]] const ListLayout& GetLayout() const { return m_layout; }
	void SetLayout(const ListLayout& layout);

	/// For lists whose layout may come from an old version.
	/// @param oldColumns the short names of the columns in the order of that time, as "N,Z"
	void TakeOlderLayout(const wxString& oldColumns);

	/// What stands in place of the rows when there are none.
	void SetEmptyText(const wxString& text);
	[[nodiscard]] const wxString& GetEmptyText() const { return m_emptyText; }

	void SetFocus() override;

protected:
	void SetRows(std::vector<RowId> rows);
	[[nodiscard]] const std::vector<SortKey>& GetOrder() const; ///< at least one key

	[[nodiscard]] virtual wxString GetCellText(RowId row, std::size_t column) const = 0;
	virtual void DrawCell(CListCell& cell, RowId row, std::size_t column) const = 0;
	/// Of the texts in a row that isn't selected; none: the usual one.
	[[nodiscard]] virtual wxColour GetRowColour(RowId row) const = 0;
	/// Whether changed rows go to their new places at once. If not, they wait for SortList, or for a new row.
	[[nodiscard]] virtual bool IsSortedLive() const { return true; }
	[[nodiscard]] bool IsMenuOpen() const { return m_menuRow.has_value(); }
	/// The same, but no row moves under an open menu.
	[[nodiscard]] bool MayMoveRows() const { return IsSortedLive() && !IsMenuOpen(); }
	/// What is typed selects the next row that begins so.
	[[nodiscard]] virtual wxString GetTTSText(RowId row) const { return GetCellText(row, 0); }
	/// What screen readers add to the name of a row that has others below it: whether they are shown.
	[[nodiscard]] virtual wxString GetBranchState(RowId /*row*/) const { return {}; }
	/// When that has changed: tells it, and scrolls to as many of the rows below the current one as fit.
	/// @param count of those that belong to it
	void ShowBranch(std::size_t count);
	/// The menu of the selected rows, or when there are none, of what needs no row. Its commands come to this
	/// list as wxEVT_MENU. Without entries none is shown.
	virtual void FillMenu(wxMenu& /*menu*/) {}
	/// The selected row whose state the menu shows: the one that was clicked. NO_ROW when none is selected.
	[[nodiscard]] RowId GetMenuRow() const;
	/// The widths or the order are others now.
	virtual void OnLayoutChanged() {}

private:
	friend CListBody;

	/// Its columns may be wider than any screen: it takes the room that there is.
	[[nodiscard]] wxSize DoGetBestClientSize() const override { return {200, 80}; }

	/// @param change tells whether the selection is another now
	void ChangeSelection(const std::function<bool()>& change);
	void ShowLayout();
	/// The user has changed it.
	void StoreLayout() const;
	[[nodiscard]] int GetWidthFor(const Column& column, int value) const;
	[[nodiscard]] std::vector<int> GetFirstWidths() const;
	void FollowFont();
	void LeaveOldFirstWidths();
	void BindHeading();
	void OnResize(wxHeaderCtrlEvent& event);
	void ShowColumnMenu();
	void SwitchColumn(std::size_t column);
	/// Wide enough for its title and for what is visible.
	void FitColumn(std::size_t column);
	void SendListEvent(wxEventType type);

	wxString m_name;
	std::vector<Column> m_columns;
	ListLayout m_layout;
	std::vector<int> m_firstWidths; ///< with the present font
	CRowStore m_rows;
	wxString m_emptyText;
	std::optional<RowId> m_menuRow; ///< while the menu is open, also when the row has gone
	CListHeading* m_heading;        ///< the toolkit's, as is the body
	CListBody* m_body;
};
