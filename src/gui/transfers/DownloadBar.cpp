/*
 * Paints the bar of one download from its gaps, its requested blocks and the number of sources for
 * each part. An unfinished file is put together from ranges of bytes, both ends included: first
 * what is there and what is missing, then the requested blocks on top. Any other file is one range
 * in one colour. The line for the completed share and the percentage are drawn after the bar,
 * since they lie over it.
 */
#include "gui/transfers/DownloadBar.h"

#include <algorithm>
#include <cmath>

#include <wx/dc.h>

#include "gui/clients/FileBar.h"
#include "gui/mirror/PartFile.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

struct Colours {
	CVarkColour done;
	CVarkColour requested;
	CVarkColour complete;
};

// Depth3D is read at each call, so a changed preference shows at the next drawing.
const Colours& GetColours()
{
	static const Colours FLAT{{0, 0, 0}, {255, 255, 100}, {0, 150, 0}};
	static const Colours SHADED{{104, 104, 104}, {255, 208, 0}, {0, 224, 0}};
	return CPreferences::Depth3D == 0 ? FLAT : SHADED;
}

void FillGap(CBarShader& bar, const CPartFile& file, const CGapList::Gap& gap, double brightness)
{
	// The gap is cut where parts meet, because each part has its own number of sources. If a part
	// had 100 bytes, a gap from 150 to 320 would give 150-199, 200-299 and 300-320.
	for (uint64_t start = gap.start; start <= gap.end;) {
		const uint64_t part = start / PARTSIZE;
		const uint64_t end = std::min(gap.end, (part + 1) * PARTSIZE - 1);
		// A part beyond the end of partSources counts as having no source.
		const unsigned sources = part < file.partSources.size() ? file.partSources[part] : 0;
		bar.FillRange(start, end, ColourOfMissing(sources).Blend(brightness));
		start = end + 1;
	}
}

/// Where two ranges meet, the bar would add up their colours.
std::vector<ByteRange> JoinNeighbours(std::vector<ByteRange> blocks)
{
	std::ranges::sort(blocks, {}, &ByteRange::start);
	std::vector<ByteRange> ranges;
	for (const ByteRange& block : blocks) {
		// Comparing with the last range alone is enough because the blocks are sorted by start.
		// 0-9 and 10-19 become 0-19; a block 5-9 within 0-30 leaves the end at 30, thanks to max.
		if (!ranges.empty() && block.start <= ranges.back().end + 1) {
			ranges.back().end = std::max(ranges.back().end, block.end);
		} else {
			ranges.push_back(block);
		}
	}
	return ranges;
}

void FillUnfinished(CBarShader& bar, const CPartFile& file, const Colours& colours)
{
	const double brightness = file.IsStopped() ? 0.5 : 1;
	uint64_t done = 0; // ranges that overlap would be mixed
	for (const CGapList::Gap& gap : file.gaps) {
		// Relies on gaps in ascending order. With one gap 100-199 in a file of 500 bytes, 0-99 is
		// filled here and 200-499 after the loop.
		if (gap.start > done) {
			bar.FillRange(done, gap.start - 1, colours.done);
		}
		FillGap(bar, file, gap, brightness);
		done = gap.end + 1;
	}
	if (done < file.size) {
		bar.FillRange(done, file.size - 1, colours.done);
	}
	for (const ByteRange& range : JoinNeighbours(file.requestedBlocks)) {
		bar.FillRange(range.start, range.end, colours.requested.Blend(brightness));
	}
}

/// A line along the top, as long as the file is complete.
void DrawDoneLine(wxDC& dc, const wxRect& room, const CPartFile& file, const CVarkColour& colour)
{
	constexpr int HEIGHT = 3;
	// The cast drops fractions: 0.4% of 140 pixels is 0.56, so there is no line yet.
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
	// Rounding down first turns 99.97 into 99.9, where the format alone would print 100.0.
	const double shown = std::floor(file.GetPercentCompleted() * 10) / 10; // only a complete file has 100
	DrawTextOnBar(dc, room, CFormat("%.1f%%") % shown);
}

} // namespace

void DrawDownloadBar(wxDC& dc, const wxRect& room, const CPartFile& file)
{
	const Colours& colours = GetColours();
	DrawFileBar(dc, room, file.size, [&](CBarShader& bar) {
		if (file.IsUnfinished()) {
			FillUnfinished(bar, file, colours);
		} else {
			bar.FillRange(0, file.size - 1, colours.complete);
		}
	});
	if (file.IsUnfinished()) {
		DrawDoneLine(dc, wxRect(room).Deflate(1), file, colours.complete);
	}
	if (CPreferences::ShowPercent) {
		DrawPercentage(dc, room, file);
	}
}
