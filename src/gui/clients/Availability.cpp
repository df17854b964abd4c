/*
 * Maps a source count to a bar colour: one source gives green 210, and from 11 on green is 0.
 */
#include "gui/clients/Availability.h"

#include <algorithm>

CVarkColour ColourOfMissing(unsigned sources)
{
	if (sources == 0) {
		return {255, 0, 0};
	}
	const int green = 232 - 22 * static_cast<int>(std::min(sources, 11U));
	return {0, static_cast<uint8_t>(std::max(0, green)), 255};
}
