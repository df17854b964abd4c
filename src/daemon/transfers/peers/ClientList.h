#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <unordered_map>
#include <vector>

#include "daemon/transfers/downloads/DeadSourceList.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "data/MD4Hash.h"

class CClientCredits;
class CClientTCPSocket;

/// Every peer whom we know, so that he is found again however we meet him. Destinations go by their hash
/// codes. Main thread only.
class CClientList {
public:
	explicit CClientList(CTransfers& transfers);
	~CClientList();
	CClientList(const CClientList&) = delete;
	CClientList& operator=(const CClientList&) = delete;

	/// Does nothing for somebody who is in the list already.
	void AddClient(CUpDownClient& client);
	/// Only for CUpDownClient::SafeDelete.
	void RemoveClient(CUpDownClient& client);
	/// The known client who is the same peer as this one, or null. It may be this very one.
	[[nodiscard]] CUpDownClient* FindMatchingClient(const CUpDownClient& client) const;
	/// Joins a client with the one that he was before, if there is one. Returns who is left of them.
	/// @param socket over which he has come; null when somebody else has told us of him
	[[nodiscard]] CClientRef MergeWithKnownClient(CUpDownClient& client, CClientTCPSocket* socket);

	[[nodiscard]] std::size_t GetCount() const { return m_byId.size(); }
	/// By their remote-control ids.
	[[nodiscard]] const std::map<uint32_t, CClientRef>& GetClientMap() const { return m_byId; }
	// Null when there is none.
	[[nodiscard]] CUpDownClient* FindClientByECID(uint32_t id) const;
	[[nodiscard]] CUpDownClient* FindClientByIP(uint32_t userDest) const;
	[[nodiscard]] std::vector<CClientRef> GetClientsByIP(uint32_t userDest) const;
	[[nodiscard]] std::vector<CClientRef> GetClientsByHash(const CMD4Hash& userHash) const;
	[[nodiscard]] std::vector<CClientRef> GetClientsByUDPDest(uint32_t udpDest) const;

	// --- Peers are remembered after they have gone, so that nobody changes his user hash at will.
	void TrackClient(const CUpDownClient& client);
	/// How many user hashes have come from there lately.
	[[nodiscard]] std::size_t GetClientsFromIP(uint32_t userDest) const;
	[[nodiscard]] bool IsUserHashUnchanged(uint32_t userDest, const CClientCredits& credits) const;

	void AddDeadSource(const CUpDownClient& client);
	[[nodiscard]] bool IsDeadSource(const CUpDownClient& client) const;

	/// Once a second: forgets whom nobody needs.
	void Process(std::chrono::milliseconds now);
	/// The filter has changed: who is blocked now has to go.
	void DropFilteredClients();
	/// The end of the program.
	void DeleteAll();

private:
	friend class CUpDownClient; // tells when what he is found by changes

	struct HashOfHash {
		std::size_t operator()(const CMD4Hash& hash) const;
	};
	struct TrackedClient {
		const CClientCredits* credits = nullptr;
		std::chrono::milliseconds lastSeen{0};
	};

	CTransfers& m_transfers;
	std::map<uint32_t, CClientRef> m_byId;
	std::unordered_multimap<uint32_t, CUpDownClient*> m_byConnectDest;
	std::unordered_multimap<uint32_t, CUpDownClient*> m_byUserDest;
	std::unordered_multimap<uint32_t, CUpDownClient*> m_byUDPDest;
	std::unordered_multimap<CMD4Hash, CUpDownClient*, HashOfHash> m_byUserHash;
	std::unordered_map<uint32_t, TrackedClient> m_trackedClientsList; ///< by their stream destination
	CDeadSourceList m_deadSources{CDeadSourceList::GLOBAL_TIME};
	std::chrono::milliseconds m_lastClientCleanUp{0};
	std::chrono::milliseconds m_lastTrackedCleanUp{0};
};
