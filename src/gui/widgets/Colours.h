#pragma once

#include <wx/colour.h>

class wxWindow;

/// The colour, or where it can't be read on this ground a lighter or darker one. All coloured text goes
/// through it.
wxColour ReadableOn(const wxColour& ground, const wxColour& colour);

/// How wide a column of a list is at first, in pixels: no narrower than its title.
/// @param given at the standard font
int FirstWidth(const wxWindow& list, const wxString& title, int given);
