/*
 * Paints the parts of a file that a peer has as one coloured bar. GetColours picks the palette by
 * the 3D preference, and DrawFileBar gets a function that fills the bar range by range. Ranges are
 * in bytes and include their end, so each stops one byte before the next begins.
 */
#include "gui/clients/ClientBars.h"

#include <algorithm>

#include "gui/clients/FileBar.h"
#include "gui/mirror/PartFile.h"
#include "gui/mirror/UpDownClient.h"
#include "prefs/Preferences.h"

namespace {

struct Colours {
	CVarkColour complete; ///< we have the part already
	CVarkColour offered;
	CVarkColour missing; ///< the peer lacks it
	CVarkColour receiving{255, 208, 0};
	CVarkColour requested{255, 255, 100};
};

const Colours& GetColours()
{
	static const Colours FLAT{{0, 150, 0}, {0, 0, 0}, {224, 224, 224}};
	static const Colours SHADED{{0, 192, 0}, {104, 104, 104}, {240, 240, 240}};
	return CPreferences::Depth3D == 0 ? FLAT : SHADED;
}

// The first match wins: what the peer lacks is missing whatever we have, and a part that we have
// complete is never shown as received or requested.
CVarkColour GetPartColour(
    const CUpDownClient& source, const CPartFile& file, unsigned part, const Colours& colours)
{
	if (!source.parts.Has(part)) {
		return colours.missing;
	}
	if (file.gaps.IsComplete(part)) {
		return colours.complete;
	}
	if (source.downloadState == DS_DOWNLOADING && part == source.lastDownloadingPart) {
		return colours.receiving;
	}
	return part == source.downloadingPart ? colours.requested : colours.offered;
}

} // namespace

void DrawSourcePartsBar(wxDC& dc, const wxRect& room, const CUpDownClient& source, const CPartFile* file)
{
	const Colours& colours = GetColours();
	if (file == nullptr || !source.parts.isKnown || file->size == 0) {
		// With nothing to divide into parts, the bar is a single unit in one colour.
		DrawFileBar(dc, room, 1, [&](CBarShader& bar) { bar.FillRange(0, 1, colours.missing); });
		return;
	}
	DrawFileBar(dc, room, file->size, [&](CBarShader& bar) {
		const double brightness = file->IsStopped() ? 0.5 : 1;
		for (unsigned part = 0; part < file->GetPartCount(); ++part) {
			const uint64_t start = part * PARTSIZE;
			// The last part ends with the file: if parts had 10 bytes and the file 25, it would
			// cover 20 to 24.
			bar.FillRange(start, std::min(start + PARTSIZE, file->size) - 1,
			    GetPartColour(source, *file, part, colours).Blend(brightness));
		}
	});
}

void DrawUploadPartsBar(wxDC& dc, const wxRect& room, const CUpDownClient& peer, const CKnownFile& file)
{
	if (!peer.uploadParts.isKnown) {
		return;
	}
	const Colours& colours = GetColours();
	const unsigned count = file.GetPartCount();
	// This bar is measured in whole parts, so the last one is drawn at full length even when the
	// file ends inside it.
	DrawFileBar(dc, room, count * PARTSIZE, [&](CBarShader& bar) {
		for (unsigned part = 0; part < count; ++part) {
			bar.FillRange(part * PARTSIZE, (part + 1) * PARTSIZE - 1,
			    peer.uploadParts.Has(part) ? colours.offered : colours.missing);
		}
	});
}
