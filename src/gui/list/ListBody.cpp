#include "gui/list/ListBody.h"

#include <algorithm>

#include <wx/dcclient.h>
#include <wx/menu.h>
#include <wx/renderer.h>
#include <wx/settings.h>

#include "gui/list/ListHeading.h"
#include "gui/list/VarkListCtrl.h"

namespace {

constexpr int SCROLL_UNIT = 15; // across, in pixels
constexpr int MARGIN = 4;       // of a cell

int GetRowHeight(const wxWindow& window)
{
	return std::max(window.GetTextExtent("Hg").y + window.FromDIP(4), window.FromDIP(20));
}

} // namespace

CListBody::CListBody(CVarkListCtrl& list)
    : wxScrolledCanvas(&list, wxID_ANY), m_list(list), m_rowHeight(GetRowHeight(*this))
{
	SetBackgroundStyle(wxBG_STYLE_PAINT);
	SetScrollRate(FromDIP(SCROLL_UNIT), m_rowHeight);
	DisableKeyboardScrolling();

	Bind(wxEVT_PAINT, &CListBody::OnPaint, this);
	Bind(wxEVT_CHAR, &CListBody::OnChar, this);
	Bind(wxEVT_CONTEXT_MENU, &CListBody::OnContextMenu, this);
	for (const auto& type :
	    {wxEVT_LEFT_DOWN, wxEVT_LEFT_UP, wxEVT_LEFT_DCLICK, wxEVT_RIGHT_DOWN, wxEVT_RIGHT_DCLICK}) {
		Bind(type, &CListBody::OnMouse, this);
	}
	for (const auto& type : {wxEVT_SET_FOCUS, wxEVT_KILL_FOCUS}) {
		Bind(type, [this](wxFocusEvent& event) {
			Refresh(); // selected rows have another colour
			event.Skip();
		});
	}
}

void CListBody::OnRowsChanged()
{
	int width = 0;
	for (const int column : m_list.m_layout.widths) {
		width += std::max(0, column);
	}
	SetVirtualSize(width, static_cast<int>(m_list.m_rows.GetCount()) * m_rowHeight);
	Refresh();
}

void CListBody::ScrollTo(RowId row)
{
	const std::size_t position = m_list.m_rows.GetPosition(row);
	if (position == CRowStore::NOWHERE) {
		return;
	}
	const int first = GetViewStart().y;
	const int wanted = static_cast<int>(position);
	const int page = static_cast<int>(GetPageSize());
	if (wanted < first) {
		Scroll(wxDefaultCoord, wanted);
	} else if (wanted >= first + page) {
		Scroll(wxDefaultCoord, wanted - page + 1);
	}
}

std::size_t CListBody::GetPageSize() const
{
	return static_cast<std::size_t>(std::max(1, GetClientSize().y / m_rowHeight));
}

void CListBody::ScrollWindow(int dx, int dy, const wxRect* rect)
{
	wxScrolledCanvas::ScrollWindow(dx, dy, rect);
	if (dx != 0) {
		m_list.m_heading->ScrollWindow(dx, 0);
	}
}

void CListBody::OnPaint(wxPaintEvent& /*event*/)
{
	wxPaintDC dc(this);
	DoPrepareDC(dc);
	dc.SetBackground(wxSystemSettings::GetColour(wxSYS_COLOUR_LISTBOX));
	dc.Clear();
	dc.SetFont(GetFont());

	const wxRect damaged = GetUpdateRegion().GetBox();
	const int top = CalcUnscrolledPosition(damaged.GetTopLeft()).y;
	const std::size_t end = std::min(
	    m_list.m_rows.GetCount(), static_cast<std::size_t>((top + damaged.height) / m_rowHeight + 1));
	for (auto position = static_cast<std::size_t>(top / m_rowHeight); position < end; ++position) {
		DrawRow(dc, position);
	}
}

void CListBody::DrawRow(wxDC& dc, std::size_t position)
{
	const RowId row = m_list.m_rows.GetRows()[position];
	const bool isSelected = m_list.m_rows.IsSelected(row);
	const wxRect whole = GetRowRect(position);
	const auto colour = [](wxSystemColour index) { return wxSystemSettings::GetColour(index); };

	wxColour text = colour(wxSYS_COLOUR_LISTBOXTEXT);
	if (isSelected) {
		text = colour(HasFocus() ? wxSYS_COLOUR_HIGHLIGHTTEXT : wxSYS_COLOUR_WINDOWTEXT);
		dc.SetPen(*wxTRANSPARENT_PEN);
		dc.SetBrush(colour(HasFocus() ? wxSYS_COLOUR_HIGHLIGHT : wxSYS_COLOUR_BTNSHADOW));
		dc.DrawRectangle(whole);
	} else if (const wxColour own = m_list.GetRowColour(row); own.IsOk()) {
		text = ReadableOn(colour(wxSYS_COLOUR_LISTBOX), own);
	}

	wxRect room = whole;
	const int left = CalcUnscrolledPosition(wxPoint()).x;
	for (std::size_t i = 0; i < m_list.m_layout.widths.size(); ++i) {
		room.width = std::max(0, m_list.m_layout.widths[i]);
		wxRect inner = room;
		inner.Deflate(FromDIP(MARGIN), 0);
		if (inner.width > 0 && room.GetRight() >= left && room.x < left + GetClientSize().x) {
			const wxDCClipper clipper(dc, inner);
			CListCell cell(*this, dc, inner, text, isSelected);
			m_list.DrawCell(cell, row, i);
		}
		room.x += room.width;
	}
	if (HasFocus() && row == m_list.m_rows.GetCurrent()) {
		wxRendererNative::Get().DrawFocusRect(this, dc, whole, isSelected ? int{wxCONTROL_SELECTED} : 0);
	}
}

void CListBody::OnMouse(wxMouseEvent& event)
{
	CRowStore& rows = m_list.m_rows;
	const RowId row = GetRowAt(event.GetY());
	const bool isLeft = event.GetButton() == wxMOUSE_BTN_LEFT;
	if (event.LeftUp()) {
		if (m_selectOnRelease != NO_ROW) {
			m_list.ChangeSelection([&] { return rows.Select({m_selectOnRelease}); });
		}
		m_selectOnRelease = NO_ROW;
		return;
	}
	SetFocus();
	if (row == NO_ROW) {
		m_list.ChangeSelection([&] { return rows.Select({}); });
	} else if (event.LeftDClick() && row == m_clicked) {
		m_list.SendListEvent(wxEVT_LISTBOX_DCLICK);
	} else if (isLeft) {
		OnClick(row, event);
	} else if (!rows.IsSelected(row)) {
		m_list.ChangeSelection([&] { return rows.Select({row}); });
		rows.SetCurrent(row);
	}
	m_clicked = row;
	event.Skip(!isLeft); // the toolkit makes the menu's event of a right click
}

void CListBody::OnClick(RowId row, const wxMouseEvent& event)
{
	CRowStore& rows = m_list.m_rows;
	const std::size_t old = rows.GetPosition(rows.GetCurrent());
	rows.SetCurrent(row);
	m_list.ChangeSelection([&] {
		if (event.ControlDown()) {
			rows.Toggle(row);
			return true;
		}
		if (event.ShiftDown()) {
			return rows.AddRange(old, rows.GetPosition(row));
		}
		if (rows.IsSelected(row)) {
			m_selectOnRelease = row;
			return false;
		}
		return rows.Select({row});
	});
}

void CListBody::OnChar(wxKeyEvent& event)
{
	wxKeyEvent forList(event);
	forList.SetEventObject(&m_list);
	if (m_list.ProcessWindowEventLocally(forList)) {
		return;
	}
	CRowStore& rows = m_list.m_rows;
	const std::size_t position = rows.GetPosition(rows.GetCurrent());
	if (position == CRowStore::NOWHERE) {
		event.Skip();
		return;
	}
	const std::size_t last = rows.GetCount() - 1;
	const std::size_t page = std::max<std::size_t>(GetPageSize(), 2) - 1;
	switch (event.GetKeyCode()) {
	case WXK_UP:
		MoveTo(position - std::min<std::size_t>(position, 1), event);
		break;
	case WXK_DOWN:
		MoveTo(std::min(position + 1, last), event);
		break;
	case WXK_HOME:
		MoveTo(0, event);
		break;
	case WXK_END:
		MoveTo(last, event);
		break;
	case WXK_PAGEUP:
		MoveTo(position - std::min(position, page), event);
		break;
	case WXK_PAGEDOWN:
		MoveTo(std::min(position + page, last), event);
		break;
	case WXK_SPACE:
		m_list.ChangeSelection([&] {
			rows.Toggle(rows.GetCurrent());
			return true;
		});
		break;
	case WXK_RETURN:
		m_list.SendListEvent(wxEVT_LISTBOX_DCLICK);
		break;
	case WXK_CONTROL_A:
		m_list.ChangeSelection([&] { return rows.SelectAll(); });
		break;
	default:
		event.Skip();
	}
}

void CListBody::MoveTo(std::size_t position, const wxKeyEvent& event)
{
	CRowStore& rows = m_list.m_rows;
	const std::size_t old = rows.GetPosition(rows.GetCurrent());
	rows.SetCurrent(rows.GetRows()[position]);
	ScrollTo(rows.GetCurrent());
	m_list.ChangeSelection([&] {
		if (event.ShiftDown()) {
			return rows.AddRange(old, position);
		}
		return !event.ControlDown() && rows.Select({rows.GetCurrent()});
	});
}

void CListBody::OnContextMenu(wxContextMenuEvent& event)
{
	wxPoint place = ScreenToClient(event.GetPosition());
	if (event.GetPosition() == wxDefaultPosition) { // asked for by keyboard
		const std::size_t position = m_list.m_rows.GetPosition(m_list.m_rows.GetCurrent());
		place = position == CRowStore::NOWHERE ? wxPoint()
		                                       : CalcScrolledPosition(GetRowRect(position).GetBottomLeft());
	}
	wxMenu menu;
	m_list.FillMenu(menu);
	if (menu.GetMenuItemCount() != 0) {
		m_list.PopupMenu(&menu, m_list.ScreenToClient(ClientToScreen(place)));
	}
}

RowId CListBody::GetRowAt(int y) const
{
	const auto position = static_cast<std::size_t>(CalcUnscrolledPosition(wxPoint(0, y)).y / m_rowHeight);
	return position < m_list.m_rows.GetCount() ? m_list.m_rows.GetRows()[position] : NO_ROW;
}

wxRect CListBody::GetRowRect(std::size_t position) const
{
	const wxSize size = GetVirtualSize();
	return {0, static_cast<int>(position) * m_rowHeight, std::max(size.x, GetClientSize().x), m_rowHeight};
}
