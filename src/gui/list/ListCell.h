#pragma once

#include <wx/bmpbndl.h>
#include <wx/colour.h>
#include <wx/gdicmn.h>
#include <wx/string.h>

class wxDC;
class wxWindow;

/// A name that is too long loses what stands before its end: there is the type of a file, and the beginning
/// tells the episodes of a series apart. Of a path most of the end stays, with the innermost folder.
[[nodiscard]] wxString ShortenName(const wxString& name, const wxDC& dc, int room);

/// One cell while it is painted. What is drawn takes its share of the room from the left.
class CListCell {
public:
	/// @param whole the cell
	/// @param textColour the row's own; a selected row has no other
	CListCell(
	    const wxWindow& list, wxDC& target, const wxRect& whole, const wxColour& textColour, bool isSelected);

	void Skip(int width);
	void DrawPicture(const wxBitmapBundle& picture);
	// When there is too little room, a name is shortened in its middle. Other texts lose their end: a number
	// without its middle would read as another one.
	/// @param colour for rows that aren't selected, made readable; without one the row's own
	void DrawName(const wxString& name, const wxColour& colour = {});
	void DrawText(const wxString& text, const wxColour& colour = {});

	wxDC& dc;
	wxRect room; ///< what is left of it

private:
	void Draw(const wxString& text, const wxColour& colour, bool isName);

	const wxWindow& m_list;
	wxColour m_textColour;
	bool m_isSelected;
};
