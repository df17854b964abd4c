#include "gui/list/ListCell.h"

#include <algorithm>

#include <wx/control.h>
#include <wx/dc.h>
#include <wx/settings.h>

#include "gui/widgets/Colours.h"
#include "gui/widgets/DesktopLook.h"
#include "libs/common/StringFunctions.h"

namespace {

/// Without what surely has no room. The toolkit would measure all of it first, at each paint, and strangers
/// give themselves long names.
wxString CutToRoom(const wxString& text, wxEllipsizeMode mode, int pixels)
{
	const auto most = static_cast<std::size_t>(pixels);
	const std::size_t end = mode == wxELLIPSIZE_MIDDLE ? most / 2 : 0;
	return text.length() <= most ? text : text.Left(most - end) + L"\u2026" + text.Right(end);
}

} // namespace

CListCell::CListCell(
    const wxWindow& list, wxDC& target, const wxRect& whole, const wxColour& textColour, bool isSelected)
    : dc(target), room(whole), m_list(list), m_textColour(textColour), m_isSelected(isSelected)
{
	dc.SetTextForeground(textColour); // marks beside the text have its colour
}

void CListCell::Skip(int width)
{
	room.x += width;
	room.width = std::max(0, room.width - width);
}

void CListCell::DrawPicture(const wxBitmapBundle& picture)
{
	const wxBitmap bitmap = picture.GetBitmapFor(&m_list);
	const wxSize size = bitmap.GetLogicalSize();
	dc.DrawBitmap(bitmap, room.x, room.y + (room.height - size.y) / 2, true);
	Skip(size.x + m_list.FromDIP(4));
}

void CListCell::DrawName(const wxString& name, const wxColour& colour)
{
	Draw(name, colour, wxELLIPSIZE_MIDDLE);
}

void CListCell::DrawText(const wxString& text, const wxColour& colour)
{
	Draw(text, colour, wxELLIPSIZE_END);
}

void CListCell::Draw(const wxString& text, const wxColour& colour, wxEllipsizeMode mode)
{
	if (text.empty() || room.width <= 0) {
		return;
	}
	dc.SetTextForeground(m_isSelected || !colour.IsOk()
	                         ? m_textColour
	                         : ReadableOn(wxSystemSettings::GetColour(wxSYS_COLOUR_LISTBOX), colour));
	const wxString shown = wxControl::Ellipsize(
	    CutToRoom(OneLine(text), mode, room.width), dc, mode, room.width, wxELLIPSIZE_FLAGS_NONE);
	const wxSize size = dc.GetTextExtent(shown);
	const bool isName = mode == wxELLIPSIZE_MIDDLE; // a comment has the order of its own language
	dc.DrawText(isName ? InDesktopOrder(m_list, shown) : shown, room.x, room.y + (room.height - size.y) / 2);
	Skip(size.x);
}
