/*
 * Extends the tag of a shared file by what concerns its download. Two checks against the map spare
 * work: one on the file's state guards the values shared with other files and the number of the
 * part file, the other on the count of source changes guards the lists built from all sources.
 * Status, counts and progress are compared one by one on each call. Without a map both checks
 * count as changed.
 */
#include "daemon/remote/ECPartFileTag.h"

#include <algorithm>

#include "daemon/files/PartMetFiles.h"
#include "daemon/remote/FileSurroundings.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"

CEC_PartFile_Tag::CEC_PartFile_Tag(
    const CPartFile& file, const CFileSurroundings& surroundings, ECDetailLevel detail, CECValueMap* known)
    : CEC_SharedFile_Tag(EC_TAG_PARTFILE, file)
{
	// UpdateState() is asked once and the answer kept, because the part file's number further down
	// depends on it too.
	const bool hasFileChanged = known == nullptr || known->UpdateState(surroundings.GetStateOf(file));
	if (hasFileChanged) {
		AddFile(file, surroundings, detail, known);
	}
	const auto addCount = [&](ECTagName name, std::size_t count) {
		AddTagIfChanged(name, static_cast<uint16_t>(count), known);
	};
	AddTagIfChanged(EC_TAG_PARTFILE_STATUS, static_cast<uint8_t>(file.GetStatus()), known);
	AddTagIfChanged(EC_TAG_PARTFILE_STOPPED, file.IsStopped() ? 1U : 0U, known);
	addCount(EC_TAG_PARTFILE_SOURCE_COUNT, file.GetSourceCount());
	addCount(EC_TAG_PARTFILE_SOURCE_COUNT_NOT_CURRENT, file.Sources().GetIdleCount());
	addCount(EC_TAG_PARTFILE_SOURCE_COUNT_XFER, file.Sources().GetSending().size());
	addCount(EC_TAG_PARTFILE_SOURCE_COUNT_A4AF, file.Sources().GetBusyElsewhere().size());
	// Sizes and speed are skipped only for a plain EC_DETAIL_UPDATE without a map, and then only
	// while no source is sending. With a map they are always compared, so a speed that has dropped
	// to 0 still gets through.
	if (file.Sources().GetSending().size() > 0 || detail != EC_DETAIL_UPDATE || known != nullptr) {
		AddTagIfChanged(EC_TAG_PARTFILE_SIZE_XFER, file.GetTransferred(), known);
		AddTagIfChanged(EC_TAG_PARTFILE_SIZE_DONE, file.GetCompletedSize(), known);
		// The rate is multiplied before the cast, which keeps its fraction: 1.5 becomes 1536, not
		// 1024.
		AddTagIfChanged(EC_TAG_PARTFILE_SPEED, static_cast<uint64_t>(file.GetRate() * 1024), known);
	}
	AddProgress(file, surroundings, known);
	// under this name, which no value has, stands whether it is worth while to look at all sources
	const bool haveSourcesChanged =
	    known == nullptr || known->Update(EC_TAG_PARTFILE, file.Sources().CountChanges());
	if (haveSourcesChanged) {
		AddComments(file, known);
	}
	if (detail != EC_DETAIL_UPDATE && hasFileChanged) {
		AddTagIfChanged(EC_TAG_PARTFILE_PARTMETID, GetPartMetNumber(file.GetPartMetPath()), known);
	}
	if (detail != EC_DETAIL_UPDATE && haveSourcesChanged) {
		AddOtherSources(file, known);
	}
}

void CEC_PartFile_Tag::AddProgress(
    const CPartFile& file, const CFileSurroundings& surroundings, CECValueMap* known)
{
	// One number carries both facts: EC_AUTOMATIC_PRIORITY is added to the priority when it is
	// chosen automatically, so a reader has to take it off again.
	AddTagIfChanged(EC_TAG_PARTFILE_PRIO,
	    file.GetDownPriority() + (file.IsAutoDownPriority() ? EC_AUTOMATIC_PRIORITY : 0), known);
	AddTagIfChanged(EC_TAG_PARTFILE_CAT, file.GetCategory(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_LAST_SEEN_COMP, file.GetLastSeenComplete(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_LAST_RECV, file.GetData().GetLastWriteTime(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_DOWNLOAD_ACTIVE, surroundings.GetActiveTime(file), known);
	AddTagIfChanged(EC_TAG_PARTFILE_AVAILABLE_PARTS,
	    static_cast<uint16_t>(file.Sources().GetAvailablePartCount()), known);
	AddTagIfChanged(EC_TAG_PARTFILE_LOST_CORRUPTION, file.GetParts().GetLostBytes(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_GAINED_COMPRESSION, file.GetGainDueToCompression(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_SAVED_ICH, file.GetParts().GetRescuedCount(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_A4AF_AUTO, file.IsAutoSwapA4AF() ? 1U : 0U, known);
}

/// Those of the sources that have given us some of the file come first, and the tag says how many they are.
void CEC_PartFile_Tag::AddComments(const CPartFile& file, CECValueMap* known)
{
	std::vector<SourceOpinion> opinions = file.Sources().GetOpinions();
	// stable_partition returns the range of those that failed the test, here the ones that gave
	// nothing, and keeps the order within both groups. With 5 opinions, 2 of them from givers,
	// strangers has 3 entries and the tag's value is 5 - 3 = 2.
	const auto strangers = std::ranges::stable_partition(opinions, &SourceOpinion::hasGiven);
	CECTag comments(EC_TAG_PARTFILE_COMMENTS, opinions.size() - strangers.size());
	// All four children have the same name, so only their order tells them apart: user, file name,
	// rating, comment. None may be left out, even if empty, or the following ones would shift.
	for (const SourceOpinion& each : opinions) {
		comments.AddTag(CECTag(EC_TAG_PARTFILE_COMMENTS, each.userName));
		comments.AddTag(CECTag(EC_TAG_PARTFILE_COMMENTS, each.fileName));
		comments.AddTag(CECTag(EC_TAG_PARTFILE_COMMENTS, each.said.rating));
		comments.AddTag(CECTag(EC_TAG_PARTFILE_COMMENTS, each.said.comment));
	}
	AddTag(std::move(comments), known);
}

void CEC_PartFile_Tag::AddOtherSources(const CPartFile& file, CECValueMap* known)
{
	CECTag others = CECEmptyTag(EC_TAG_PARTFILE_A4AF_SOURCES);
	for (const CClientRef& source : file.Sources().GetBusyElsewhere()) {
		others.AddTag(CECTag(EC_TAG_ECID, source->GetECID()));
	}
	// The list is handed over even when it is empty, so that sources which are no longer busy
	// elsewhere can disappear at the remote control.
	AddTag(std::move(others), known);
}
