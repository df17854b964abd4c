// What sources answer, by datagram, when we ask them whether they still have us in their queue.

#include "daemon/transfers/downloads/DownloadMessages.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/PartStatus.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/MemFile.h"
#include "libs/common/Log.h"

// The answer names no file, so status and rank are taken to be about the file that we request from
// him now. Without one, both are dropped.
void OnReaskAck(CUpDownClient& client, CMemFile& in)
{
	const PartStatus status = ReadPartStatus(in);
	const uint16_t rank = in.ReadUInt16();
	if (const CPartFile* file = client.Download().GetRequestFile()) {
		client.Download().ProcessFileStatus(file->GetFileHash(), status, true);
		client.Download().ProcessReaskAck(rank, false);
	}
}

void OnFileNotFound(CUpDownClient& client, CMemFile& /*in*/)
{
	// This only logs. OnFileNotFound() below keeps him while he sends: it notes him as dead for
	// the file and returns before Leave().
	if (client.Download().GetDownloadState() == DS_DOWNLOADING) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol,
		    "UDP ANSWER FNF : " + client.GetUserName() +
		        " - did not remove client because of current download state");
	}
	if (CPartFile* file = client.Download().GetRequestFile()) {
		client.Download().OnFileNotFound(*file);
	}
}

void OnQueueFull(CUpDownClient& client, CMemFile& /*in*/)
{
	// Rank 0 goes with a full queue. The call also ends the pending reask and restarts the wait
	// until the next one.
	client.Download().ProcessReaskAck(0, true);
}
