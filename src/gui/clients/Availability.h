#pragma once

#include "gui/widgets/BarShader.h"

/// How a bar shows a missing part: the more peers have it, the bluer; red when nobody has it.
[[nodiscard]] CVarkColour ColourOfMissing(unsigned sources);
