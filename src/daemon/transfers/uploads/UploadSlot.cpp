// What a peer asks for and gets while he has an upload slot.

#include "daemon/files/KnownFile.h"
#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientCredits.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSession.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

void UploadSide::StartSession()
{
	if (CClientTCPSocket* socket = m_client.GetSocket()) {
		(void)socket->TakeSentBytes(); // through an earlier slot
	}
	m_session = std::make_unique<UploadSession>(m_client, m_client.GetTransfers().Now());
}

void UploadSide::EndSession()
{
	const CTransfers& transfers = m_client.GetTransfers();
	m_uploadTime += transfers.Now() - m_session->GetStart();
	m_session.reset();
	SetUploadState(US_NONE);
	if (CClientTCPSocket* socket = m_client.GetSocket()) {
		transfers.network.throttler->RemoveFromStandardList(*socket);
		socket->ClearStandardQueue();
	}
}

void UploadSide::AddReqBlocks(const BlockRequest& request)
{
	if (m_uploadState != US_UPLOADING) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol,
		    "UploadClient: Client tried to add requested block when not in upload slot! Prevented requested "
		    "blocks from being added.");
		return;
	}
	for (const ByteRange& block : request.blocks) {
		LOG_DEBUG(LogCategory::Client, CFormat("Client requests File block %u-%u (%d bytes): %s") %
		                                   block.start % block.end % block.GetLength() %
		                                   m_client.GetUserDest().GetHashCodeText());
		m_session->AddBlock(request.file, block, m_client.GetTransfers().Now());
	}
	SendBlocks();
}

void UploadSide::SendBlockData()
{
	CUploadQueue& queue = *m_client.GetTransfers().uploadqueue;
	CountSentBytes();
	if (queue.CheckForTimeOver(m_client) || m_session->IsIdle(m_client.GetTransfers().Now())) {
		queue.TakeSlotAway(m_client);
		queue.AddClientToQueue(m_client);
	} else {
		SendBlocks();
	}
}

void UploadSide::CountSentBytes()
{
	const CTransfers& transfers = m_client.GetTransfers();
	const SentBytes sent = m_client.GetSocket()->TakeSentBytes();
	const uint64_t bytes = sent.completeFiles + sent.partFiles;
	m_transferredUp += bytes;
	if (m_client.GetCredits() != nullptr) {
		m_client.GetCredits()->AddUploaded(bytes);
	}
	m_session->CountSent(bytes, transfers.Now());
}

void UploadSide::SendBlocks()
{
	if (m_uploadState != US_UPLOADING || m_client.GetSocket() == nullptr) {
		return;
	}
	try {
		const wxString obstacle = m_session->SendBlocks();
		if (obstacle.empty()) {
			return;
		}
		LOG_DEBUG(LogCategory::Client,
		    CFormat("Client '%s' (%s) caused error while creating packet (%s) - disconnecting client") %
		        m_client.GetUserName() % m_client.GetUserDest().GetText() % obstacle);
	} catch (const CEOFException&) {
		AddLogLine(LogCategory::Client,
		    m_client.GetClientInfoText() + " requested file-data at an invalid position - disconnecting",
		    LOG_CRITICAL);
	} catch (const CSafeIOException& error) {
		AddLogLine(
		    LogCategory::Client, "IO failure while reading requested file: " + error.what(), LOG_CRITICAL);
	}
	m_client.GetTransfers().uploadqueue->TakeSlotAway(m_client);
}

uint32_t UploadSide::GetUploadDatarate() const
{
	return m_session ? m_session->GetRate() : 0;
}

float UploadSide::GetAverageUploadRate() const
{
	std::chrono::milliseconds time = m_uploadTime;
	if (m_session) {
		time += m_client.GetTransfers().Now() - m_session->GetStart();
	}
	return time.count() == 0 ? 0 : static_cast<float>(m_transferredUp) / static_cast<float>(time.count());
}
