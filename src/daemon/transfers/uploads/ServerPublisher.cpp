/*
 * Offers our files to the connected server in batches, at most one a minute. Publish starts a walk
 * through the index, Consider keeps the most urgent files that this connection hasn't had, and
 * SendOffer sends them when the walk ends. Each sent file is marked with the number of the
 * connection. What didn't fit sets m_hasNews again, so that a later round takes it.
 */
#include "daemon/transfers/uploads/ServerPublisher.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "daemon/files/KnownFile.h"
#include "daemon/files/OfferedFile.h"
#include "daemon/net/Network.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/uploads/SharedFileIndex.h"
#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"

namespace {

constexpr std::chrono::minutes OFFER_INTERVAL{1};
constexpr std::size_t MAX_OFFERED = 200; ///< files at once

/// The server gets those first that are uploaded last.
unsigned OfferRank(const CKnownFile& file)
{
	// PRIORITY_LOW gets 1 and PRIORITY_VERY_HIGH 4; a priority that isn't listed gets 0 and goes
	// first.
	constexpr std::array LATER{PRIORITY_LOW, PRIORITY_NORMAL, PRIORITY_HIGH, PRIORITY_VERY_HIGH};
	const auto found = std::ranges::find(LATER, file.GetUpPriority());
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

void CServerPublisher::OnNews(CKnownFile& file)
{
	// Connections are counted from 1, so 0 stands for none of them.
	file.SetPublishedToServer(0);
	m_hasNews = true;
}

void CServerPublisher::OnServerChanged()
{
	// A new number outdates the marks of all files at once, without a visit to each.
	++m_server;
	m_hasNews = true;
	m_lastOffer.reset(); // the next connection begins with an offer
	// Otherwise a walk begun for the former server could end in an offer to the new one.
	m_search.Stop();
}

void CServerPublisher::Publish(std::chrono::milliseconds now)
{
	const bool isDue = !m_lastOffer || now - *m_lastOffer >= OFFER_INTERVAL;
	const CServer* server = m_transfers.servers.serverconnect->GetCurrentServer();
	if (m_hasNews && isDue && m_files.GetCount() != 0 && server != nullptr) {
		m_lastOffer = now;
		// Cleared before the walk, as Consider may set it again.
		m_hasNews = false;
		// With softFiles at 50 the batch has 50 files, with 1000 it has 200, and 0 counts as no
		// limit given.
		m_maxOffered =
		    server->softFiles == 0 ? MAX_OFFERED : std::min<std::size_t>(server->softFiles, MAX_OFFERED);
		m_offer.clear();
		m_search.Begin();
	}
}

void CServerPublisher::Consider(const CKnownFile& file)
{
	if (!file.IsPublishedToServer(m_server)) {
		m_offer.emplace(OfferRank(file), file.GetFileHash());
	}
	if (m_offer.size() > m_maxOffered) {
		// The set is sorted by rank and then by hash, so the last entry is the least urgent.
		m_offer.erase(std::prev(m_offer.end()));
		m_hasNews = true;
	}
}

void CServerPublisher::SendOffer()
{
	std::vector<CKnownFile*> files;
	for (const auto& [rank, hash] : m_offer) {
		files.push_back(m_files.Find(hash));
	}
	// This has to come before the packet is written, which begins with their number.
	std::erase(files, nullptr); // they have gone since
	const CServer* server = m_transfers.servers.serverconnect->GetCurrentServer();
	if (server != nullptr && !files.empty()) {
		SendListToServer(*server, files);
	}
}

void CServerPublisher::SendListToServer(const CServer& server, const std::vector<CKnownFile*>& files)
{
	CMemFile offer;
	offer.WriteUInt32(static_cast<uint32_t>(files.size()));
	const OfferReader reader = ReaderFor(server, m_transfers.network.own.clientId);
	for (CKnownFile* file : files) {
		CreateOfferedFilePacket(offer, *file, reader);
		file->SetPublishedToServer(m_server);
	}
	CPacket packet(offer, OP_EDONKEYPROT, OP_OFFERFILES);
	if (reader.acceptsCompression) {
		packet.PackPacket();
	}
	m_transfers.servers.serverconnect->SendPacket(packet);
}
