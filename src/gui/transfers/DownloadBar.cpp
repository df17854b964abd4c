#include "gui/transfers/DownloadBar.h"

#include <algorithm>
#include <cmath>

#include <wx/dc.h>

#include "gui/clients/Availability.h"
#include "gui/mirror/PartFile.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

struct Colours {
	CVarkColour done;
	CVarkColour requested;
	CVarkColour complete;
};

const Colours& GetColours(bool isFlat)
{
	static const Colours FLAT{{0, 0, 0}, {255, 255, 100}, {0, 150, 0}};
	static const Colours SHADED{{104, 104, 104}, {255, 208, 0}, {0, 224, 0}};
	return isFlat ? FLAT : SHADED;
}

void FillGap(CBarShader& bar, const CPartFile& file, const CGapList::Gap& gap, double brightness)
{
	for (uint64_t start = gap.start; start <= gap.end;) {
		const uint64_t part = start / PARTSIZE;
		const uint64_t end = std::min(gap.end, (part + 1) * PARTSIZE - 1);
		const unsigned sources = part < file.partSources.size() ? file.partSources[part] : 0;
		bar.FillRange(start, end, ColourOfMissing(sources).Blend(brightness));
		start = end + 1;
	}
}

void FillUnfinished(CBarShader& bar, const CPartFile& file, const Colours& colours)
{
	const double brightness = file.IsStopped() ? 0.5 : 1;
	uint64_t done = 0; // ranges that overlap would be mixed
	for (const CGapList::Gap& gap : file.gaps) {
		if (gap.start > done) {
			bar.FillRange(done, gap.start - 1, colours.done);
		}
		FillGap(bar, file, gap, brightness);
		done = gap.end + 1;
	}
	if (done < file.size) {
		bar.FillRange(done, file.size - 1, colours.done);
	}
	for (const ByteRange& block : file.requestedBlocks) {
		bar.FillRange(block.start, block.end, colours.requested.Blend(brightness));
	}
}

/// A line along the top, as long as the file is complete.
void DrawDoneLine(wxDC& dc, const wxRect& room, const CPartFile& file, const CVarkColour& colour)
{
	constexpr int HEIGHT = 3;
	const int length = static_cast<int>(file.GetPercentCompleted() / 100 * room.width);
	if (length == 0) {
		return;
	}
	const wxColour line(colour.red, colour.green, colour.blue);
	dc.SetPen(line);
	dc.SetBrush(line);
	dc.DrawRectangle(room.x, room.y, length, HEIGHT);
}

void DrawPercentage(wxDC& dc, const wxRect& room, const CPartFile& file)
{
	const double shown = std::floor(file.GetPercentCompleted() * 10) / 10; // only a complete file has 100
	DrawTextOnBar(dc, room, CFormat("%.1f%%") % shown);
}

} // namespace

void DrawDownloadBar(wxDC& dc, const wxRect& room, const CPartFile& file)
{
	const wxRect inner = wxRect(room).Deflate(1);
	if (inner.width < 1 || inner.height < 1 || file.size == 0) {
		return;
	}
	const bool isFlat = CPreferences::Depth3D == 0;
	const Colours& colours = GetColours(isFlat);
	static CBarShader bar; // for all rows, one after the other
	bar.SetHeight(inner.height);
	bar.SetWidth(inner.width);
	bar.SetFileSize(file.size);
	bar.Set3DDepth(CPreferences::Depth3D);
	if (file.IsUnfinished()) {
		FillUnfinished(bar, file, colours);
		bar.Draw(dc, inner.x, inner.y, isFlat);
		DrawDoneLine(dc, inner, file, colours.complete);
	} else {
		bar.FillRange(0, file.size - 1, colours.complete);
		bar.Draw(dc, inner.x, inner.y, isFlat);
	}
	DrawBarFrame(dc, room);
	if (CPreferences::ShowPercent) {
		DrawPercentage(dc, room, file);
	}
}
