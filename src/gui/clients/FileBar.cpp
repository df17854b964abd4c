/*
 * Draws file bars inside a one-pixel frame, with the content left to the caller's fill function,
 * and picks the colour of missing parts.
 */
#include "gui/clients/FileBar.h"

#include <algorithm>

#include "prefs/Preferences.h"

void DrawFileBar(
    wxDC& dc, const wxRect& room, uint64_t size, const std::function<void(CBarShader& bar)>& fill)
{
	const wxRect inner = wxRect(room).Deflate(1);
	if (inner.width < 1 || inner.height < 1 || size == 0) {
		return;
	}
	CBarShader bar(inner.height, inner.width);
	bar.SetFileSize(size);
	bar.Set3DDepth(CPreferences::Depth3D);
	fill(bar);
	bar.Draw(dc, inner.x, inner.y, CPreferences::Depth3D == 0);
	DrawBarFrame(dc, room);
}

CVarkColour ColourOfMissing(unsigned sources)
{
	if (sources == 0) {
		return {255, 0, 0};
	}
	// One source gives 210 and ten give 12; from eleven on it would be -10, which becomes 0.
	const int green = 232 - 22 * static_cast<int>(std::min(sources, 11U));
	return {0, static_cast<uint8_t>(std::max(0, green)), 255};
}
