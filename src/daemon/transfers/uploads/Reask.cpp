// A peer who waits for a file asks by datagram whether he still does.

#include "daemon/files/KnownFile.h"
#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/RequestedFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

constexpr std::size_t LAST_PLACES = 50; ///< of the queue, which others get
constexpr std::size_t QUEUE_UNIT = 100; ///< of the setting
constexpr std::size_t MOST_PLACES = 3;  ///< that one datagram keeps: thousands who have gone could share it

void Send(const CTransfers& transfers, const CI2PAddress& to, const CUpDownClient* client, CPacket packet)
{
	transfers.network.statistics.AddUpOverhead(Overhead::FileRequest, packet.GetPacketSize());
	transfers.network.clientudp->SendPacket(
	    std::move(packet), to, client != nullptr ? client->GetDatagramKey() : DatagramKey());
}

/// Whoever of them waits for the file, or null: some may only name his destination.
const CUpDownClient* FindAsker(const std::vector<CClientRef>& waiting, CKnownFile& file, const OwnCopy& copy)
{
	const CUpDownClient* asker = nullptr;
	for (const CClientRef& client : waiting) {
		UploadSide& upload = client->Upload();
		upload.SetLastUpRequest();
		if (upload.GetUploadFile() != nullptr &&
		    upload.GetUploadFile()->GetFileHash() == file.GetFileHash()) {
			upload.SetUploadFileID(&file); // it may be another object since somebody has renamed it
			upload.ProcessExtendedInfo(copy);
			asker = client.Get();
		}
	}
	return asker;
}

} // namespace

void OnReaskFilePing(CTransfers& transfers, const CI2PAddress& sender, CMemFile& in)
{
	const CMD4Hash hash = in.ReadHash();
	const OwnCopy copy = ReadOwnCopy(in, OwnCopy::VERSION);
	CKnownFile* file = transfers.sharedfiles->GetFileByID(hash);
	const std::vector<CClientRef> waiting = transfers.uploadqueue->GetWaitingClientsByDest(sender);
	if (file == nullptr && transfers.sharedfiles->IsLooking()) {
		return; // he comes over a stream, and is answered there when it has ended
	}
	if (file == nullptr) {
		Send(transfers, sender, waiting.empty() ? nullptr : waiting.front().Get(),
		    CPacket(OP_FILENOTFOUND, 0, OP_PELDAPROT));
		return;
	}
	if (waiting.empty()) {
		if (transfers.uploadqueue->GetWaitingCount() + LAST_PLACES >
		    CPreferences::QueueSizePref * QUEUE_UNIT) {
			Send(transfers, sender, nullptr, CPacket(OP_QUEUEFULL, 0, OP_PELDAPROT));
		}
		return;
	}
	if (waiting.size() > MOST_PLACES) {
		LOG_DEBUG(LogCategory::ClientUDP, "Client UDP socket; ReaskFilePing; not answered, so that he comes "
		                                  "over a stream: too many name his destination");
		return;
	}
	const CUpDownClient* client = FindAsker(waiting, *file, copy);
	if (client == nullptr) {
		LOG_DEBUG(LogCategory::ClientUDP, "Client UDP socket; ReaskFilePing; reqfile does not match");
		return;
	}
	if (client->Upload().place.wasSkipped || client->Upload().OwesComment(*file)) {
		LOG_DEBUG(LogCategory::ClientUDP, "Client UDP socket; ReaskFilePing; not answered, so that he comes "
		                                  "over a stream for his slot, or for our comment");
		return;
	}
	CMemFile answer;
	WritePartStatus(answer, GetPartStatus(*file));
	answer.WriteUInt16(client->Upload().GetUploadQueueRank());
	Send(transfers, sender, client, {answer, OP_PELDAPROT, OP_REASKACK});
}
