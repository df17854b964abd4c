/*
 * Describes one search result: the source counts and download status at any level, and name, size,
 * hash and parent only beyond EC_DETAIL_UPDATE.
 */
#include "daemon/remote/ECSearchFileTag.h"

#include "daemon/servers/SearchFile.h"

CEC_SearchFile_Tag::CEC_SearchFile_Tag(const CSearchFile& file, ECDetailLevel detail, CECValueMap* known)
    : CECTag(EC_TAG_SEARCHFILE, file.GetECID())
{
	AddTagIfChanged(EC_TAG_PARTFILE_SOURCE_COUNT, file.GetSourceCount(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_SOURCE_COUNT_XFER, file.GetCompleteSourceCount(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_STATUS, static_cast<uint8_t>(file.GetDownloadStatus()), known);
	// What follows identifies the file, so a plain update does without it.
	if (detail == EC_DETAIL_UPDATE) {
		return;
	}
	AddTagIfChanged(EC_TAG_PARTFILE_NAME, file.GetFileName().GetPrintable(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_SIZE_FULL, file.GetFileSize(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_HASH, file.GetFileHash(), known);
	// A result without a parent gets no parent tag at all, rather than an id of 0.
	if (const CSearchFile* const parent = file.GetParent()) {
		AddTagIfChanged(EC_TAG_SEARCHFILE_PARENT, parent->GetECID(), known);
	}
}
