/*
 * Draws the rows of a list and turns mouse and keys into a current row and a selection. A row has
 * an id and a position, and the position may change while the id is kept, so ids are stored and
 * positions looked up when needed. UpdateSize comes first: it sets the row height that painting,
 * paging and hit tests divide by, and makes one row the vertical scroll unit. Selections change
 * inside ChangeSelection of the list, through a function that returns whether anything changed.
 * RememberRows keeps the rows that were on the screen, so that a click just after a change still
 * meets the row it was aimed at.
 */
#include "gui/list/ListBody.h"

#include <algorithm>

#include <wx/dcclient.h>
#include <wx/dcmemory.h>
#include <wx/menu.h>
#include <wx/renderer.h>
#include <wx/settings.h>
#include <wx/textwrapper.h>

#include "gui/list/ListHeading.h"
#include "gui/list/VarkListCtrl.h"
#include "gui/widgets/Colours.h"
#include "gui/widgets/ScreenReader.h"
#include "libs/common/StringFunctions.h"
#include "libs/platform/Clock.h"

namespace {

constexpr int SCROLL_UNIT = 15; // across, in pixels
constexpr int KEY_SCROLL = 6;   ///< of these units
constexpr int CELL_MARGIN = 4;
constexpr int LEAST_SCROLLBAR = 50; ///< shorter ones can't be used, and the toolkit complains of them
const wxSize FIRST_SIZE(100, 100);  ///< until there is another: scrollbars need some room
const wxSize LEAST_SIZE(20, 20);
/// Nobody sees a change and points elsewhere in less.
constexpr std::chrono::milliseconds TIME_TO_AIM{300};
// The first click may come 300 ms after a change and the second 400 ms after that, so the old rows
// count for 700 ms.
constexpr std::chrono::milliseconds TIME_TO_CLICK_TWICE = TIME_TO_AIM + std::chrono::milliseconds(400);

/// A text in as many lines as it needs.
class CWrappedText : private wxTextWrapper {
public:
	// Wrap calls the two functions below for each line and each break, and they put the text
	// together in m_lines.
	CWrappedText(wxWindow& window, const wxString& text, int width) { Wrap(&window, text, width); }

	[[nodiscard]] const wxString& Get() const { return m_lines; }

private:
	void OnOutputLine(const wxString& line) override { m_lines += line; }
	void OnNewLine() override { m_lines += '\n'; }

	wxString m_lines;
};

wxColour GetColour(wxSystemColour index)
{
	return wxSystemSettings::GetColour(index); // asked for at each paint: the theme may change
}

} // namespace

CListBody::CListBody(CVarkListCtrl& list)
    : wxScrolledCanvas(&list, wxID_ANY, wxDefaultPosition, FIRST_SIZE), m_list(list), m_rows(list.m_rows)
{
	SetMinSize(LEAST_SIZE);
	// The toolkit then leaves the background alone; OnPaint clears it, which avoids flicker.
	SetBackgroundStyle(wxBG_STYLE_PAINT);
	// Arrow and page keys would scroll the canvas otherwise; here OnChar moves the current row
	// with them.
	DisableKeyboardScrolling();

	Bind(wxEVT_PAINT, &CListBody::OnPaint, this);
	Bind(wxEVT_SET_FOCUS, &CListBody::OnFocus, this);
	Bind(wxEVT_KILL_FOCUS, &CListBody::OnFocus, this);
	Bind(wxEVT_LEFT_DOWN, &CListBody::OnLeftDown, this);
	Bind(wxEVT_LEFT_UP, &CListBody::OnLeftUp, this);
	Bind(wxEVT_LEFT_DCLICK, &CListBody::OnDoubleClick, this);
	Bind(wxEVT_RIGHT_DOWN, &CListBody::OnOtherButton, this);
	Bind(wxEVT_MIDDLE_DOWN, &CListBody::OnOtherButton, this);
	Bind(wxEVT_CONTEXT_MENU, &CListBody::OnContextMenu, this);
	Bind(wxEVT_CHAR, &CListBody::OnChar, this);
}

void CListBody::UpdateSize()
{
	m_rowHeight = std::max(GetTextExtent("Hg").y + 4, 20);
	int width = 0;
	for (const int column : m_list.m_layout.widths) {
		width += std::max(0, column);
	}
	if (m_list.m_heading->HasCapture()) { // a column is dragged: no scrolling may take it from the mouse
		// The width never falls below the right edge of the view. Scrolled by 150 pixels in a
		// window of 400, it stays at 550 or more, even if the dragged column shrinks.
		width = std::max(width, CalcUnscrolledPosition(wxPoint(GetClientSize().x, 0)).x);
	}
	// With a whole row as the unit, GetViewStart().y is the position of the first row in view.
	// GoTo, RememberRows and MeasureColumn rely on that.
	SetScrollRate(SCROLL_UNIT, m_rowHeight);
	SetVirtualSize(width, static_cast<int>(m_rows.GetCount()) * m_rowHeight);
}

void CListBody::RememberRows()
{
	const std::chrono::milliseconds now = platform::MonotonicNow();
	// During several quick changes the first picture is kept, and its time with it, because that
	// is what the user is still aiming at.
	if (!m_seen.empty() && now - m_changed < TIME_TO_AIM) {
		return; // nobody has seen what is there now
	}
	const std::vector<RowId>& rows = m_rows.GetRows();
	m_seenFrom = GetViewStart().y;
	const std::size_t first = std::min(rows.size(), static_cast<std::size_t>(m_seenFrom));
	// One row more than fits, for the one that is cut off at the bottom. With view start 10 and a
	// page of 20, positions 10 to 30 are kept; a start beyond the end gives none.
	const std::size_t end = std::min(rows.size(), first + GetPageSize() + 1);
	m_seen.assign(
	    rows.begin() + static_cast<std::ptrdiff_t>(first), rows.begin() + static_cast<std::ptrdiff_t>(end));
	m_changed = now;
}

/// The toolkit complains before the list hears of its new size.
void CListBody::DoSetSize(int x, int y, int width, int height, int flags)
{
	const auto getVisibility = [this](int length) {
		// A negative length is no size but a default, so it hides nothing. The width decides about
		// the horizontal bar, the height about the vertical one.
		return length >= 0 && length < LEAST_SCROLLBAR ? wxSHOW_SB_NEVER : wxSHOW_SB_DEFAULT;
	};
	ShowScrollbars(getVisibility(width), getVisibility(height));
	wxScrolledCanvas::DoSetSize(x, y, width, height, flags);
}

void CListBody::GoTo(RowId row)
{
	const std::size_t position = m_rows.GetPosition(row);
	if (position == CRowStore::NOWHERE) {
		return;
	}
	MakeCurrent(row);
	const int first = GetViewStart().y;
	const int wanted = static_cast<int>(position);
	const int page = static_cast<int>(GetPageSize());
	// Scrolls no further than needed. With first 5 and a page of 10, position 14 is in view
	// already, 15 scrolls to 6 and becomes the last row, and 3 scrolls to 3 and becomes the first.
	if (wanted < first) {
		Scroll(wxDefaultCoord, wanted);
	} else if (wanted >= first + page) {
		Scroll(wxDefaultCoord, wanted - page + 1);
	}
}

void CListBody::MakeCurrent(RowId row)
{
	m_rows.SetCurrent(row);
	TellCurrentRow();
}

// Draws the cells of the rows in view where nobody sees them, in more room than they need. The
// room starts at 0, so its left edge after drawing is the width that was used. Rows out of view
// don't count, which keeps long lists quick.
int CListBody::MeasureColumn(std::size_t column)
{
	constexpr int ENOUGH = 10'000;
	wxBitmap nothing(1, 1);
	wxMemoryDC dc(nothing);
	dc.SetFont(GetFont());
	int width = 0;
	const auto first = static_cast<std::size_t>(GetViewStart().y);
	for (std::size_t i = first; i < std::min(m_rows.GetCount(), first + GetPageSize()); ++i) {
		CListCell cell(*this, dc, {0, 0, ENOUGH, m_rowHeight}, *wxBLACK, false);
		m_list.DrawCell(cell, m_rows.GetRows()[i], column);
		width = std::max(width, cell.room.x);
	}
	return width;
}

void CListBody::ScrollWindow(int dx, int dy, const wxRect* rect)
{
	wxScrolledCanvas::ScrollWindow(dx, dy, rect);
	// The heading is a window of its own and has to follow sideways, or its titles would no longer
	// stand above their columns.
	if (dx != 0) {
		m_list.m_heading->ScrollWindow(dx, 0);
	}
}

void CListBody::OnPaint(wxPaintEvent& /*event*/)
{
	wxPaintDC dc(this);
	// Moves the origin by the scrolled distance: from here on all drawing uses coordinates of the
	// whole list, not of the window.
	DoPrepareDC(dc);
	dc.SetBackground(GetColour(wxSYS_COLOUR_LISTBOX));
	dc.Clear();
	dc.SetFont(GetFont());

	if (m_rows.GetCount() == 0) {
		DrawEmptyText(dc);
		return;
	}
	const wxRect damaged = GetUpdateRegion().GetBox();
	const int top = CalcUnscrolledPosition(damaged.GetTopLeft()).y;
	// Only rows that touch the damaged part are drawn. With a row height of 20, a part from 45 to
	// 75 gives start 2 and end 4, so rows 2 and 3; the 1 adds the row that is cut at the bottom.
	const std::size_t end =
	    std::min(m_rows.GetCount(), static_cast<std::size_t>((top + damaged.height) / m_rowHeight + 1));
	for (auto position = static_cast<std::size_t>(top / m_rowHeight); position < end; ++position) {
		DrawRow(dc, position);
	}
}

void CListBody::DrawEmptyText(wxDC& dc)
{
	const int width = std::max(1, GetClientSize().x - 2 * CELL_MARGIN);
	dc.SetTextForeground(GetColour(wxSYS_COLOUR_WINDOWTEXT));
	dc.DrawText(CWrappedText(*this, m_list.GetEmptyText(), width).Get(),
	    CalcUnscrolledPosition(wxPoint(CELL_MARGIN, CELL_MARGIN)));
}

void CListBody::DrawRow(wxDC& dc, std::size_t position)
{
	const RowId row = m_rows.GetRows()[position];
	const bool isSelected = m_rows.IsSelected(row);
	const wxRect whole = GetRowRect(position);
	const wxColour text = FillRow(dc, row, whole);

	const int left = CalcUnscrolledPosition(wxPoint()).x;
	wxRect room = whole;
	for (std::size_t i = 0; i < m_list.m_layout.widths.size(); ++i) {
		room.width = std::max(0, m_list.m_layout.widths[i]);
		const wxRect inner = wxRect(room).Deflate(CELL_MARGIN, 0);
		// Columns without width or out of view are skipped, but the left edge still moves on
		// below, so the next ones stand in the right place.
		if (inner.width > 0 && room.GetRight() >= left && room.x < left + GetClientSize().x) {
			const wxDCClipper clipper(dc, inner);
			CListCell cell(*this, dc, inner, text, isSelected);
			m_list.DrawCell(cell, row, i);
		}
		room.x += room.width;
	}
	if (HasFocus() && row == m_rows.GetCurrent()) {
		wxRendererNative::Get().DrawFocusRect(this, dc, whole, isSelected ? int{wxCONTROL_SELECTED} : 0);
	}
}

// Returns the colour for the text. Only a selected row is filled, since OnPaint has already
// cleared the ground of the others; without the focus it gets a duller one.
wxColour CListBody::FillRow(wxDC& dc, RowId row, const wxRect& whole)
{
	if (!m_rows.IsSelected(row)) {
		const wxColour own = m_list.GetRowColour(row);
		return own.IsOk() ? ReadableOn(GetColour(wxSYS_COLOUR_LISTBOX), own)
		                  : GetColour(wxSYS_COLOUR_LISTBOXTEXT);
	}
	const wxColour ground = GetColour(HasFocus() ? wxSYS_COLOUR_HIGHLIGHT : wxSYS_COLOUR_BTNSHADOW);
	dc.SetPen(ground.ChangeLightness(65));
	dc.SetBrush(ground);
	dc.DrawRectangle(whole);
	return GetColour(HasFocus() ? wxSYS_COLOUR_HIGHLIGHTTEXT : wxSYS_COLOUR_WINDOWTEXT);
}

void CListBody::OnFocus(wxFocusEvent& event)
{
	Refresh(); // selected rows have another colour
	if (event.GetEventType() == wxEVT_SET_FOCUS) {
		TellCurrentRow();
	}
	event.Skip();
}

void CListBody::OnLeftDown(wxMouseEvent& event)
{
	SetFocus();
	const RowId row = GetAimedRow(event.GetY(), TIME_TO_AIM);
	// Taken before MakeCurrent replaces the current row, as a range with Shift starts from the
	// former one: from position 3, Shift and a click on 7 add 3 to 7.
	const std::size_t old = m_rows.GetPosition(m_rows.GetCurrent());
	m_clicked = row;
	m_typed.Reset();
	if (row == NO_ROW) {
		m_list.ChangeSelection([&] { return m_rows.Select({}); });
		return;
	}
	MakeCurrent(row);
	m_list.ChangeSelection([&] {
		if (event.ControlDown()) {
			m_rows.Toggle(row);
			return true;
		}
		if (event.ShiftDown()) {
			return m_rows.AddRange(old, m_rows.GetPosition(row));
		}
		// A click on a selected row leaves the others selected while the button is down. OnLeftUp
		// then selects this row alone.
		if (m_rows.IsSelected(row)) {
			m_selectOnRelease = row;
			return false;
		}
		return m_rows.Select({row});
	});
}

void CListBody::OnLeftUp(wxMouseEvent& /*event*/)
{
	if (m_selectOnRelease != NO_ROW) {
		m_list.ChangeSelection([&] { return m_rows.Select({m_selectOnRelease}); });
		m_selectOnRelease = NO_ROW;
	}
}

void CListBody::OnDoubleClick(wxMouseEvent& event)
{
	// Either the row now under the mouse or the one that stood there before a recent change may be
	// the one clicked first. If neither is, or that row is gone, this counts as a single click.
	const bool isSame =
	    GetRowAt(event.GetY()) == m_clicked || GetAimedRow(event.GetY(), TIME_TO_CLICK_TWICE) == m_clicked;
	if (isSame && m_rows.GetPosition(m_clicked) != CRowStore::NOWHERE) {
		m_list.SendListEvent(wxEVT_LISTBOX_DCLICK);
	} else {
		OnLeftDown(event);
	}
}

void CListBody::OnOtherButton(wxMouseEvent& event)
{
	SetFocus();
	const RowId row = GetAimedRow(event.GetY(), TIME_TO_AIM);
	if (row != NO_ROW) {
		MakeCurrent(row);
	}
	// A row that is selected already keeps the whole selection, so the menu can be for several
	// rows; another one replaces it.
	if (!m_rows.IsSelected(row)) {
		m_list.ChangeSelection([&] { return m_rows.Select({row}); });
	}
	if (event.RightDown()) {
		event.Skip(); // the toolkit asks for the menu
	} else if (row != NO_ROW) {
		// The list gets a copy in its own name, and its parents don't hear of it.
		wxMouseEvent forList(event);
		forList.SetEventObject(&m_list);
		m_list.ProcessWindowEventLocally(forList);
	}
}

void CListBody::OnContextMenu(wxContextMenuEvent& event)
{
	wxPoint place = event.GetPosition();
	if (place == wxDefaultPosition) { // asked for by keyboard: below the current row
		if (m_rows.GetSelectedCount() == 0) {
			m_list.ChangeSelection([&] { return m_rows.Select({m_rows.GetCurrent()}); });
		}
		const std::size_t position = m_rows.GetPosition(m_rows.GetCurrent());
		place = position == CRowStore::NOWHERE
		            ? ClientToScreen(wxPoint())
		            : ClientToScreen(CalcScrolledPosition(GetRowRect(position).GetBottomLeft()));
	}
	wxMenu menu;
	m_list.FillMenu(menu);
	if (menu.GetMenuItemCount() == 0) {
		return;
	}
	// PopupMenu returns when the menu is closed, so m_menuRow is set just while it is open. A list
	// that is sorted live is put in order after that.
	m_list.m_menuRow = m_list.GetMenuRow();
	m_list.PopupMenu(&menu, m_list.ScreenToClient(place));
	m_list.m_menuRow.reset();
	if (m_list.IsSortedLive()) {
		m_list.SortList();
	}
}

void CListBody::OnChar(wxKeyEvent& event)
{
	wxKeyEvent forList(event);
	forList.SetEventObject(&m_list);
	const std::size_t position = m_rows.GetPosition(m_rows.GetCurrent());
	// Handlers of the list come first, then typing a name, and only then the keys below. So a
	// space within a name continues it and doesn't toggle the row.
	if (m_list.ProcessWindowEventLocally(forList) || (position != CRowStore::NOWHERE && Type(event))) {
		return;
	}
	if (position == CRowStore::NOWHERE) {
		event.Skip();
		return;
	}
	if (const auto target = FindTarget(event.GetKeyCode(), position)) {
		MoveTo(*target, event);
		return;
	}
	switch (event.GetKeyCode()) {
	case WXK_LEFT: // the toolkit would go to a neighbour of the list
	case WXK_RIGHT:
		// One key press moves the view by 6 units of 15 pixels, that is 90.
		Scroll(
		    GetViewStart().x + (event.GetKeyCode() == WXK_LEFT ? -KEY_SCROLL : KEY_SCROLL), wxDefaultCoord);
		break;
	case WXK_SPACE:
		m_list.ChangeSelection([&] {
			m_rows.Toggle(m_rows.GetCurrent());
			return true;
		});
		break;
	case WXK_RETURN:
		m_list.SendListEvent(wxEVT_LISTBOX_DCLICK);
		break;
	case WXK_CONTROL_A:
		m_list.ChangeSelection([&] { return m_rows.SelectAll(); });
		break;
	default:
		event.Skip();
	}
}

std::optional<std::size_t> CListBody::FindTarget(int key, std::size_t position) const
{
	// Needs at least one row, or the subtraction would wrap round. OnChar sees to that: it asks
	// only when the current row has a position.
	const std::size_t last = m_rows.GetCount() - 1;
	// One row of the old page stays in view: a page of 20 moves by 19. A page of 1 still moves by
	// 1, or the key would do nothing.
	const std::size_t page = std::max<std::size_t>(GetPageSize(), 2) - 1;
	switch (key) {
	case WXK_UP:
		// Positions are unsigned, so what is subtracted is limited to the position itself: 0 stays
		// 0.
		return position - std::min<std::size_t>(position, 1);
	case WXK_DOWN:
		return std::min(position + 1, last);
	case WXK_HOME:
		return 0;
	case WXK_END:
		return last;
	case WXK_PAGEUP:
		return position - std::min(position, page);
	case WXK_PAGEDOWN:
		return std::min(position + page, last);
	default:
		return std::nullopt;
	}
}

void CListBody::MoveTo(std::size_t position, const wxKeyEvent& event)
{
	// The start of a range with Shift, so it must be read before GoTo makes another row current.
	const std::size_t old = m_rows.GetPosition(m_rows.GetCurrent());
	const RowId row = m_rows.GetRows()[position];
	m_typed.Reset();
	GoTo(row);
	m_list.ChangeSelection([&] {
		if (event.ShiftDown()) {
			return m_rows.AddRange(old, position);
		}
		// With Ctrl only the current row moves and the selection stays, so that the space bar can
		// then toggle single rows.
		return !event.ControlDown() && m_rows.Select({row});
	});
}

bool CListBody::Type(const wxKeyEvent& event)
{
	const std::chrono::milliseconds now = platform::MonotonicNow();
	const wxChar typed = event.GetUnicodeKey();
	const bool isSign = typed > WXK_SPACE && typed != WXK_DELETE;
	const bool isInName = typed == WXK_SPACE && m_typed.IsTyping(now); // else it selects the row
	// Shift alone doesn't count as a modifier here, so capital letters can be typed.
	if (event.HasModifiers() || !(isSign || isInName)) {
		return false;
	}
	const auto found = m_typed.Type(typed, now, m_rows.GetPosition(m_rows.GetCurrent()), m_rows.GetCount(),
	    [this](std::size_t position) { return m_list.GetTTSText(m_rows.GetRows()[position]); });
	if (found) {
		m_list.SelectItems({m_rows.GetRows()[*found]});
	}
	// When no row matches, OnChar goes on with the key as if nothing had been typed.
	return found.has_value();
}

/// With the titles of its columns, which nobody comes to without a mouse.
void CListBody::TellCurrentRow()
{
	constexpr std::size_t LONGEST_NAME = 255; // nobody listens to what is longer, such as a key
	wxString text;
	for (std::size_t i = 0; m_rows.GetCurrent() != NO_ROW && i < m_list.m_layout.widths.size(); ++i) {
		const wxString cell =
		    m_list.m_layout.widths[i] > 0 ? m_list.GetCellText(m_rows.GetCurrent(), i) : wxString();
		if (cell.empty()) {
			continue;
		}
		const wxString spoken = cell.length() > LONGEST_NAME ? Shorten(cell) : cell;
		// The first cell that has a text is said without its title, and the branch state follows
		// it. Cells "report", "" and "12 KB" under Name, Type and Size give "report, Size: 12 KB".
		if (text.empty()) {
			const wxString branch = m_list.GetBranchState(m_rows.GetCurrent());
			text = spoken + (branch.empty() ? wxString() : ", " + branch);
		} else {
			text += ", " + m_list.m_columns[i].title + ": " + spoken;
		}
	}
	if (m_rows.GetCount() == 0) {
		text = m_list.GetEmptyText().empty() ? _("No entries") : m_list.GetEmptyText();
	}
	TellScreenReader(*this, OneLine(text));
}

std::size_t CListBody::GetPageSize() const
{
	// Counts whole rows only: 210 pixels with rows of 20 make 10. It is at least 1, even in a
	// window lower than a row.
	return static_cast<std::size_t>(std::max(1, GetClientSize().y / m_rowHeight));
}

RowId CListBody::GetRowAt(int y) const
{
	const auto position = static_cast<std::size_t>(CalcUnscrolledPosition(wxPoint(0, y)).y / m_rowHeight);
	return position < m_rows.GetCount() ? m_rows.GetRows()[position] : NO_ROW;
}

RowId CListBody::GetAimedRow(int y, std::chrono::milliseconds time) const
{
	const auto place = static_cast<std::size_t>(std::max(0, y) / m_rowHeight);
	// The remembered rows count only while the change is recent and the view still starts at the
	// same row; after scrolling, the user sees other rows and aims at those.
	const bool isNews = platform::MonotonicNow() - m_changed < time && GetViewStart().y == m_seenFrom;
	if (!isNews || place >= m_seen.size()) {
		return GetRowAt(y);
	}
	// The place is a line on the screen: with rows of 20, a click at 45 means m_seen[2], wherever
	// that row stands now. If it has been removed, the click hits nothing instead of the row that
	// moved up.
	return m_rows.GetPosition(m_seen[place]) == CRowStore::NOWHERE ? NO_ROW : m_seen[place];
}

wxRect CListBody::GetRowRect(std::size_t position) const
{
	// At least as wide as the window, so that the colour of a selected row reaches the right edge
	// when the columns are narrow.
	const int width = std::max(GetVirtualSize().x, GetClientSize().x);
	return {0, static_cast<int>(position) * m_rowHeight, width, m_rowHeight};
}
