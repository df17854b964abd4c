// A source answers single questions, has us wait, gives us a slot, and sends file data.

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadMessages.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/MemFile.h"
#include "data/Tag.h"
#include "libs/common/Exceptions.h"

void OnFileReqAnsNoFile(CUpDownClient& client, CMemFile& in)
{
	const CMD4Hash hash = ReadOnlyHash(in, "Invalid OP_FILEREQUEST packet size");
	// Looked up among all downloads, because he may answer about a file that we no longer request
	// from him. OnFileNotFound() tells the two cases apart; an unknown hash is ignored.
	if (CPartFile* file = client.GetTransfers().downloadqueue->GetFileByID(hash)) {
		client.Download().OnFileNotFound(*file);
	}
}

void OnFileStatus(CUpDownClient& client, CMemFile& in)
{
	const CMD4Hash file = in.ReadHash();
	const PartStatus status = ReadPartStatus(in);
	client.Download().ProcessFileStatus(file, status);
}

void OnReqFileNameAnswer(CUpDownClient& client, CMemFile& in)
{
	const CMD4Hash file = in.ReadHash();
	// Whether he supports Unicode decides how the bytes of the name are read.
	const wxString name = ReadFileName(in, client.GetInfo().unicodeSupport);
	client.Download().ProcessFileInfo(file, name);
}

void OnHashSetAnswer(CUpDownClient& client, CMemFile& in)
{
	client.Download().ProcessHashSet(ReadHashSet(in));
}

// --- Our place in his queue

void OnQueueRank(CUpDownClient& client, CMemFile& in)
{
	// The message has 32 bits for the rank, but we keep 16: only the lower half counts.
	client.Download().SetRemoteQueueRank(static_cast<uint16_t>(in.ReadUInt32()));
}

void OnQueueRanking(CUpDownClient& client, CMemFile& in)
{
	constexpr uint64_t SIZE = 12; ///< most of it means nothing
	// Checked before anything changes, so a message of another size leaves rank and queue state as
	// they were. Of the 12 bytes only the first two are read.
	if (in.GetLength() != SIZE) {
		throw CInvalidPacket("Invalid size (OP_QUEUERANKING)");
	}
	// Whoever gives us a rank has us in his queue. If the flag stayed set, CSourceRound could drop
	// him as full when the file has many sources.
	client.Download().SetRemoteQueueFull(false);
	client.Download().SetRemoteQueueRank(in.ReadUInt16());
}

void OnTaggedQueueRank(CUpDownClient& client, CMemFile& in)
{
	(void)in.ReadUInt8(); // the number of tags: only the first one counts
	// The value is taken as an integer, whatever the tag is called, and cut to 16 bits.
	client.Download().SetRemoteQueueRank(static_cast<uint16_t>(in.ReadTag(true).GetInt()));
}

// --- Our slot

void OnAcceptUploadReq(CUpDownClient& client, CMemFile& /*in*/)
{
	client.Download().OnSlot();
}

void OnOutOfPartReqs(CUpDownClient& client, CMemFile& /*in*/)
{
	client.Download().OnSlotEnd();
}

void OnSendingPart(CUpDownClient& client, CMemFile& in)
{
	// Plain and packed blocks differ only in how they are read; from OnFileData() on, both take
	// the same way.
	client.Download().OnFileData(ReadPlainData(in));
}

void OnCompressedPart(CUpDownClient& client, CMemFile& in)
{
	client.Download().OnFileData(ReadPackedData(in));
}
