/*
 * Brings the mirrored peers up to date with an answer of the daemon. ProcessUpdate gives
 * TakeAnswer a function that fills one peer from one tag, in four groups that share no fields, so
 * their order is free. What a tag leaves out stays as it was. The exception is a peer's parts,
 * which are forgotten when their file is named.
 */
#include "gui/mirror/UpDownClientListRem.h"

#include "gui/mirror/TakeTag.h"

namespace {

/// A peer's parts belong to the file that is named beside them, or was named last.
void TakeParts(const CECTag& tag, ECTagName file, uint32_t& fileId, ECTagName name, PeerParts& parts)
{
	// This must come before the parts are read. Later it would wipe those that came in the same
	// tag, and without it the bits of the last file would be taken for the new one's. Until a
	// status is told, isKnown stays false.
	if (tag.AssignIfExist(file, fileId)) {
		parts = {};
	}
	if (const CECTag* const told = tag.GetTagByName(name)) {
		const auto bits = told->GetTagData();
		// A status without any bytes means that he has the whole file. A single byte 0x05 means
		// parts 0 and 2.
		parts = {.isKnown = true, .hasAll = bits.empty(), .bits = {bits.begin(), bits.end()}};
	}
}

void TakeIdentity(const CECTag& tag, CUpDownClient& client)
{
	tag.AssignIfExist(EC_TAG_CLIENT_NAME, client.userName);
	tag.AssignIfExist(EC_TAG_CLIENT_HASH, client.userHash);
	// A destination that can't be read is emptied by TakeDest, and the fields after it are still
	// taken.
	TakeDest(tag, EC_TAG_CLIENT_USER_DEST, client.userDest);
	TakeDest(tag, EC_TAG_CLIENT_UDP_DEST, client.udpDest);
	TakeDest(tag, EC_TAG_CLIENT_SERVER_DEST, client.serverDest);
	tag.AssignIfExist(EC_TAG_CLIENT_SERVER_NAME, client.serverName);
	tag.AssignIfExist(EC_TAG_CLIENT_FROM, client.origin);
	// The number is cast without a check, so the state may be one that the enumeration has no name
	// for.
	TakeCode(tag, EC_TAG_CLIENT_IDENT_STATE, client.identState);
	TakeCode(tag, EC_TAG_CLIENT_OBFUSCATION_STATUS, client.obfuscation);
	tag.AssignIfExist(EC_TAG_CLIENT_FRIEND_SLOT, client.hasFriendSlot);
}

void TakeProgram(const CECTag& tag, CUpDownClient& client)
{
	tag.AssignIfExist(EC_TAG_CLIENT_SOFTWARE, client.software);
	tag.AssignIfExist(EC_TAG_CLIENT_SOFT_VER_STR, client.versionText);
	tag.AssignIfExist(EC_TAG_CLIENT_VERSION, client.version);
	tag.AssignIfExist(EC_TAG_CLIENT_MOD_VERSION, client.modText);
	tag.AssignIfExist(EC_TAG_CLIENT_OS_INFO, client.osInfo);
	tag.AssignIfExist(EC_TAG_CLIENT_EXT_PROTOCOL, client.hasExtendedProtocol);
	tag.AssignIfExist(EC_TAG_CLIENT_DISABLE_VIEW_SHARED, client.hidesSharedFiles);
}

void TakeRemoteQueueRank(const CECTag& tag, CUpDownClient& client)
{
	// The flag follows the rank and changes only when a rank is told. The rank itself keeps
	// EC_QUEUE_FULL then, so look at the flag before showing it as a position.
	if (tag.AssignIfExist(EC_TAG_CLIENT_REMOTE_QUEUE_RANK, client.remoteQueueRank)) {
		client.isRemoteQueueFull = client.remoteQueueRank == EC_QUEUE_FULL;
	}
}

void TakeDownload(const CECTag& tag, CUpDownClient& client)
{
	TakeParts(tag, EC_TAG_CLIENT_REQUEST_FILE, client.requestFile, EC_TAG_CLIENT_PART_STATUS, client.parts);
	TakeCode(tag, EC_TAG_CLIENT_DOWNLOAD_STATE, client.downloadState);
	tag.AssignIfExist(EC_TAG_CLIENT_DOWN_SPEED, client.downSpeed);
	tag.AssignIfExist(EC_TAG_CLIENT_AVG_DOWN_RATE, client.averageDownSpeed);
	tag.AssignIfExist(EC_TAG_PARTFILE_SIZE_XFER, client.transferredDown);
	tag.AssignIfExist(EC_TAG_CLIENT_DOWNLOAD_TOTAL, client.downloadedTotal);
	TakeRemoteQueueRank(tag, client);
	tag.AssignIfExist(EC_TAG_CLIENT_OLD_REMOTE_QUEUE_RANK, client.oldRemoteQueueRank);
	tag.AssignIfExist(EC_TAG_CLIENT_REMOTE_FILENAME, client.remoteFileName);
	tag.AssignIfExist(EC_TAG_CLIENT_AVAILABLE_PARTS, client.availablePartCount);
	tag.AssignIfExist(EC_TAG_CLIENT_NEXT_REQUESTED_PART, client.downloadingPart);
	tag.AssignIfExist(EC_TAG_CLIENT_LAST_DOWNLOADING_PART, client.lastDownloadingPart);
}

void TakeUpload(const CECTag& tag, CUpDownClient& client)
{
	// The upload has its own file and parts. A new file here leaves those of the download alone.
	TakeParts(tag, EC_TAG_CLIENT_UPLOAD_FILE, client.uploadFile, EC_TAG_CLIENT_UPLOAD_PART_STATUS,
	    client.uploadParts);
	TakeCode(tag, EC_TAG_CLIENT_UPLOAD_STATE, client.uploadState);
	// In bytes a second, while downSpeed and both averages are in kB/s.
	tag.AssignIfExist(EC_TAG_CLIENT_UP_SPEED, client.upSpeed);
	tag.AssignIfExist(EC_TAG_CLIENT_AVG_UP_RATE, client.averageUpSpeed);
	tag.AssignIfExist(EC_TAG_CLIENT_UPLOADED, client.transferredUp);
	tag.AssignIfExist(EC_TAG_CLIENT_UPLOAD_TOTAL, client.uploadedTotal);
	tag.AssignIfExist(EC_TAG_CLIENT_WAITING_POSITION, client.queueRank);
	tag.AssignIfExist(EC_TAG_CLIENT_SCORE, client.score);
}

} // namespace

std::size_t CUpDownClientListRem::ProcessUpdate(const CECTag& clients, MirrorChanges& changes)
{
	return TakeAnswer(clients, changes.clients, EC_TAG_CLIENT, [](const CECTag& tag, CUpDownClient& client) {
		TakeIdentity(tag, client);
		TakeProgram(tag, client);
		TakeDownload(tag, client);
		TakeUpload(tag, client);
	});
}
