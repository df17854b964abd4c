#include "gui/clients/ClientBars.h"

#include <algorithm>
#include <functional>

#include <wx/dc.h>

#include "gui/mirror/PartFile.h"
#include "gui/mirror/UpDownClient.h"
#include "gui/widgets/BarShader.h"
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

/// A frame, and a bar of this many bytes inside it, which the function fills.
void DrawBar(
    wxDC& dc, const wxRect& room, uint64_t size, const std::function<void(CBarShader&, const Colours&)>& fill)
{
	const wxRect inner = wxRect(room).Deflate(1);
	if (inner.width < 1 || inner.height < 1) {
		return;
	}
	static CBarShader bar; // for all rows, one after the other
	bar.SetHeight(inner.height);
	bar.SetWidth(inner.width);
	bar.SetFileSize(size);
	bar.Set3DDepth(CPreferences::Depth3D);
	fill(bar, GetColours());
	bar.Draw(dc, inner.x, inner.y, CPreferences::Depth3D == 0);
	DrawBarFrame(dc, room);
}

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
	if (file == nullptr || !source.parts.isKnown || file->size == 0) {
		DrawBar(dc, room, 1,
		    [](CBarShader& bar, const Colours& colours) { bar.FillRange(0, 1, colours.missing); });
		return;
	}
	DrawBar(dc, room, file->size, [&](CBarShader& bar, const Colours& colours) {
		const double brightness = file->IsStopped() ? 0.5 : 1;
		for (unsigned part = 0; part < file->GetPartCount(); ++part) {
			const uint64_t start = part * PARTSIZE;
			bar.FillRange(start, std::min(start + PARTSIZE, file->size) - 1,
			    GetPartColour(source, *file, part, colours).Blend(brightness));
		}
	});
}

void DrawUploadPartsBar(wxDC& dc, const wxRect& room, const CUpDownClient& peer, const CKnownFile& file)
{
	if (!peer.uploadParts.isKnown || file.size == 0) {
		return;
	}
	const unsigned count = file.GetPartCount();
	DrawBar(dc, room, count * PARTSIZE, [&](CBarShader& bar, const Colours& colours) {
		for (unsigned part = 0; part < count; ++part) {
			bar.FillRange(part * PARTSIZE, (part + 1) * PARTSIZE - 1,
			    peer.uploadParts.Has(part) ? colours.offered : colours.missing);
		}
	});
}
