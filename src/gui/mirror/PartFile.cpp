/*
 * Answers what the window asks about one download: its texts, its sort rank, its progress, and
 * whether a category view lists it. Everything is worked out from the fields at each call and
 * nothing is stored, so the fields may change at any time between calls. The stopped flag may be
 * set on finished files too, so the texts go through IsStopped, which leaves those out. Filtered
 * comments stay in the list and are skipped on reading.
 */
#include "gui/mirror/PartFile.h"

#include <algorithm>

#include <wx/intl.h>

#include "data/DataToText.h"
#include "data/SizeText.h"
#include "libs/common/Format.h"
#include "prefs/Preferences.h"

bool CPartFile::IsCancellable() const
{
	using enum PartFileStatus;
	return IsUnfinished() && status != WaitingForHash && status != Hashing;
}

bool CPartFile::HasComment() const
{
	return std::ranges::any_of(comments, [](const FileRatingEntry& entry) {
		return !entry.comment.empty() && !CPreferences::IsCommentFiltered(entry.comment);
	});
}

// Ratings of sources that have given us data count singly, those of all others are averaged into
// one more vote. With 5 and 4 from givers and 1 and 1 from strangers it is (5 + 4 + 1) / 3 = 3.33,
// which the cast cuts to 3.
uint8_t CPartFile::GetUserRating() const
{
	double sum = 0;
	double strangersSum = 0;
	unsigned count = 0;
	unsigned strangers = 0;
	for (const FileRatingEntry& entry : comments) {
		// A rating goes with its comment: when the filter hides the comment, the rating doesn't
		// count either.
		if (entry.rating != 0 && !CPreferences::IsCommentFiltered(entry.comment)) {
			(entry.hasGiven ? sum : strangersSum) += entry.rating;
			++(entry.hasGiven ? count : strangers);
		}
	}
	if (strangers > 0) {
		sum += strangersSum / strangers;
		++count;
	}
	return static_cast<uint8_t>(count == 0 ? 0 : sum / count);
}

double CPartFile::GetPercentCompleted() const
{
	// The cap keeps it at 100 if completed runs ahead of size, and an empty file is at 0 without a
	// division.
	return size == 0 ? 0 : static_cast<double>(std::min(completed, size)) * 100 / static_cast<double>(size);
}

std::optional<uint64_t> CPartFile::GetTimeRemaining() const
{
	if (speed == 0) {
		return std::nullopt;
	}
	// The case of nothing left comes first, as the unsigned difference would otherwise wrap to a
	// huge number.
	return completed >= size ? 0 : (size - completed) / speed;
}

bool CPartFile::IsPreviewable() const
{
	constexpr uint64_t NEEDED = 262'144; // the start that players look at
	return (type == FILETYPE_VIDEO || type == FILETYPE_AUDIO) && size >= NEEDED &&
	       gaps.IsComplete(0, NEEDED - 1);
}

wxString CPartFile::GetStatusText() const
{
	// Asked before the status, so a stopped file says so even when it is in error.
	if (IsStopped()) {
		return _("Stopped");
	}
	switch (status) {
	case PartFileStatus::WaitingForHash:
	case PartFileStatus::Hashing:
		return _("Hashing");
	case PartFileStatus::Error:
		return _("Erroneous");
	case PartFileStatus::Insufficient:
		return _("Insufficient disk space");
	case PartFileStatus::Paused:
		return _("Paused");
	case PartFileStatus::Completing:
		return _("Completing");
	case PartFileStatus::Complete:
		return _("Complete");
	case PartFileStatus::Allocating:
		return _("Allocating");
	default:
		return transferringSourceCount > 0 ? _("Downloading") : _("Waiting");
	}
}

int CPartFile::GetStatusRank() const
{
	switch (status) {
	case PartFileStatus::Paused:
		return 2;
	case PartFileStatus::WaitingForHash:
	case PartFileStatus::Hashing:
		return 3;
	case PartFileStatus::Completing:
		return 4;
	case PartFileStatus::Complete:
		return 5;
	case PartFileStatus::Error:
		return 6;
	// Allocating and Insufficient have no rank of their own and sort with the files that download
	// (0) or wait (1).
	default:
		return transferringSourceCount > 0 ? 0 : 1;
	}
}

wxString CPartFile::GetDownPriorityText() const
{
	return PriorityToStr(downPriority, isAutoDownPriority);
}

wxString CPartFile::GetPartMetName() const
{
	return CFormat("%03u.part.met") % partMetNumber;
}

wxString CPartFile::GetInfoSummary() const
{
	wxString text = CKnownFile::GetInfoSummary();
	if (IsPartFile()) {
		text += CFormat("%s: %s (%.2f%%)\n%s: %u\n") % _("Downloaded") % FormatByteCount(completed) %
		        GetPercentCompleted() % _("Sources") % sourceCount;
	}
	return text + _("Status") + ": " + GetStatusText() + "\n";
}

bool CPartFile::IsShownInCategory(unsigned tab, AllCategoryFilter filter) const
{
	if (tab > 0 && tab != category) {
		return false;
	}
	const bool isActive = status == PartFileStatus::Ready || status == PartFileStatus::Empty;
	switch (filter) {
	case AllCategoryFilter::All:
		return true;
	case AllCategoryFilter::AllOthers:
		// A tab above 0 has passed the test at the top, so the file belongs there; the view of all
		// keeps just the files without a category.
		return tab > 0 || category == 0;
	case AllCategoryFilter::Incomplete:
		return IsPartFile();
	case AllCategoryFilter::Completed:
		return !IsPartFile();
	case AllCategoryFilter::Waiting:
		return isActive && transferringSourceCount == 0;
	case AllCategoryFilter::Downloading:
		return isActive && transferringSourceCount > 0;
	case AllCategoryFilter::Erroneous:
		return status == PartFileStatus::Error;
	case AllCategoryFilter::Paused:
		return IsPaused();
	case AllCategoryFilter::Stopped:
		return IsStopped();
	case AllCategoryFilter::Video:
		return type == FILETYPE_VIDEO;
	case AllCategoryFilter::Audio:
		return type == FILETYPE_AUDIO;
	case AllCategoryFilter::Archive:
		return type == FILETYPE_ARCHIVE;
	case AllCategoryFilter::CDImages:
		return type == FILETYPE_CDIMAGE;
	case AllCategoryFilter::Pictures:
		return type == FILETYPE_IMAGE;
	case AllCategoryFilter::Text:
		return type == FILETYPE_DOCUMENT;
	case AllCategoryFilter::Active:
		return !isStopped && status != PartFileStatus::Paused;
	}
	return true;
}
