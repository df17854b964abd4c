/*
 * Hands a datagram from a peer to the upload or the download side by its opcode. A question about
 * a file may come from anybody, while an answer counts only from a client whom the download queue
 * knows at that destination.
 */
#include "daemon/transfers/peers/Datagrams.h"

#include "daemon/net/Accounts.h"
#include "daemon/net/Network.h"
#include "daemon/net/ReceivedDatagram.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadMessages.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "data/DataToText.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace {

using Handler = void (*)(CUpDownClient& source, CMemFile& in);

/// Null for a datagram that isn't an answer.
Handler FindAnswer(uint8_t opcode)
{
	switch (opcode) {
	case OP_REASKACK:
		return OnReaskAck;
	case OP_FILENOTFOUND:
		return OnFileNotFound;
	case OP_QUEUEFULL:
		return OnQueueFull;
	default:
		return nullptr;
	}
}

} // namespace

void HandleDatagram(CTransfers& transfers, const ReceivedDatagram& datagram)
{
	// The caller must pass at least a whole header, since the opcode is read and the header cut
	// off without a look at the length.
	const uint8_t opcode = datagram.bytes[1];
	CMemFile in(datagram.bytes.subspan(CPacket::UDP_HEADER_SIZE));
	LOG_DEBUG(LogCategory::ClientUDP, "Client UDP socket: " + ED2KOpcodeToString(opcode));
	transfers.network.statistics.AddDownOverhead(
	    Overhead::FileRequest, static_cast<uint32_t>(in.GetLength()));
	if (opcode == OP_REASKFILEPING) {
		// Strangers may ask, so the account of the sender decides first whether he gets an answer.
		if (transfers.network.accounts->Admit(datagram.sender, platform::MonotonicNow())) {
			OnReaskFilePing(transfers, datagram.sender, in);
		}
	} else if (const Handler handle = FindAnswer(opcode)) {
		// Answers from unknown senders are dropped silently, as are unknown opcodes.
		if (CUpDownClient* source = transfers.downloadqueue->GetDownloadClientByDest(datagram.sender)) {
			handle(*source, in);
		}
	}
}
