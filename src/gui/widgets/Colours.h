#pragma once

#include <wx/colour.h>

/// The colour, or where it can't be read on this ground a lighter or darker one. All coloured text goes
/// through it.
wxColour ReadableOn(const wxColour& ground, const wxColour& colour);
