/*
 * Applies the daemon's update answers to the mirrored files and finds out which downloads have
 * just ended. ProcessUpdate passes each file tag to TakeFile and, for a download, on to
 * TakeDownload; a value without a tag stays as it was. The size has to be taken first, as part
 * counts and range checks rest on it, and the decoders carry state from one answer to the next.
 * UpdateDownloads then brings m_downloads, which FindDownload reads, in line with the touched ids.
 */
#include "gui/mirror/KnownFilesRem.h"

#include <algorithm>

#include "data/CodeTexts.h"
#include "gui/mirror/TakeTag.h"
#include "libs/common/Format.h"
#include "libs/ec/cpp/ECBody.h"

namespace {

std::unique_ptr<CKnownFile> MakeFile(const CECTag& tag)
{
	if (tag.GetTagName() == EC_TAG_PARTFILE) {
		return std::make_unique<CPartFile>();
	}
	return std::make_unique<CKnownFile>();
}

/// Leaves the old one when there is no such priority.
void TakePriority(const CECTag& tag, ECTagName name, FilePriority& priority, bool& isAutomatic)
{
	// PRIORITY_AUTO stands for a missing tag here; the second branch excludes it, so nothing
	// changes.
	uint64_t value = PRIORITY_AUTO;
	tag.AssignIfExist(name, value);
	// Automatic priorities come shifted up: EC_AUTOMATIC_PRIORITY + PRIORITY_HIGH gives
	// PRIORITY_HIGH with isAutomatic set. The first test keeps the unsigned subtraction from
	// wrapping.
	if (value >= EC_AUTOMATIC_PRIORITY && value - EC_AUTOMATIC_PRIORITY <= PRIORITY_HIGH) {
		priority = static_cast<FilePriority>(value - EC_AUTOMATIC_PRIORITY);
		isAutomatic = true;
	} else if (value <= PRIORITY_RELEASE && value != PRIORITY_AUTO) {
		priority = static_cast<FilePriority>(value);
		isAutomatic = false;
	}
}

void TakeSize(const CECTag& tag, CKnownFile& file)
{
	// Checked in a local variable, so that file.size keeps its old value when the new one is
	// refused.
	uint64_t size = file.size;
	tag.AssignIfExist(EC_TAG_PARTFILE_SIZE_FULL, size);
	if (size > MAX_FILE_SIZE) {
		throw CInvalidPacket(CFormat("a file of %u bytes") % size);
	}
	file.size = size;
}

uint8_t ReadRating(const CECTag& tag)
{
	// Capped before the cast, as 256 would otherwise become 0.
	return static_cast<uint8_t>(std::min<uint64_t>(tag.GetInt(), BEST_RATING));
}

void TakeFile(const CECTag& tag, CKnownFile& file)
{
	tag.AssignIfExist(EC_TAG_PARTFILE_HASH, file.hash);
	if (const CECTag* const name = tag.GetTagByName(EC_TAG_PARTFILE_NAME)) {
		// SetName also derives the file type, so the name can't be assigned like the other fields.
		file.SetName(name->GetStringData());
	}
	TakeSize(tag, file);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_FILENAME, file.place);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_AICH_MASTERHASH, file.aichHash);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_COMMENT, file.comment);
	if (const CECTag* const rating = tag.GetTagByName(EC_TAG_KNOWNFILE_RATING)) {
		file.rating = ReadRating(*rating);
	}
	TakePriority(tag, EC_TAG_KNOWNFILE_PRIO, file.upPriority, file.isAutoUpPriority);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_REQ_COUNT, file.requests);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_REQ_COUNT_ALL, file.allTimeRequests);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_ACCEPT_COUNT, file.accepts);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_ACCEPT_COUNT_ALL, file.allTimeAccepts);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_XFERRED, file.uploaded);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_XFERRED_ALL, file.allTimeUploaded);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_ON_QUEUE, file.onQueue);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_SOURCE_COUNT, file.totalSources);
	tag.AssignIfExist(EC_TAG_KNOWNFILE_COMPLETE_SOURCES, file.completeSources);
}

void TakeCounts(const CECTag& tag, CPartFile& file)
{
	tag.AssignIfExist(EC_TAG_PARTFILE_SIZE_DONE, file.completed);
	tag.AssignIfExist(EC_TAG_PARTFILE_SIZE_XFER, file.transferred);
	tag.AssignIfExist(EC_TAG_PARTFILE_SPEED, file.speed);
	tag.AssignIfExist(EC_TAG_PARTFILE_LOST_CORRUPTION, file.lostByCorruption);
	tag.AssignIfExist(EC_TAG_PARTFILE_GAINED_COMPRESSION, file.gainedByCompression);
	tag.AssignIfExist(EC_TAG_PARTFILE_SAVED_ICH, file.partsSavedByICH);
	tag.AssignIfExist(EC_TAG_PARTFILE_SOURCE_COUNT, file.sourceCount);
	tag.AssignIfExist(EC_TAG_PARTFILE_SOURCE_COUNT_XFER, file.transferringSourceCount);
	tag.AssignIfExist(EC_TAG_PARTFILE_SOURCE_COUNT_NOT_CURRENT, file.notCurrentSourceCount);
	tag.AssignIfExist(EC_TAG_PARTFILE_SOURCE_COUNT_A4AF, file.a4afSourceCount);
	tag.AssignIfExist(EC_TAG_PARTFILE_AVAILABLE_PARTS, file.availablePartCount);
}

void TakeState(const CECTag& tag, CPartFile& file)
{
	TakeCode(tag, EC_TAG_PARTFILE_STATUS, file.status);
	tag.AssignIfExist(EC_TAG_PARTFILE_STOPPED, file.isStopped);
	tag.AssignIfExist(EC_TAG_PARTFILE_SHARED, file.isShared);
	TakePriority(tag, EC_TAG_PARTFILE_PRIO, file.downPriority, file.isAutoDownPriority);
	tag.AssignIfExist(EC_TAG_PARTFILE_A4AF_AUTO, file.isA4AFAuto);
	tag.AssignIfExist(EC_TAG_PARTFILE_CAT, file.category);
	tag.AssignIfExist(EC_TAG_PARTFILE_LAST_SEEN_COMP, file.lastSeenComplete);
	tag.AssignIfExist(EC_TAG_PARTFILE_LAST_RECV, file.lastReception);
	tag.AssignIfExist(EC_TAG_PARTFILE_DOWNLOAD_ACTIVE, file.activeTime);
	tag.AssignIfExist(EC_TAG_PARTFILE_PARTMETID, file.partMetNumber);
}

/// Tells only names whose count has changed. A name that nobody uses any longer has the count 0.
void TakeSourceNames(const CECTag& names, CPartFile& file)
{
	for (const CECTag& entry : names.GetChildren()) {
		const auto number = static_cast<uint32_t>(entry.GetInt());
		const auto count = entry.AssignIfExist<uint32_t>(EC_TAG_PARTFILE_SOURCE_NAMES_CHANGED);
		if (count == 0) {
			file.sourceNames.erase(number);
			continue;
		}
		// Creates the entry for a new number. A known one keeps its name when only a count comes.
		CPartFile::SourceName& name = file.sourceNames[number];
		name.count = count;
		entry.AssignIfExist(EC_TAG_PARTFILE_SOURCE_NAMES, name.name);
	}
}

/// Four tags make an entry.
void TakeComments(const CECTag& comments, CPartFile& file)
{
	constexpr std::size_t TAGS = 4;
	const std::vector<CECTag>& tags = comments.GetChildren();
	file.comments.clear();
	// An incomplete group at the end is dropped: of 9 tags, the groups at 0 and 4 are taken, and
	// the ninth is left out, as 8 + 4 > 9.
	for (std::size_t i = 0; i + TAGS <= tags.size(); i += TAGS) {
		// The size is read before the entry is added, so it is the entry's index: when the list
		// tag's own number is 2, hasGiven is true for the first two comments only.
		file.comments.push_back({.userName = tags[i].GetStringData(),
		    .fileName = tags[i + 1].GetStringData(),
		    .rating = ReadRating(tags[i + 2]),
		    .comment = tags[i + 3].GetStringData(),
		    .hasGiven = file.comments.size() < comments.GetInt()});
	}
}

/// What the status of its parts takes, once it is decoded.
std::size_t GetStatusSize(const CECTag& tag, const CKnownFile& file)
{
	// Added up before anything is decoded, so that ProcessUpdate can refuse a small tag that would
	// unfold to a huge status.
	std::size_t size = 0;
	for (const ECTagName name :
	    {EC_TAG_PARTFILE_PART_STATUS, EC_TAG_PARTFILE_GAP_STATUS, EC_TAG_PARTFILE_REQ_STATUS}) {
		if (const CECTag* const status = tag.GetTagByName(name)) {
			size += file.GetPartCount() + RLE_Data::GetDecodedLength(status->GetTagData());
		}
	}
	return size;
}

std::vector<ByteRange> ToRanges(const std::vector<uint64_t>& values, uint64_t fileSize)
{
	std::vector<ByteRange> ranges;
	// Each pair is a first and a last byte, both inclusive. With fileSize 100, {0, 9, 50, 100}
	// gives only 0 to 9, since byte 100 lies past the end. A reversed pair or a single value left
	// over is dropped too.
	for (std::size_t i = 0; i + 1 < values.size(); i += 2) {
		if (values[i] <= values[i + 1] && values[i + 1] < fileSize) {
			ranges.push_back({.start = values[i], .end = values[i + 1]});
		}
	}
	return ranges;
}

void TakeProgress(const CECTag& tag, CPartFile& file, PartFileEncoderData& decoder)
{
	// The old gaps don't fit another size, so the list starts again; a gap status in the same tag
	// then replaces it below.
	if (tag.GetTagByName(EC_TAG_PARTFILE_SIZE_FULL) != nullptr) {
		file.gaps.Init(file.size, true);
	}
	if (const CECTag* const gaps = tag.GetTagByName(EC_TAG_PARTFILE_GAP_STATUS)) {
		// Decoding yields all gaps, not just the changed ones, so the list is rebuilt from
		// nothing.
		const std::vector<ByteRange> ranges = ToRanges(decoder.DecodeGaps(*gaps), file.size);
		file.gaps.Init(file.size, false);
		for (const ByteRange& gap : ranges) {
			file.gaps.AddGap(gap.start, gap.end);
		}
	}
	if (const CECTag* const requests = tag.GetTagByName(EC_TAG_PARTFILE_REQ_STATUS)) {
		file.requestedBlocks = ToRanges(decoder.DecodeReqs(*requests), file.size);
	}
}

void TakeDownload(const CECTag& tag, CPartFile& file, PartFileEncoderData& decoder)
{
	TakeState(tag, file);
	TakeCounts(tag, file);
	TakeProgress(tag, file, decoder);
	if (const CECTag* const names = tag.GetTagByName(EC_TAG_PARTFILE_SOURCE_NAMES)) {
		TakeSourceNames(*names, file);
	}
	if (const CECTag* const comments = tag.GetTagByName(EC_TAG_PARTFILE_COMMENTS)) {
		TakeComments(*comments, file);
	}
	if (const CECTag* const sources = tag.GetTagByName(EC_TAG_PARTFILE_A4AF_SOURCES)) {
		file.a4afSources.clear();
		for (const CECTag& source : sources->GetChildren()) {
			file.a4afSources.push_back(static_cast<uint32_t>(source.GetInt()));
		}
	}
}

} // namespace

const CPartFile* CKnownFilesRem::FindDownload(uint64_t id) const
{
	// Looks only among downloads, so the id of a file that is merely shared gives null.
	const auto found = m_downloads.find(id);
	return found == m_downloads.end() ? nullptr : found->second.file;
}

CKnownFilesRem::Totals CKnownFilesRem::GetTotals() const
{
	Totals totals;
	for (const CKnownFile& file : GetAll()) {
		totals.requests += file.requests;
		totals.accepts += file.accepts;
		totals.uploaded += file.uploaded;
	}
	return totals;
}

std::size_t CKnownFilesRem::ProcessUpdate(const CECTag& answer, MirrorChanges& changes)
{
	// All files of one answer share this room. If it were 1000 bytes, a file that takes 600 would
	// leave 400, and a next one that needs 500 would be refused.
	std::size_t room = MAX_FRAME_BODY; // for what a short answer may unfold to
	const std::size_t newCount = TakeAnswer(
	    answer, changes.files,
	    [](uint16_t name) { return name == EC_TAG_PARTFILE || name == EC_TAG_KNOWNFILE; },
	    [this](const CECTag& tag) {
		    m_decoders.erase(tag.GetInt()); // the first status of a file isn't a difference
		    return MakeFile(tag);
	    },
	    [this, &room](const CECTag& tag, CKnownFile& file) {
		    // Has to come first, as the status sizes and the decoding below depend on the file's
		    // size.
		    TakeFile(tag, file);
		    const std::size_t size = GetStatusSize(tag, file);
		    if (size > room) {
			    throw CInvalidPacket(CFormat("%u bytes of status") % size);
		    }
		    room -= size;
		    if (const CECTag* const parts = tag.GetTagByName(EC_TAG_PARTFILE_PART_STATUS)) {
			    file.partSources = m_decoders[file.id].DecodeParts(*parts);
			    file.partSources.resize(file.GetPartCount()); // whatever a damaged answer says
		    }
		    if (file.IsCPartFile()) {
			    TakeDownload(tag, static_cast<CPartFile&>(file), m_decoders[file.id]);
		    }
	    });
	changes.endedDownloads = UpdateDownloads(changes.files);
	return newCount;
}

void CKnownFilesRem::EndAnew(MirrorChanges::Ids& touched)
{
	// The base class settles which files are gone. Their entries must then leave m_downloads, or
	// the pointers in it would outlive the files.
	CRemoteContainer::EndAnew(touched);
	UpdateDownloads(touched);
}

CKnownFilesRem::End CKnownFilesRem::GetEnd(const CPartFile& file)
{
	// Tested first, so completion wins over a failure. UpdateDownloads compares these results with
	// >, so the enumerators must keep their order.
	if (file.status == PartFileStatus::Complete) {
		return End::Complete;
	}
	return file.HasFailedToComplete() ? End::Failed : End::None;
}

/// Also those that have ended while the connection was broken; but not what had ended before we first heard
/// of it. A failure counts once, however often the daemon tries again.
MirrorChanges::Ids CKnownFilesRem::UpdateDownloads(const MirrorChanges::Ids& touched)
{
	MirrorChanges::Ids ended;
	for (const uint64_t id : touched) {
		const CKnownFile* const file = Find(id);
		// A decoder goes only with its file: a download that has become a shared file loses its
		// entry in m_downloads, but not its decoder.
		if (file == nullptr) {
			m_decoders.erase(id);
		}
		if (file == nullptr || !file->IsCPartFile()) {
			m_downloads.erase(id);
			continue;
		}
		const auto& partFile = static_cast<const CPartFile&>(*file);
		const End end = GetEnd(partFile);
		// A new id is stored with its present end, so the comparison below finds nothing to tell;
		// a known id keeps the end that was told.
		Download& download = m_downloads.try_emplace(id, Download{.end = end}).first->second;
		download.file = &partFile;
		// From None to Failed is told. A later None and a second Failed aren't, as the stored end
		// never goes back, but Complete still is, being greater than Failed.
		if (end > download.end) {
			download.end = end;
			ended.push_back(id);
		}
	}
	return ended;
}
