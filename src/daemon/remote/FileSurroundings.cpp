/*
 * Gathers in the constructor what replies tell of files but the files don't hold: our own address
 * for links, and how many peers wait for each file. One walk over the clients serves all files of
 * a reply, and the getters only look things up. Later changes of the network or the queue don't
 * show in an object that exists already.
 */
#include "daemon/remote/FileSurroundings.h"

#include "daemon/files/KnownFile.h"
#include "daemon/net/Network.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadSide.h"

CFileSurroundings::CFileSurroundings(const CTransfers& transfers, ActiveTimes activeTimes)
    : m_isRoughTimeEnough(activeTimes == ActiveTimes::Rough && transfers.IsConnected())
{
	const OwnNode& own = transfers.network.own;
	m_self.isReachable = transfers.servers.serverconnect->IsConnected() && own.clientId != 0;
	m_self.destination = own.streamDest.GetText();
	// While nobody can reach us the links name no source, and 0 stands for that.
	m_linkState = m_self.isReachable ? own.streamDest.hashCode() : 0;
	for (const auto& [id, client] : transfers.clientlist->GetClientMap()) {
		if (client->Upload().GetUploadState() == US_ONUPLOADQUEUE) {
			++m_waiting[client->Upload().GetUploadFile()];
		}
	}
}

wxString CFileSurroundings::GetLink(const CKnownFile& file) const
{
	const LinkedFile linked{file.GetFileName(), file.GetFileSize(), file.GetFileHash()};
	return m_self.isReachable ? CreateED2kLink(linked, m_self, false, false) : CreateED2kLink(linked);
}

uint32_t CFileSurroundings::GetActiveTime(const CPartFile& file) const
{
	const uint32_t seconds = file.GetActiveDownloadTime();
	const bool isWaiting = file.IsReadyForData() && file.Sources().GetSending().empty();
	// Rounds down to whole minutes, so 125 seconds are told as 120 until 180 are reached. As soon
	// as a source sends, the exact time is told.
	return m_isRoughTimeEnough && isWaiting ? seconds - seconds % 60 : seconds;
}

uint16_t CFileSurroundings::GetWaitingCount(const CKnownFile& file) const
{
	const auto found = m_waiting.find(&file);
	return found == m_waiting.end() ? 0 : found->second;
}

uint64_t CFileSurroundings::GetStateOf(const CKnownFile& file) const
{
	constexpr uint32_t SPREAD = 0x9E3779B1; // so that the two don't make up for each other
	// The upper half mixes links and waiting peers, the lower half takes the changes of the file
	// itself. The product wraps at 32 bits, but as the factor is odd, two different counts still
	// give different products.
	return uint64_t{m_linkState + GetWaitingCount(file) * SPREAD} << 32 | file.CountChanges();
}
