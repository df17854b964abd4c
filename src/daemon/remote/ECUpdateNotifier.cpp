/*
 * Finds out by regular looks what has changed among the downloads and keeps, for each listening
 * connection, what it still has to hear. A look compares every download with its state at the look
 * before, marks the differences for all clients and then asks each connection to push. Marks hold
 * no data: a packet is built from the current state only when GetNextPacket is called, so a slow
 * connection gets fewer but fresh packets. The looks, the remembered downloads and the
 * surroundings exist only while there are clients.
 */
#include "daemon/remote/ECUpdateNotifier.h"

#include <vector>

#include "daemon/net/Network.h"
#include "daemon/remote/ECConnStateTag.h"
#include "daemon/remote/ECPartFileTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/FileSurroundings.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

/// The downloads that have come, gone or changed.
class ECPartFileMsgSource {
public:
	// Each file has one mark at most, and the latest of New and Removed wins: a file that goes and
	// comes back before the connection asks is told once, in full.
	void SetNew(const CMD4Hash& file) { m_marked[file] = Mark::New; }
	void SetRemoved(const CMD4Hash& file) { m_marked[file] = Mark::Removed; }
	// Keeps a mark that is there already. If Dirty replaced New, the remote control would get an
	// update of a file whose full details it never had.
	void SetDirty(const CMD4Hash& file) { m_marked.try_emplace(file, Mark::Dirty); }

	std::optional<CECPacket> GetECPacket(const CTransfers& transfers, const CFileSurroundings& surroundings)
	{
		while (!m_marked.empty()) {
			// This has to be a copy, because the next line destroys the entry.
			const auto [hash, mark] = *m_marked.begin();
			m_marked.erase(m_marked.begin());
			CECPacket packet(EC_OP_DLOAD_QUEUE);
			if (mark == Mark::Removed) {
				packet.AddTag(CECTag(EC_TAG_PARTFILE, hash));
				return packet;
			}
			// The file may have left the queue since it was marked. Its mark is then dropped and
			// the next one tried; the next look reports the removal.
			if (const CPartFile* const file = transfers.downloadqueue->GetFileByID(hash)) {
				const ECDetailLevel detail = mark == Mark::New ? EC_DETAIL_FULL : EC_DETAIL_UPDATE;
				CECValueMap nothing; // with it, sizes and speed are told also when nobody sends any more
				packet.AddTag(CEC_PartFile_Tag(*file, surroundings, detail, &nothing));
				return packet;
			}
		}
		return std::nullopt;
	}

private:
	enum class Mark : uint8_t { New, Dirty, Removed };

	std::map<CMD4Hash, Mark> m_marked;
};

/// Whether we are connected, and to which server.
class ECStatusMsgSource {
public:
	std::optional<CECPacket> GetECPacket(const RemoteServices& services)
	{
		const State now = GetState(services.transfers);
		// Nothing has been told at first, so the first call always gives a packet. Later only the
		// state at the time of the call counts: going from 0 to 1 and back to 0 between two calls
		// stays untold.
		if (m_told == now) {
			return std::nullopt;
		}
		m_told = now;
		CECPacket packet(EC_OP_STATISTICS);
		packet.AddTag(CEC_ConnState_Tag(services, EC_DETAIL_UPDATE));
		return packet;
	}

private:
	struct State {
		uint32_t clientId = 0; ///< that the server gave us; 1 while we connect to one
		bool isKadRunning = false;
		bool isKadConnected = false;
		uint32_t server = 0;

		friend bool operator==(const State&, const State&) = default;
	};

	static State GetState(const CTransfers& transfers)
	{
		const CServerConnect& servers = *transfers.servers.serverconnect;
		const CServer* const server = servers.GetCurrentServer();
		return {.clientId = servers.IsConnected()    ? transfers.network.own.clientId
		                    : servers.IsConnecting() ? 1U
		                                             : 0U,
		    .isKadRunning = transfers.kademlia.IsRunning(),
		    .isKadConnected = transfers.kademlia.IsConnected(),
		    .server = server == nullptr ? 0 : server->GetECID()};
	}

	std::optional<State> m_told;
};

/// All shared files, one after the other.
class ECKnownFileMsgSource {
public:
	std::optional<CECPacket> GetECPacket(const CTransfers& transfers, const CFileSurroundings& surroundings)
	{
		// The place in the list is kept as a hash and not as a pointer, since files can go between
		// two calls. Once the end is reached, this source stays silent for good.
		const CKnownFile* const file = m_areAllTold ? nullptr : transfers.sharedfiles->GetFileAfter(m_last);
		if (file == nullptr) {
			m_areAllTold = true;
			return std::nullopt;
		}
		m_last = file->GetFileHash();
		CECPacket packet(EC_OP_SHARED_FILES);
		packet.AddTag(CEC_SharedFile_Tag(*file, surroundings, EC_DETAIL_FULL));
		return packet;
	}

private:
	CMD4Hash m_last;
	bool m_areAllTold = false;
};

} // namespace

struct ECUpdateNotifier::Sources {
	ECPartFileMsgSource downloads;
	ECStatusMsgSource status;
	ECKnownFileMsgSource sharedFiles;
};

ECUpdateNotifier::ECUpdateNotifier(const RemoteServices& services, std::chrono::milliseconds interval)
    : m_services(services), m_interval(interval)
{
}

// Defined here because the header only declares Sources and CFileSurroundings, and their
// unique_ptrs need the complete types to delete them.
ECUpdateNotifier::~ECUpdateNotifier() = default;

void ECUpdateNotifier::AddClient(CECServerSocket& connection)
{
	// The first client finds m_downloads empty, so a look has to fill it and create the
	// surroundings. The client isn't in m_clients yet, so this look marks and pushes nothing for
	// it; the loop below marks all downloads as new instead.
	if (m_clients.empty()) {
		LookForChanges();
	}
	auto sources = std::make_unique<Sources>();
	for (const auto& [hash, download] : m_downloads) {
		sources->downloads.SetNew(hash);
	}
	m_clients[&connection] = std::move(sources);
}

void ECUpdateNotifier::RemoveClient(CECServerSocket& connection)
{
	m_clients.erase(&connection);
	if (m_clients.empty()) {
		m_nextLook.Stop();
		m_downloads.clear();
		m_surroundings.reset();
	}
}

std::optional<CECPacket> ECUpdateNotifier::GetNextPacket(CECServerSocket& connection)
{
	const auto client = m_clients.find(&connection);
	if (client == m_clients.end()) {
		return std::nullopt;
	}
	Sources& sources = *client->second;
	// Each source is asked only if those before it have nothing, so shared files wait while
	// downloads keep changing. m_surroundings is set here, as it exists as long as there is a
	// client.
	std::optional<CECPacket> packet = sources.downloads.GetECPacket(m_services.transfers, *m_surroundings);
	if (!packet) {
		packet = sources.status.GetECPacket(m_services);
	}
	if (!packet) {
		packet = sources.sharedFiles.GetECPacket(m_services.transfers, *m_surroundings);
	}
	LOG_DEBUG(LogCategory::ExternalConnect,
	    CFormat("[EC] next update packet; opcode=%x") % (packet ? packet->GetOpCode() : 0xFF));
	return packet;
}

void ECUpdateNotifier::LookForChanges()
{
	m_surroundings = std::make_unique<CFileSurroundings>(m_services.transfers);
	// All entries count as gone until the queue shows them again; what is still unmarked after the
	// loop was removed.
	for (auto& [hash, download] : m_downloads) {
		download.isThere = false;
	}
	const CDownloadQueue& queue = *m_services.transfers.downloadqueue;
	for (const CPartFile* const file : queue.CopyFileList(true)) {
		const CMD4Hash& hash = file->GetFileHash();
		if (queue.GetFileByID(hash) != file) {
			continue; // complete, but gone from the disk and being downloaded again
		}
		Download& download = m_downloads[hash];
		download.isThere = true;
		// Building the tag also brings download.state up to date, so it is needed for new files
		// too. Otherwise the next look would take all their values for changes.
		const CEC_PartFile_Tag news(*file, *m_surroundings, EC_DETAIL_UPDATE, &download.state);
		// A new entry has id 0. A file with ECID 7 is therefore added at the first look; at the
		// next one 7 equals 7 and only changed values count. If it came back as 9, it would be
		// added again.
		if (std::exchange(download.id, file->GetECID()) != file->GetECID()) {
			PartFileAdded(hash);
		} else if (!news.GetChildren().empty()) {
			PartFileUpdated(hash);
		}
	}
	std::erase_if(m_downloads, [this](const auto& entry) {
		if (!entry.second.isThere) {
			PartFileRemoved(entry.first);
		}
		return !entry.second.isThere;
	});
	// Has to come before the pushes: if they make the last client leave, RemoveClient stops this
	// timer, and no look runs without listeners.
	m_nextLook.CallAfter(m_interval);
	SendUpdates();
}

void ECUpdateNotifier::SendUpdates()
{
	// Works on a copy, because a push can lead to RemoveClient, which would invalidate an iterator
	// into m_clients.
	std::vector<CECServerSocket*> connections;
	for (const auto& [connection, sources] : m_clients) {
		connections.push_back(connection);
	}
	for (CECServerSocket* const connection : connections) { // some may be lost on the way, but stay in memory
		connection->PushUpdates();
	}
}

void ECUpdateNotifier::PartFileAdded(const CMD4Hash& file)
{
	for (auto& [connection, sources] : m_clients) {
		sources->downloads.SetNew(file);
	}
}

void ECUpdateNotifier::PartFileRemoved(const CMD4Hash& file)
{
	for (auto& [connection, sources] : m_clients) {
		sources->downloads.SetRemoved(file);
	}
}

// Only leaves a mark, like the two above; SendUpdates at the end of the look gets the packets
// going.
void ECUpdateNotifier::PartFileUpdated(const CMD4Hash& file)
{
	for (auto& [connection, sources] : m_clients) {
		sources->downloads.SetDirty(file);
	}
}
