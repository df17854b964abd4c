/*
 * Joins a heading and a body into one list and keeps what both show: the layout, the rows and the
 * selection. Changes of the layout go into m_layout first, and ShowLayout then hands it to heading
 * and body; StoreLayout writes it to the configuration only after the user's own actions. Changes
 * of rows or selection run inside ChangeSelection, which redraws and then sends the event. A width
 * that isn't positive means a hidden column, and a negative one remembers the width to come back
 * to.
 */
#include "gui/list/VarkListCtrl.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>

#include <wx/config.h>
#include <wx/display.h>
#include <wx/menu.h>
#include <wx/sizer.h>

#include "gui/list/ListBody.h"
#include "gui/list/ListHeading.h"
#include "gui/widgets/DesktopLook.h"

namespace {

constexpr const char* ORDER_KEY = "/Pelda/TableOrdering";
constexpr const char* WIDTHS_KEY = "/Pelda/TableWidths";
constexpr int TITLE_MARGIN = 24; ///< with the arrow of the order
constexpr int VALUE_MARGIN = 12;
constexpr int STANDARD_CHAR_WIDTH = 6;
constexpr int AROUND_LIST = 40; ///< frames and a scrollbar, in a window as wide as the screen

/// What names and bars keep of their room on narrow screens. Who has much loses most.
int GetLeastRoom(int pixels)
{
	constexpr int ENOUGH = 160;
	// 100 pixels may shrink to 60, but 400 to 160 instead of 240.
	return std::min(pixels * 6 / 10, ENOUGH);
}

template <typename Member>
std::vector<wxString> Get(const std::vector<CVarkListCtrl::Column>& columns, Member member)
{
	std::vector<wxString> values;
	for (const auto& column : columns) {
		values.push_back(column.*member);
	}
	return values;
}

StoredLayout ReadLayout(const wxString& name)
{
	// With false, wxConfigBase::Get doesn't create a configuration when there is none; the layout
	// is then empty, as it is for a list without a name.
	const wxConfigBase* config = name.empty() ? nullptr : wxConfigBase::Get(false);
	return config == nullptr ? StoredLayout()
	                         : StoredLayout{config->Read(ORDER_KEY + name), config->Read(WIDTHS_KEY + name)};
}

} // namespace

CVarkListCtrl::CVarkListCtrl(
    wxWindow* parent, wxWindowID id, const wxString& name, std::vector<Column> columns)
    : wxPanel(parent, id, wxDefaultPosition, wxDefaultSize, wxTAB_TRAVERSAL | wxBORDER_THEME), m_name(name),
      m_columns(std::move(columns)), m_heading(new CListHeading(this, Get(m_columns, &Column::title))),
      m_body(new CListBody(*this))
{
	auto* sizer = new wxBoxSizer(wxVERTICAL);
	sizer->Add(m_heading, wxSizerFlags().Expand());
	sizer->Add(m_body, wxSizerFlags(1).Expand());
	SetSizer(sizer);

	// Both are zeros at first, so FollowFont takes each width for an unchanged one and fills it
	// in.
	m_firstWidths.resize(m_columns.size());
	m_layout.widths = m_firstWidths;
	FollowDesktop(*this);
	AdaptToDesktop(*this, [this] { FollowFont(); });
	const StoredLayout stored = ReadLayout(m_name);
	const std::vector<wxString> names = Get(m_columns, &Column::shortName);
	TakeStoredLayout(stored, names, m_layout);
	if (HasAllWidths(stored, names)) {
		LeaveOldFirstWidths();
	}
	// This reaches only the empty OnLayoutChanged of this class: a virtual call from a constructor
	// doesn't get to the derived list, which doesn't exist yet.
	ShowLayout();

	if (m_columns.size() == 1) { // it has all the room that there is, and stays as it is
		m_body->Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
			// Other handlers of the size event still have to run.
			event.Skip();
			m_layout.widths.front() = m_body->GetClientSize().x;
			ShowLayout();
		});
	} else {
		BindHeading();
	}
}

void CVarkListCtrl::BindHeading()
{
	m_heading->Bind(wxEVT_HEADER_RESIZING, &CVarkListCtrl::OnResize, this);
	m_heading->Bind(wxEVT_HEADER_END_RESIZE, &CVarkListCtrl::OnResize, this);
	m_heading->Bind(wxEVT_HEADER_SEPARATOR_DCLICK,
	    [this](wxHeaderCtrlEvent& event) { FitColumn(static_cast<std::size_t>(event.GetColumn())); });
	m_heading->Bind(wxEVT_HEADER_CLICK, [this](wxHeaderCtrlEvent& event) {
		const auto column = static_cast<std::size_t>(event.GetColumn());
		// Only the first key of the result is used, because SetSorting puts it before the present
		// order itself. SetSorting doesn't store the layout, so that is done here.
		SetSorting(OrderAfterClick(m_layout.order, column, m_columns[column].hasSecondOrder).front());
		m_body->Scroll(wxDefaultCoord, 0); // to see the highest or lowest ones is what it is for
		StoreLayout();
	});
	// Not the heading's own event, which needs a column under the mouse: all may be hidden.
	m_heading->Bind(wxEVT_RIGHT_UP, [this](wxMouseEvent&) { ShowColumnMenu(); });
	Bind(
	    wxEVT_MENU,
	    [this](wxCommandEvent& event) {
		    SwitchColumn(static_cast<std::size_t>(event.GetId() - FIRST_COLUMN_ID));
	    },
	    FIRST_COLUMN_ID, LAST_COLUMN_ID);
}

void CVarkListCtrl::StoreLayout() const
{
	wxConfigBase* config = m_name.empty() ? nullptr : wxConfigBase::Get(false);
	if (config == nullptr) {
		return;
	}
	// The colons are needed: without them the name would mean this method and not the free
	// function.
	const StoredLayout stored = ::StoreLayout(m_layout, m_firstWidths, Get(m_columns, &Column::shortName));
	config->Write(ORDER_KEY + m_name, stored.order);
	config->Write(WIDTHS_KEY + m_name, stored.widths);
}

/// Also of its title.
int CVarkListCtrl::GetWidthFor(const Column& column, int value) const
{
	// A title of 50 pixels and a value of 100 give the larger of 74 and 112.
	return std::max(GetTextExtent(column.title).x + TITLE_MARGIN, value + VALUE_MARGIN);
}

std::vector<int> CVarkListCtrl::GetFirstWidths() const
{
	const auto getWidths = [this](const auto& getRoom) {
		std::vector<int> widths;
		for (const Column& column : m_columns) {
			// Multiplied before it is divided, to lose nothing to whole numbers: 120 pixels at a
			// character width of 8 become 160. Columns with a usual text have 0 pixels here, so
			// the length of that text decides, and their least width equals their full one.
			const int room = getRoom(column.room.pixels) * GetCharWidth() / STANDARD_CHAR_WIDTH;
			widths.push_back(GetWidthFor(column, std::max(room, GetTextExtent(column.room.usualText).x)));
		}
		return widths;
	};
	const int room = wxDisplay(this).GetClientArea().width - AROUND_LIST;
	// The first widths are the least ones, the second those with full room; FitWidths gets both
	// with the room on the screen that shows this window.
	return FitWidths(getWidths(GetLeastRoom), getWidths(std::identity()), room);
}

/// Columns that the user hasn't changed have as much room for it as for the old one.
void CVarkListCtrl::FollowFont()
{
	// The old widths are needed to tell which columns are unchanged. When a first width goes from
	// 120 to 150, a column of 120 becomes 150, a hidden one of -120 becomes -150, and one that was
	// dragged to 200 stays.
	const std::vector<int> old = std::exchange(m_firstWidths, GetFirstWidths());
	for (std::size_t i = 0; i < old.size(); ++i) {
		int& width = m_layout.widths[i];
		if (std::abs(width) == old[i]) {
			width = width < 0 ? -m_firstWidths[i] : m_firstWidths[i];
		}
	}
	// Another font may need a higher heading, so its remembered size must go before the sizer lays
	// out the panel again.
	m_heading->InvalidateBestSize();
	Layout();
	ShowLayout();
}

/// Old versions gave names this width, and many values too little room.
void CVarkListCtrl::LeaveOldFirstWidths()
{
	constexpr int OLD_MARGIN = 16;
	for (std::size_t i = 0; i < m_columns.size(); ++i) {
		const int given = m_columns[i].room.pixels * GetCharWidth() / STANDARD_CHAR_WIDTH;
		const int old = std::max(given, GetTextExtent(m_columns[i].title).x) + OLD_MARGIN;
		const int first = m_firstWidths[i];
		int& width = m_layout.widths[i];
		// Columns with room in pixels change only when they have exactly the old width: 100 pixels
		// at a character width of 6 with a shorter title gave 116. The others change whenever they
		// are narrower than their first width. The sign survives, so hidden columns stay hidden,
		// and 0 is left alone.
		if (width != 0 && (given > 0 ? std::abs(width) == old : std::abs(width) < first)) {
			width = width < 0 ? -first : first;
		}
	}
}

void CVarkListCtrl::TakeOlderLayout(const wxString& oldColumns)
{
	// Read once more, as the constructor keeps only the layout that it made of these texts.
	const StoredLayout stored = ReadLayout(m_name);
	::TakeOlderLayout(stored, oldColumns, Get(m_columns, &Column::shortName), m_layout);
	if (!stored.widths.Contains(":")) {
		LeaveOldFirstWidths();
	}
	ShowLayout();
}

void CVarkListCtrl::SelectItems(const std::vector<RowId>& rows)
{
	// The first of the given rows, which needn't be the topmost. An empty list clears the
	// selection without scrolling.
	if (!rows.empty()) {
		m_body->GoTo(rows.front());
	}
	ChangeSelection([&] { return m_rows.Select(rows); });
}

void CVarkListCtrl::GoToBeginning()
{
	const std::vector<RowId> selected = GetSelectedItems();
	// Both sides are constant lvalues, so this refers to one of them and copies no rows.
	const std::vector<RowId>& rows = selected.empty() ? m_rows.GetRows() : selected;
	if (!rows.empty()) {
		m_body->GoTo(rows.front());
	}
}

void CVarkListCtrl::SetSorting(const SortKey& key)
{
	m_layout.order = OrderBy(GetOrder(), key); // a new list is in one, too
	ShowLayout();
	SortList();
}

void CVarkListCtrl::SetLayout(const ListLayout& layout)
{
	// An equal layout ends here, so lists that pass theirs on from OnLayoutChanged don't call each
	// other forever.
	if (layout != m_layout) {
		// Must be found out before the assignment. Sorting is left out when only widths differ.
		const bool hasNewOrder = layout.order != m_layout.order;
		m_layout = layout;
		ShowLayout();
		if (hasNewOrder) {
			SortList();
		}
	}
}

void CVarkListCtrl::SetFocus()
{
	if (IsEnabled()) {
		m_body->SetFocus();
	}
}

void CVarkListCtrl::SetRows(std::vector<RowId> rows)
{
	// Has to come before the change, while the old rows are still there.
	m_body->RememberRows();
	ChangeSelection([&] {
		const RowId old = m_rows.GetCurrent();
		const bool hasChanged = m_rows.SetRows(std::move(rows));
		if (m_rows.GetCurrent() != old) {
			m_body->TellCurrentRow();
		}
		// The body has its new size before ChangeSelection redraws it and sends the event, so
		// handlers find everything up to date.
		m_body->UpdateSize();
		return hasChanged;
	});
}

void CVarkListCtrl::ShowBranch(std::size_t count)
{
	const RowId current = m_rows.GetCurrent();
	if (current != NO_ROW) {
		// First the last row of the branch, then back, so that the current row is in view even
		// when the branch is longer than the list. At position 10 of 25 rows, a count of 30 is cut
		// to position 24.
		m_body->GoTo(m_rows.GetRows()[std::min(m_rows.GetPosition(current) + count, m_rows.GetCount() - 1)]);
		m_body->GoTo(current);
	}
}

void CVarkListCtrl::SetEmptyText(const wxString& text)
{
	if (text != m_emptyText) {
		m_emptyText = text;
		m_body->TellCurrentRow();
		m_body->Refresh();
	}
}

const std::vector<SortKey>& CVarkListCtrl::GetOrder() const
{
	// Static because a reference to it is returned. It holds one default key, and the layout's own
	// order stays empty.
	static const std::vector<SortKey> byFirstColumn(1);
	return m_layout.order.empty() ? byFirstColumn : m_layout.order;
}

RowId CVarkListCtrl::GetMenuRow() const
{
	// The clicked row counts before all else while the menu is open. Otherwise it is the current
	// row if that is selected, or else the topmost selected one.
	if (m_menuRow) {
		return *m_menuRow;
	}
	if (m_rows.IsSelected(m_rows.GetCurrent())) {
		return m_rows.GetCurrent();
	}
	const std::vector<RowId> selected = GetSelectedItems();
	return selected.empty() ? NO_ROW : selected.front();
}

void CVarkListCtrl::ChangeSelection(const std::function<bool()>& change)
{
	const bool hasChanged = change();
	// Also without another selection, as the rows themselves may be new.
	m_body->Refresh();
	if (hasChanged) {
		SendListEvent(wxEVT_LISTBOX);
	}
}

void CVarkListCtrl::ShowLayout()
{
	for (std::size_t i = 0; i < m_columns.size(); ++i) {
		m_heading->SetWidthOf(i, m_layout.widths[i]);
	}
	m_heading->ShowOrder(m_layout.order);
	m_body->UpdateSize();
	m_body->Refresh();
	OnLayoutChanged();
}

void CVarkListCtrl::OnResize(wxHeaderCtrlEvent& event)
{
	m_layout.widths[static_cast<std::size_t>(event.GetColumn())] = event.GetWidth();
	ShowLayout();
	StoreLayout();
}

void CVarkListCtrl::ShowColumnMenu()
{
	wxMenu menu;
	// The range of ids has room for 15 columns; later ones get no entry. Escaping keeps an
	// ampersand in a title from becoming a shortcut.
	for (std::size_t i = 0; i < m_columns.size() && FIRST_COLUMN_ID + static_cast<int>(i) <= LAST_COLUMN_ID;
	     ++i) {
		menu.AppendCheckItem(
		        FIRST_COLUMN_ID + static_cast<int>(i), wxControl::EscapeMnemonics(m_columns[i].title))
		    ->Check(m_layout.widths[i] > 0);
	}
	PopupMenu(&menu);
}

void CVarkListCtrl::SwitchColumn(std::size_t column)
{
	int& width = m_layout.widths.at(column);
	// 120 becomes -120 and then 120 again. Turning the sign of 0 would show nothing, so such a
	// column gets its first width.
	width = width == 0 ? m_firstWidths[column] : -width;
	ShowLayout();
	StoreLayout();
}

void CVarkListCtrl::FitColumn(std::size_t column)
{
	m_layout.widths[column] = GetWidthFor(m_columns[column], m_body->MeasureColumn(column));
	ShowLayout();
	StoreLayout();
}

void CVarkListCtrl::SendListEvent(wxEventType type)
{
	wxCommandEvent event(type, GetId());
	event.SetEventObject(this);
	// Handlers have run when this returns. They can tell lists apart by the id or the object.
	ProcessWindowEvent(event);
}
