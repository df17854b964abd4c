/*
 * Reads the downloads that earlier runs left in a folder. It first takes the folder for this
 * daemon and touches nothing in it if that fails. Then it lists the leftovers, loads each record
 * and looks for its data. Finally it reorders downloads of the same file, so that the one with the
 * most bytes comes first.
 */
#include "daemon/files/StoredDownloads.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <map>
#include <optional>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/FolderLock.h"
#include "daemon/files/PartMetFiles.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

/// Its record may tell of more than was copied with it.
uint64_t CountBytes(const StoredDownload& download)
{
	const uint64_t end = std::min(download.data.length, download.met.size);
	// Without a list of gaps nothing is known to be there, so the download counts as empty.
	uint64_t missing = download.met.gaps ? 0 : end;
	for (const ByteRange& gap : download.met.gaps.value_or(std::vector<ByteRange>())) {
		// Gap ends are inclusive, and what lies behind the data is cut off. With 1000 bytes of
		// data, a gap from 900 to 1499 counts as 100 missing, which leaves 900.
		missing += gap.start < end ? std::min(gap.end + 1, end) - gap.start : 0;
	}
	// Overlapping gaps could add up to more than the end, and the difference would wrap around.
	return end - std::min(missing, end);
}

/// Of two downloads of one file only the first goes on. The user may have put a friend's beside his own.
void PutFullestFirst(std::vector<StoredDownload>& downloads)
{
	std::map<CMD4Hash, StoredDownload*> known;
	for (StoredDownload& download : downloads) {
		// For a hash already in the map, emplace leaves the entry alone and returns it, so this is
		// the first place of that file.
		StoredDownload& first = *known.emplace(download.met.fileHash, &download).first->second;
		// On a tie the earlier name stays in front. Swapping exchanges the contents while the
		// places remain, so the pointers in the map stay valid.
		if (CountBytes(download) > CountBytes(first)) {
			std::swap(download, first);
		}
	}
}

} // namespace

StoredDownloads ReadStoredDownloads(const CPath& folder)
{
	LOG_DEBUG(LogCategory::DownloadQueue, CFormat(_("Loading temp files from %s.")) % folder.GetPrintable());
	StoredDownloads stored;
	if (!folder.DirExists()) {
		return stored;
	}
	if (!TakeDownloadFolder(folder)) {
		stored.isInUse = true;
		return stored;
	}
	stored.rests = ListEndedPartMets(folder);
	std::ranges::copy(ListUnbornPartMets(folder), std::back_inserter(stored.rests));
	const std::vector<CPath> records = ListPartMets(folder);
	std::size_t number = 0;
	for (const CPath& record : records) {
		// Set before the record is loaded, so that even an unreadable one tells the folder.
		stored.folder = record.GetPath();
		AddLogLine(CFormat(_("Loading PartFile %u of %u")) % ++number % records.size(), LOG_CONSOLE);
		std::optional<PartMet> met = LoadPartMet(record);
		// A record that can't be read must end up as Missing here, because the other branch
		// dereferences met.
		const FoundPartData data = met ? FindPartData(PartDataPath(record), *met) : FoundPartData();
		if (data.state == FoundPartData::State::Missing) {
			AddLogLine(CFormat(_("ERROR: Failed to load PartFile '%s'")) % record.GetPrintable(),
			    LOG_CRITICAL_CONSOLE);
		} else {
			stored.downloads.push_back({record, std::move(*met), data});
		}
	}
	PutFullestFirst(stored.downloads);
	return stored;
}
