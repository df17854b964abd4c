#pragma once

#include <functional>

#include "gui/widgets/BarShader.h"

/// Draws a frame, and inside it a bar of so many bytes as the user likes it. Nothing for an empty file.
void DrawFileBar(
    wxDC& dc, const wxRect& room, uint64_t size, const std::function<void(CBarShader& bar)>& fill);

/// How a bar shows a missing part: the more peers have it, the bluer; red when nobody has it.
[[nodiscard]] CVarkColour ColourOfMissing(unsigned sources);
