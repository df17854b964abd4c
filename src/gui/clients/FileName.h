#pragma once

#include <cstdint>

class CListCell;
class wxString;

/// Draws what others or the user think of a file, if anybody said it, and its name.
/// @param rating 1 to 5; 0 is none
void DrawFileName(CListCell& cell, const wxString& name, uint8_t rating, bool hasComment);
