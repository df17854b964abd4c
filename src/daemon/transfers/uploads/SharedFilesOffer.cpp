// How the server and Kad learn of the shared files.

#include <algorithm>
#include <array>
#include <ctime>

#include "daemon/files/KnownFileList.h"
#include "daemon/files/OfferedFile.h"
#include "daemon/net/Network.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/KadPublisher.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/SharedFileScan.h"
#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"

namespace {

constexpr std::chrono::minutes OFFER_INTERVAL{1};
constexpr std::size_t MAX_OFFERED = 200; ///< files at once

/// The server gets those first that are uploaded last.
unsigned OfferRank(const CKnownFile* file)
{
	constexpr std::array LATER{PRIORITY_LOW, PRIORITY_NORMAL, PRIORITY_HIGH, PRIORITY_VERY_HIGH};
	const auto found = std::ranges::find(LATER, file->GetUpPriority());
	return found == LATER.end() ? 0 : static_cast<unsigned>(found - LATER.begin()) + 1;
}

OfferReader ReaderFor(const CServer& server, uint32_t ownId)
{
	return {.ownId = ownId,
	    .isServer = true,
	    .acceptsCompression = (server.tcpFlags & CServer::TCP_COMPRESSION) != 0,
	    .acceptsTypeNumbers = (server.tcpFlags & CServer::TCP_TYPE_NUMBERS) != 0,
	    .acceptsUnicode = (server.tcpFlags & CServer::TCP_UNICODE) != 0};
}

} // namespace

void CSharedFileList::Process(std::chrono::milliseconds now)
{
	if (!m_rebuild && m_directories.HaveChanged()) {
		Reload();
	}
	if (!m_rebuild && m_nextLook && now >= *m_nextLook) {
		LookAgain();
	}
	m_kad->Publish(static_cast<uint32_t>(std::time(nullptr)));
	const bool isDue =
	    m_serverOfferTime == std::chrono::milliseconds(0) || now - m_serverOfferTime >= OFFER_INTERVAL;
	if (m_serverOfferPending && isDue && !m_files->empty() &&
	    m_transfers.servers.serverconnect->IsConnected()) {
		SendListToServer();
		m_serverOfferTime = now;
	}
}

void CSharedFileList::SendListToServer()
{
	CServerConnect& connection = *m_transfers.servers.serverconnect;
	const CServer* server = connection.GetCurrentServer();
	if (server == nullptr || m_files->empty()) {
		return;
	}
	std::vector<CKnownFile*> files = CopyFileList();
	std::erase_if(files, &CKnownFile::IsPublishedToServer);
	if (files.empty()) {
		m_serverOfferPending = false;
		return;
	}
	const std::size_t limit =
	    server->softFiles == 0 ? MAX_OFFERED : std::min<std::size_t>(server->softFiles, MAX_OFFERED);
	const std::size_t count = std::min(files.size(), limit);
	std::ranges::partial_sort(files, files.begin() + static_cast<std::ptrdiff_t>(count), {}, OfferRank);
	files.resize(count);

	CMemFile offer;
	offer.WriteUInt32(static_cast<uint32_t>(count));
	const OfferReader reader = ReaderFor(*server, m_transfers.network.own.clientId);
	for (CKnownFile* file : files) {
		CreateOfferedFilePacket(offer, *file, reader);
		file->SetPublishedToServer(true);
	}
	CPacket packet(offer, OP_EDONKEYPROT, OP_OFFERFILES);
	if (reader.acceptsCompression) {
		packet.PackPacket();
	}
	connection.SendPacket(packet);
}

void CSharedFileList::ClearED2KPublishInfo()
{
	m_serverOfferPending = true;
	m_serverOfferTime = std::chrono::milliseconds(0); // the next connection begins with an offer
	for (const auto& [hash, file] : *m_files) {
		file->SetPublishedToServer(false);
	}
}

void CSharedFileList::RepublishFile(CKnownFile& file)
{
	const CServer* server = m_transfers.servers.serverconnect->GetCurrentServer();
	if (server != nullptr && (server->tcpFlags & CServer::TCP_COMPRESSION) != 0) { // it takes new offers
		m_serverOfferPending = true;
		file.SetPublishedToServer(false);
	}
	file.ForgetKadSourcePublish();
}

void CSharedFileList::AddKeywords(const CKnownFile& file)
{
	m_kad->AddKeywords(file);
}

void CSharedFileList::RemoveKeywords(const CKnownFile& file)
{
	m_kad->RemoveKeywords(file);
}
