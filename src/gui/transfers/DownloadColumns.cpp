/*
 * Defines the columns of the download list: title, width, a letter as key, text, order and, for
 * two of them, a drawing function. Text and order are often separate functions, because a text
 * such as "Unknown" or an empty one says nothing about where the row belongs. The sources and the
 * remaining time are also available as texts by themselves.
 */
#include "gui/transfers/DownloadColumns.h"

#include <limits>

#include <wx/datetime.h>
#include <wx/intl.h>

#include "data/SizeText.h"
#include "gui/clients/FileName.h"
#include "gui/clients/SpeedText.h"
#include "gui/mirror/PartFile.h"
#include "gui/transfers/DownloadBar.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

namespace {

template <auto Member>
wxString AsBytes(const CPartFile& file)
{
	return FormatByteCount(std::invoke(Member, file));
}

// Member may be a data member or a plain function such as GetLastReception, since std::invoke
// takes both. 0 means that no time is known, and is not shown as a date in 1970.
template <auto Member>
wxString AsTime(const CPartFile& file)
{
	const uint32_t seconds = std::invoke(Member, file);
	return seconds == 0 ? _("Unknown")
	                    : wxDateTime(static_cast<time_t>(seconds)).Format(_("%y/%m/%d %H:%M:%S"));
}

wxString GetPartNumber(const CPartFile& file)
{
	// Number 7 shows as 007. A complete download, or one that has no number yet, shows nothing.
	return file.IsPartFile() && file.partMetNumber != 0 ? (CFormat("%03d") % file.partMetNumber).GetString()
	                                                    : wxString();
}

/// Those that show none come last. A complete one remembers its own, which another download may have by now.
uint32_t GetPartNumberForOrder(const CPartFile& file)
{
	return file.IsPartFile() && file.partMetNumber != 0 ? file.partMetNumber
	                                                    : std::numeric_limits<uint32_t>::max();
}

wxString GetSpeed(const CPartFile& file)
{
	return file.transferringSourceCount == 0 ? wxString() : GetSpeedText(Kilobytes(file.speed));
}

/// Until something comes in, the daemon tells when the download was made.
uint32_t GetLastReception(const CPartFile& file)
{
	// 0 makes AsTime show "Unknown" and puts these before any real time in ascending order.
	return file.transferred == 0 ? 0 : file.lastReception;
}

void DrawProgress(CListCell& cell, const CPartFile& file)
{
	if (CPreferences::ShowProgressBar) {
		// Leaves one pixel free above and below, so that the bars of neighbouring rows don't
		// touch.
		DrawDownloadBar(cell.dc, wxRect(cell.room).Deflate(0, 1), file);
	}
}

/// Unknown is longer than any other time.
uint64_t GetRemainingForOrder(const CPartFile& file)
{
	return file.GetTimeRemaining().value_or(std::numeric_limits<uint64_t>::max());
}

} // namespace

// With 12 sources, 4 of them not current, 3 asked for other files and 2 sending, this gives
// "8/12+3 (2)". Parts that would be zero are left out, so 12 current sources alone give "12".
wxString GetSourcesText(const CPartFile& file)
{
	const int current = file.sourceCount - file.notCurrentSourceCount;
	wxString text = file.notCurrentSourceCount == 0 ? CFormat("%i") % file.sourceCount
	                                                : CFormat("%i/%i") % current % file.sourceCount;
	if (file.a4afSourceCount != 0) {
		text += CFormat("+%i") % file.a4afSourceCount;
	}
	if (file.transferringSourceCount != 0) {
		text += CFormat(" (%i)") % file.transferringSourceCount;
	}
	return text;
}

wxString GetRemainingText(const CPartFile& file)
{
	if (!file.IsUnfinished()) {
		return {};
	}
	const std::optional<uint64_t> seconds = file.GetTimeRemaining();
	// The sizes are unsigned: without min, a completed count above the size would wrap round to a
	// huge number instead of giving 0.
	const uint64_t bytes = file.size - std::min(file.size, file.completed);
	return (seconds ? FormatDuration(static_cast<uint32_t>(*seconds)) : _("Unknown")) + " (" +
	       FormatByteCount(bytes) + ")";
}

std::vector<CListColumn<CPartFile>> GetDownloadColumns()
{
	using F = CPartFile;
	// 8 days, 20 hours and 48 minutes are 766080 seconds, a sample with wide digits for the width
	// of the column.
	constexpr uint32_t USUAL_SECONDS = 8 * 86400 + 20 * 3600 + 48 * 60;
	const wxString bytes = GetUsualByteCount();
	const wxString time("88/88/88 88:88:88");
	// The letters are keys, and upper and lower case differ: "S" is the speed, "s" the status. The
	// constructor of CDownloadListCtrl names the same letters in its older layout, so a letter
	// changed here would no longer match there.
	return {
	    {_("Part"), wxString("000"), "a", GetPartNumber, By(GetPartNumberForOrder)},
	    {_("File Name"), 240, "N", [](const F& f) { return f.name; }, By(&F::name),
	        [](CListCell& cell, const F& f) {
		        DrawFileName(cell, f.name, f.GetUserRating(), f.HasComment());
	        }},
	    {_("Size"), bytes, "Z", AsBytes<&F::size>, By(&F::size)},
	    {_("Transferred"), bytes, "T", AsBytes<&F::transferred>, By(&F::transferred)},
	    {_("Completed"), bytes, "C", AsBytes<&F::completed>, By(&F::completed)},
	    {_("Speed"), GetSpeedText(8888.88), "S", GetSpeed, By(&F::speed)},
	    {_("Progress"), 140, "P", {}, By(&F::GetPercentCompleted), DrawProgress},
	    {_("Sources"), wxString("888/8888+88 (88)"), "u", GetSourcesText, By(&F::sourceCount)},
	    {_("Priority"), _("Auto [No]"), "p", &F::GetDownPriorityText, By(&F::downPriority)},
	    {_("Status"), _("Insufficient disk space"), "s", &F::GetStatusText, By(&F::GetStatusRank)},
	    {_("Time Remaining"), FormatDuration(USUAL_SECONDS) + " (" + FormatByteCount(88'888'888'888) + ")",
	        "r", GetRemainingText, By(GetRemainingForOrder)},
	    {_("Last Seen Complete"), time, "c", AsTime<&F::lastSeenComplete>, By(&F::lastSeenComplete)},
	    {_("Last Reception"), time, "R", AsTime<GetLastReception>, By(GetLastReception)},
	};
}
