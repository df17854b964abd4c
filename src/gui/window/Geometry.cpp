/*
 * Works out window places from plain numbers, without moving any window. ParseGeometry turns a
 * text into a place on one screen, and FitInto cuts a place down to the screens there are.
 */
#include "gui/window/Geometry.h"

#include <wx/display.h>
#include <wx/regex.h>
#include <wx/window.h>

namespace {

const wxSize USUAL_SIZE(800, 600);
/// Title bar and frame, which the height in a geometry counts.
constexpr int FRAME_HEIGHT = 58;

int NumberIn(const wxRegEx& form, const wxString& text, size_t group)
{
	// Stays 0 when the group is missing; five digits at most can't overflow it.
	int number = 0;
	form.GetMatch(text, group).ToInt(&number);
	return number;
}

/// @param sign "-" counts from the far end of the screen; without one the window stands at its start
int Offset(const wxString& sign, int offset, int start, int length, int size)
{
	// On a screen from 0 with a width of 1920, "-10" puts a window 800 wide at 0 + 1920 - 1 - 10 -
	// 800 = 1109.
	if (sign == "-") {
		return start + length - 1 - offset - size;
	}
	return sign == "+" ? offset : start;
}

} // namespace

WindowPlace ParseGeometry(const wxString& text, const wxRect& screen)
{
	WindowPlace place{.position = {0, 0}, .size = USUAL_SIZE};
	const wxRegEx form("^=?([0-9]{1,5})[xX]([0-9]{1,5})(([+-])([0-9]{1,5})(([+-])([0-9]{1,5}))?)?$");
	if (form.Matches(text)) {
		place.size = {NumberIn(form, text, 1), NumberIn(form, text, 2)};
		place.position.x =
		    Offset(form.GetMatch(text, 4), NumberIn(form, text, 5), screen.x, screen.width, place.size.x);
		place.position.y =
		    Offset(form.GetMatch(text, 7), NumberIn(form, text, 8), screen.y, screen.height, place.size.y);
	}
	// Only after the offsets, which need the full height: 600 becomes 542, also for the usual
	// size.
	place.size.y -= FRAME_HEIGHT;
	return place;
}

WindowPlace FitInto(WindowPlace place, const wxRect& screens)
{
	// Only a side that is too long moves the window to the edge; otherwise its position stays.
	if (place.size.x > screens.width) {
		place.size.x = screens.width;
		place.position.x = screens.x;
	}
	if (place.size.y > screens.height) {
		place.size.y = screens.height;
		place.position.y = screens.y;
	}
	return place;
}

wxSize GetMostContent(const wxWindow& window)
{
	return wxDisplay(&window).GetClientArea().GetSize() - (window.GetSize() - window.GetClientSize());
}
