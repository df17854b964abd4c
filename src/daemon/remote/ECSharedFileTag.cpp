/*
 * Describes a shared file, complete or still downloading, as an EC tag. The public constructor
 * makes a bare tag named by the file's ECID and then lets AddFile fill it. Classes that derive
 * from it can do the same under their own tag name and add more children. AddFile puts the values
 * that change while the daemon runs first and stops there for updates.
 */
#include "daemon/remote/ECSharedFileTag.h"

#include "daemon/files/PartMetFiles.h"
#include "daemon/remote/FileSurroundings.h"
#include "daemon/transfers/downloads/PartFile.h"

namespace {

/// The directory of a complete file, or the data file of a download.
CPath GetPlace(const CKnownFile& file)
{
	// The cast relies on IsPartFile() being true only for objects that really are a CPartFile.
	return file.IsPartFile() ? PartDataPath(static_cast<const CPartFile&>(file).GetPartMetPath())
	                         : file.GetFilePath();
}

} // namespace

CEC_SharedFile_Tag::CEC_SharedFile_Tag(
    const CKnownFile& file, const CFileSurroundings& surroundings, ECDetailLevel detail, CECValueMap* known)
    : CEC_SharedFile_Tag(EC_TAG_KNOWNFILE, file)
{
	AddFile(file, surroundings, detail, known);
}

CEC_SharedFile_Tag::CEC_SharedFile_Tag(ECTagName name, const CKnownFile& file) : CECTag(name, file.GetECID())
{
}

void CEC_SharedFile_Tag::AddFile(
    const CKnownFile& file, const CFileSurroundings& surroundings, ECDetailLevel detail, CECValueMap* known)
{
	// The most that can be added below: 13 values at each level and 7 more unless it is an update.
	// Adjust it when a tag is added.
	constexpr std::size_t COUNT = 20;
	ReserveChildren(COUNT);
	const CFileStatistic::Counts& session = file.GetStatistic().GetSession();
	const CFileStatistic::Counts& allTime = file.GetStatistic().GetAllTime();
	// The counts of this session are cut to 16 bits, so 65537 accepts go out as 1, while the
	// all-time counts below keep their own type.
	AddTagIfChanged(EC_TAG_KNOWNFILE_ACCEPT_COUNT, static_cast<uint16_t>(session.accepts), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_ACCEPT_COUNT_ALL, allTime.accepts, known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_REQ_COUNT, static_cast<uint16_t>(session.requests), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_REQ_COUNT_ALL, allTime.requests, known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_XFERRED, session.transferred, known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_XFERRED_ALL, allTime.transferred, known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_AICH_MASTERHASH, file.GetAICHMasterHash(), known);
	// One number carries both the level and whether it is automatic, so switching automatic on or
	// off counts as a change even if the level stays the same.
	AddTagIfChanged(EC_TAG_KNOWNFILE_PRIO,
	    file.GetUpPriority() + (file.IsAutoUpPriority() ? EC_AUTOMATIC_PRIORITY : 0), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_COMPLETE_SOURCES_LOW, file.GetCompleteSourcesLow(), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_COMPLETE_SOURCES_HIGH, file.GetCompleteSourcesHigh(), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_COMPLETE_SOURCES, file.GetCompleteSources(), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_SOURCE_COUNT, file.GetTotalSources(), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_ON_QUEUE, surroundings.GetWaitingCount(file), known);
	// What follows isn't compared at this level either, so a new name, comment or rating reaches
	// the remote control only through a request with another level.
	if (detail == EC_DETAIL_UPDATE) {
		return;
	}
	AddTagIfChanged(EC_TAG_PARTFILE_NAME, file.GetFileName().GetPrintable(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_HASH, file.GetFileHash(), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_FILENAME, GetPlace(file).GetPrintable(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_SIZE_FULL, file.GetFileSize(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_ED2K_LINK, surroundings.GetLink(file), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_COMMENT, file.GetFileComment(), known);
	AddTagIfChanged(EC_TAG_KNOWNFILE_RATING, file.GetFileRating(), known);
}
