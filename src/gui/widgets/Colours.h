#pragma once

#include <wx/colour.h>

class wxWindow;

/// The colour, or where it can't be read on this ground a lighter or darker one. All coloured text goes
/// through it.
wxColour ReadableOn(const wxColour& ground, const wxColour& colour);
/// Gives a label this colour, made readable on whatever theme the desktop has.
void SetTextColour(wxWindow& label, const wxColour& colour);
