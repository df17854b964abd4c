// Sources who have us in their queue are asked by datagram whether they still do: that costs no connection.

#include "daemon/net/ClientUDPSocket.h"
#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Log.h"

void DownloadSide::UDPReaskForDownload()
{
	const Network& network = m_client.GetTransfers().network;
	if (m_reqfile == nullptr || m_aboutFile.isReaskPending || !m_client.GetUDPDest().IsValid() ||
	    m_client.IsConnected() || CanAskForSources() || m_reqfile->IsHashSetNeeded()) {
		return;
	}
	if (m_client.GetTransfers().downloadqueue->GetDownloadClientByDest(m_client.GetUDPDest()) != nullptr) {
		return; // another source has named that destination, too, and answers don't tell whom they are about
	}
	m_aboutFile.isReaskPending = true;
	CMemFile out;
	out.WriteHash(m_reqfile->GetFileHash());
	WriteOwnCopy(out, DescribeOwnCopy(), OwnCopy::VERSION);
	CPacket packet(out, OP_PELDAPROT, OP_REASKFILEPING);
	LOG_DEBUG(LogCategory::ClientUDP,
	    "Client UDP socket: send OP_REASKFILEPING to " + m_client.GetDest().GetHashCodeText());
	network.statistics.AddUpOverhead(Overhead::FileRequest, packet.GetPacketSize());
	network.clientudp->SendPacket(std::move(packet), m_client.GetUDPDest(), m_client.GetDatagramKey());
}

void DownloadSide::ProcessReaskAck(uint16_t rank, bool isQueueFull)
{
	m_aboutFile.isReaskPending = false;
	m_isRemoteQueueFull = isQueueFull;
	SetRemoteQueueRank(rank);
	m_aboutFile.lastAsked = m_client.GetTransfers().Now();
}
