/*
 * Draws a file name with at most one picture before it; a rating from 1 to 5 takes precedence over
 * the notepad of a comment.
 */
#include "gui/clients/FileName.h"

#include <array>

#include "gui/list/ListCell.h"
#include "gui/widgets/Pictures.h"

void DrawFileName(CListCell& cell, const wxString& name, uint8_t rating, bool hasComment)
{
	constexpr std::array RATINGS{
	    "rating-invalid", "rating-poor", "rating-fair", "info:green", "rating-excellent"};
	if (rating > 0 && rating <= RATINGS.size()) {
		cell.DrawPicture(GetPicture(RATINGS.at(rating - 1U)));
	} else if (hasComment) {
		cell.DrawPicture(GetPicture("notepad"));
	}
	cell.DrawName(name);
}
