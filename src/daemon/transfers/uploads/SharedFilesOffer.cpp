// How the server and Kad learn of the shared files.

#include <algorithm>
#include <array>
#include <ctime>
#include <iterator>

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
constexpr std::size_t MAX_OFFERED = 200;    ///< files at once
constexpr std::size_t FILES_AT_ONCE = 5000; ///< that are looked at; then others get their turn
constexpr std::chrono::milliseconds PAUSE{1};

/// The server gets those first that are uploaded last.
unsigned OfferRank(const CKnownFile& file)
{
	// The rank is the position in this list plus one: low gets 1, very high gets 4. Any other
	// priority isn't in it and gets 0, which goes first.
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

void CSharedFileList::Process(std::chrono::milliseconds now)
{
	if (!m_rebuild && m_directories.HaveChanged()) {
		Reload();
	}
	if (!m_rebuild && m_nextLook && now >= *m_nextLook) {
		LookAgain();
	}
	m_kad->Publish(static_cast<uint32_t>(std::time(nullptr)));
	// A time of zero lets the first offer to a server go out at once; later ones are at least a
	// minute apart. While no file is shared the offer stays pending.
	const bool isDue =
	    m_serverOfferTime == std::chrono::milliseconds(0) || now - m_serverOfferTime >= OFFER_INTERVAL;
	if (m_serverOfferPending && isDue && GetCount() != 0 &&
	    m_transfers.servers.serverconnect->IsConnected()) {
		m_serverOfferTime = now;
		// Cleared before the walk, which sets it again when files are left over for the next
		// offer.
		m_serverOfferPending = false;
		m_serverOffer = ServerOffer();
		LookForNextOffer();
	}
}

// Goes through the index by hash, 5000 files a turn, and keeps the best ranked of those that this
// server hasn't been offered. Process() starts it, the timer goes on with it, and the last turn
// sends them. It does nothing more when the server or the offer has gone in a pause.
void CSharedFileList::LookForNextOffer()
{
	const CServer* server = m_transfers.servers.serverconnect->GetCurrentServer();
	if (server == nullptr || !m_serverOffer) {
		return;
	}
	// The server's own limit counts up to 200: 50 stays 50, while 1000 and 0 both give 200.
	const std::size_t limit =
	    server->softFiles == 0 ? MAX_OFFERED : std::min<std::size_t>(server->softFiles, MAX_OFFERED);
	const std::vector<CKnownFile*> next = m_files.GetFilesAfter(m_serverOffer->last, FILES_AT_ONCE);
	for (const CKnownFile* file : next) {
		m_serverOffer->last = file->GetFileHash();
		if (!file->IsPublishedToServer(m_server)) {
			m_serverOffer->files.emplace(OfferRank(*file), file->GetFileHash());
		}
		// One too many: the worst ranked is dropped and waits for the next offer. So 450 new files
		// take three offers, of 200, 200 and 50.
		if (m_serverOffer->files.size() > limit) {
			m_serverOffer->files.erase(std::prev(m_serverOffer->files.end()));
			m_serverOfferPending = true;
		}
	}
	// A full turn may not be the last. With exactly 5000 files another turn finds nothing new and
	// sends.
	if (next.size() == FILES_AT_ONCE) {
		m_nextOffered.CallAfter(PAUSE);
		return;
	}
	std::vector<CKnownFile*> files;
	// Hashes were kept rather than pointers, as a file may be deleted in a pause.
	for (const auto& [rank, hash] : m_serverOffer->files) {
		files.push_back(GetFileByID(hash));
	}
	std::erase(files, nullptr); // they have gone since
	m_serverOffer.reset();
	if (!files.empty()) {
		SendListToServer(*server, files);
	}
}

void CSharedFileList::SendListToServer(const CServer& server, const std::vector<CKnownFile*>& files)
{
	CMemFile offer;
	// The number comes before the files, so the list must be free of null by now.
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

void CSharedFileList::ClearED2KPublishInfo()
{
	m_serverOfferPending = true;
	m_serverOfferTime = std::chrono::milliseconds(0); // the next connection begins with an offer
	m_serverOffer.reset();
	// A new number outdates the marks that files got for the old server, without visiting them.
	++m_server;
}

void CSharedFileList::RepublishFile(CKnownFile& file)
{
	const CServer* server = m_transfers.servers.serverconnect->GetCurrentServer();
	if (server != nullptr && (server->tcpFlags & CServer::TCP_COMPRESSION) != 0) { // it takes new offers
		m_serverOfferPending = true;
		// Takes the mark away, so that the next walk picks the file up again.
		file.SetPublishedToServer(0);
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
