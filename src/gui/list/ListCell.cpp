/*
 * Fits what a cell shows into the room that is left. Pictures and texts are painted at its left
 * edge and then skipped, so the order of the calls is the order on the screen, and what comes late
 * may find no room. Texts are first cut by their number of letters, then measured; names keep
 * their beginning, their end and, if possible, the number of an episode.
 */
#include "gui/list/ListCell.h"

#include <algorithm>
#include <utility>

#include <wx/control.h>
#include <wx/dc.h>
#include <wx/regex.h>
#include <wx/settings.h>

#include "gui/widgets/Colours.h"
#include "gui/widgets/DesktopLook.h"
#include "libs/common/StringFunctions.h"

namespace {

/// Without what surely has no room. The toolkit would measure all of it first, at each paint, and strangers
/// give themselves long names.
wxString CutToRoom(const wxString& text, bool isName, int pixels)
{
	// Takes a letter for at least one pixel wide: in 101 pixels a longer name keeps 51 letters in
	// front and 50 behind. Must be positive, which Draw checks.
	const auto most = static_cast<std::size_t>(pixels);
	const std::size_t end = isName ? most / 2 : 0;
	return text.length() <= most ? text : text.Left(most - end) + L"\u2026" + text.Right(end);
}

/// The number of an episode or a track, as in "S01E05", "1x05" or "- 05", and its place in the name.
std::pair<std::size_t, wxString> FindEpisode(const wxString& name)
{
	// Group 2 leaves out the characters around the number: "Show.S01E05.mkv" gives 5 and "S01E05".
	// No letter or digit may touch it, so "1920x1080" is none.
	static const wxRegEx form("(^|[^[:alnum:]])"
	                          "((S[0-9]+[ ._-]?)?(EP?[0-9]+)+|[0-9]{1,2}x[0-9]{2,3}|- [0-9]{2,3})"
	                          "($|[^[:alnum:]])",
	    wxRE_EXTENDED | wxRE_ICASE);
	std::size_t place = 0;
	std::size_t length = 0;
	return form.Matches(name) && form.GetMatch(&place, &length, 2) ? std::pair(place, name.Mid(place, length))
	                                                               : std::pair(place, wxString());
}

} // namespace

wxString ShortenName(const wxString& name, const wxDC& dc, int room)
{
	constexpr int TYPE = 6; // in letters, with the dots before it
	if (dc.GetTextExtent(name).x <= room) {
		return name;
	}
	// With 200 pixels and letters of 8, six letters need 48, but a quarter is 50: the end gets 50.
	const int roomOfEnd =
	    name.Contains('/') ? room * 2 / 3 : std::max(room / 4, std::min(room / 2, TYPE * dc.GetCharWidth()));
	const wxString end = wxControl::Ellipsize(name, dc, wxELLIPSIZE_START, roomOfEnd, wxELLIPSIZE_FLAGS_NONE);
	wxArrayInt widths;
	dc.GetPartialTextExtents(name, widths);
	const auto getBeginning = [&](int pixels) {
		// Counts the letters whose running width still fits: 5, 11, 16 with 12 pixels give two.
		// Negative room gives none.
		const auto behind = std::ranges::upper_bound(widths, pixels);
		return name.Left(static_cast<std::size_t>(behind - widths.begin()));
	};
	const int roomBefore = room - dc.GetTextExtent(end).x;
	const wxString beginning = getBeginning(roomBefore);

	const auto [place, episode] = FindEpisode(name);
	const wxString rest = name.Mid(place);
	// Without an episode, place and length are 0, so this holds too.
	if (place + episode.length() <= beginning.length() || end.EndsWith(rest)) {
		return beginning + end; // which show it, or there is none
	}
	const wxString marked = episode + end;
	// end brings its own dots: "...S01E05...mkv", unless all from the episode on is no longer than
	// that.
	const wxString endWithEpisode = "..." + (rest.length() <= marked.length() ? rest : marked);
	const int roomBeforeBoth = room - dc.GetTextExtent(endWithEpisode).x;
	// The episode may cost the beginning up to half of its room; beyond that it is left out.
	return roomBeforeBoth < roomBefore / 2 ? beginning + end : getBeginning(roomBeforeBoth) + endWithEpisode;
}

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
	Skip(size.x + 4);
}

void CListCell::DrawName(const wxString& name, const wxColour& colour)
{
	Draw(name, colour, true);
}

void CListCell::DrawText(const wxString& text, const wxColour& colour)
{
	Draw(text, colour, false);
}

void CListCell::Draw(const wxString& text, const wxColour& colour, bool isName)
{
	if (text.empty() || room.width <= 0) {
		return;
	}
	dc.SetTextForeground(m_isSelected || !colour.IsOk()
	                         ? m_textColour
	                         : ReadableOn(wxSystemSettings::GetColour(wxSYS_COLOUR_LISTBOX), colour));
	const wxString whole = CutToRoom(OneLine(text), isName, room.width);
	// Without flags, an ampersand in a text stays an ordinary character.
	const wxString shown =
	    isName ? ShortenName(whole, dc, room.width)
	           : wxControl::Ellipsize(whole, dc, wxELLIPSIZE_END, room.width, wxELLIPSIZE_FLAGS_NONE);
	const wxSize size = dc.GetTextExtent(shown);
	// A comment has the order of its own language.
	dc.DrawText(isName ? InDesktopOrder(m_list, shown) : shown, room.x, room.y + (room.height - size.y) / 2);
	Skip(size.x);
}
