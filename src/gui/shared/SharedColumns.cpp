/*
 * Builds the table of columns for the list of shared files. A row of it holds a title, a width or
 * a sample text for it, a letter, and the functions that turn a CKnownFile into text, into an
 * order and, for two columns, into a drawing. The helpers in front supply what a plain field
 * can't: combined texts, ranks that differ from what is shown, and the bar of parts.
 */
#include "gui/shared/SharedColumns.h"

#include <wx/intl.h>

#include "data/SizeText.h"
#include "gui/clients/FileBar.h"
#include "gui/clients/FileName.h"
#include "gui/mirror/KnownFile.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

wxString GetPlace(const CKnownFile& file)
{
	// The mark is translated, so the column sorts by GetPlaceRank instead of by this text.
	return file.IsPartFile() ? _("[PartFile]") : file.place;
}

/// Downloads come first.
wxString GetPlaceRank(const CKnownFile& file)
{
	return file.IsPartFile() ? wxString() : file.place;
}

/// The highest first.
int GetPriorityRank(const CKnownFile& file)
{
	// A priority of number 3 becomes -3 and one of number 2 becomes -2, so the greater comes
	// first. Very low gets 1, which is behind them all whatever its own number is.
	return file.upPriority == PRIORITY_VERY_LOW ? 1 : -static_cast<int>(file.upPriority);
}

/// Since the daemon's start, and ever.
template <auto Now, auto Ever>
wxString AsCounts(const CKnownFile& file)
{
	// Both parameters are pointers to members. With 3 requests now and 40 ever this gives "3
	// (40)".
	return CFormat("%u (%u)") % std::invoke(Now, file) % std::invoke(Ever, file);
}

wxString GetUploadedText(const CKnownFile& file)
{
	return FormatByteCount(file.uploaded) + " (" + FormatByteCount(file.allTimeUploaded) + ")";
}

/// Neighbouring parts of the same colour are filled together: large files have many thousand.
void FillParts(CBarShader& bar, const CKnownFile& file)
{
	const unsigned count = file.GetPartCount();
	const auto colourOf = [&file](unsigned part) {
		// The list of sources may be shorter than the number of parts; a part without an entry
		// counts as one without sources.
		return ColourOfMissing(part < file.partSources.size() ? file.partSources[part] : 0);
	};
	for (unsigned first = 0; first < count;) {
		const CVarkColour colour = colourOf(first);
		unsigned behind = first + 1;
		while (behind < count && colourOf(behind) == colour) {
			++behind;
		}
		// The range includes its last byte, hence the -1. The last part is mostly shorter than
		// PARTSIZE, so the end is held to the size of the file.
		bar.FillRange(first * PARTSIZE, std::min(behind * PARTSIZE, file.size) - 1, colour);
		first = behind;
	}
}

void DrawParts(CListCell& cell, const CKnownFile& file)
{
	DrawFileBar(cell.dc, wxRect(cell.room).Deflate(0, 1), file.size,
	    [&file](CBarShader& bar) { FillParts(bar, file); });
}

} // namespace

std::vector<CListColumn<CKnownFile>> GetSharedColumns()
{
	using F = CKnownFile;
	const wxString bytes = GetUsualByteCount();
	const wxString counts("88888 (8888888)");
	// Where a second order stands behind the drawing, the column can be sorted by either of its
	// two numbers: requests by this session's first, then by those of all time. The letters are
	// case-sensitive: "p" is the priority and "P" the parts.
	return {
	    {_("File Name"), 250, "N", [](const F& f) { return f.name; }, By(&F::name),
	        [](CListCell& cell, const F& f) { DrawFileName(cell, f.name, f.rating, !f.comment.empty()); }},
	    {_("Size"), bytes, "Z", [](const F& f) { return FormatByteCount(f.size); }, By(&F::size)},
	    {_("Type"), _("CD-Images"), "Y", &F::GetTypeText, By(&F::GetTypeRank)},
	    {_("Priority"), _("Auto [No]"), "p", &F::GetUpPriorityText, By(GetPriorityRank)},
	    {_("FileID"), wxString('8', 34), "I", [](const F& f) { return f.hash.Encode(); },
	        By(&F::GetHashStart)},
	    {_("Requests"), counts, "Q", AsCounts<&F::requests, &F::allTimeRequests>, By(&F::requests), nullptr,
	        By(&F::allTimeRequests)},
	    {_("Accepted Requests"), counts, "A", AsCounts<&F::accepts, &F::allTimeAccepts>, By(&F::accepts),
	        nullptr, By(&F::allTimeAccepts)},
	    {_("Transferred Data"), bytes + " (" + bytes + ")", "T", GetUploadedText, By(&F::uploaded), nullptr,
	        By(&F::allTimeUploaded)},
	    {_("Share Ratio"), wxString("888.88"), "R",
	        [](const F& f) { return wxString(CFormat("%.2f") % f.GetShareRatio()); }, By(&F::GetShareRatio)},
	    {_("Obtained Parts"), 120, "P", {}, nullptr, DrawParts},
	    {_("Complete Sources"), wxString("8888/8888"), "C",
	        [](const F& f) { return wxString(CFormat("%llu/%llu") % f.completeSources % f.totalSources); },
	        By(&F::totalSources), nullptr, By(&F::completeSources)},
	    {_("Directory Path"), 220, "D", GetPlace, By(GetPlaceRank)},
	};
}
