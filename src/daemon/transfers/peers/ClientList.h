#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "daemon/net/FrequencyLimit.h"
#include "daemon/transfers/downloads/DeadSourceList.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

class CClientTCPSocket;
struct NamedSource;

/// Every peer whom we know, so that he is found again however we meet him. Main thread only.
class CClientList {
public:
	explicit CClientList(CTransfers& transfers) : m_transfers(transfers) {}
	~CClientList();
	CClientList(const CClientList&) = delete;
	CClientList& operator=(const CClientList&) = delete;

	/// Does nothing for somebody who is in the list already.
	void AddClient(CUpDownClient& client);
	/// Somebody has told us of a peer: joins him with the client that he is already, if there is one. Returns
	/// who is left of them.
	[[nodiscard]] CClientRef MergeWithKnownClient(CUpDownClient& client);
	/// A peer has come over this socket: returns the client that he is, who has this socket from now on. Not
	/// linked while another stream to the same peer is to stay instead.
	[[nodiscard]] CClientRef MeetClient(CClientTCPSocket& socket);
	/// Who is there; somebody new if we know nobody.
	[[nodiscard]] CClientRef GetClientAt(const CI2PAddress& dest);
	/// He has proven who he is. When he did that before from elsewhere, he was another client here: what it
	/// waited for is his, and it goes, unless it is still connected.
	/// @param before where he was then; not valid for nowhere
	void Reunite(CUpDownClient& client, const CI2PAddress& before);

	[[nodiscard]] std::size_t GetCount() const { return m_clientList.size(); }
	/// By their remote-control ids.
	[[nodiscard]] const std::map<uint32_t, CClientRef>& GetClientMap() const { return m_clientList; }
	// Null when there is none.
	[[nodiscard]] CUpDownClient* FindClientByECID(uint32_t id) const;
	[[nodiscard]] CUpDownClient* FindClientByDest(const CI2PAddress& dest) const;
	[[nodiscard]] std::vector<CClientRef> GetClientsByUDPDest(const CI2PAddress& udpDest) const;

	// --- Peers are remembered after they have gone, so that nobody changes his user hash at will.
	void TrackClient(const CUpDownClient& client);
	[[nodiscard]] bool IsUserHashUnchanged(const CI2PAddress& userDest, const CMD4Hash& userHash) const;

	/// He can't be reached: nobody calls him for a while.
	void AddDeadSource(const CUpDownClient& client);
	/// He is connected: the downloads that have lost him get him back.
	void ReviveSource(CUpDownClient& client);
	[[nodiscard]] bool IsDeadSource(const CUpDownClient& client) const;

	/// Connects to a peer.
	void Call(const NamedSource& peer);
	/// The same for one who can't call us, because our server or a peer has passed on his wish. Strangers may
	/// ask for it, so it happens only a few times a minute for either, and to nobody again so soon.
	void CallForServer(const NamedSource& peer);
	void CallForPeer(const CI2PAddress& dest);

	/// Once a second: forgets whom nobody needs.
	void Process(std::chrono::milliseconds now);
	/// The filter has changed: who is blocked now has to go.
	void DropFilteredClients();
	/// The end of the program.
	void DeleteAll();

private:
	friend class CUpDownClient; // what he is found by changes, or he goes

	/// Some peers may have the same one. They are found in the order in which they came.
	using Index = std::multimap<CI2PAddress, CUpDownClient*>;
	struct TrackedClient {
		CMD4Hash userHash;
		std::chrono::milliseconds lastSeen{0};
	};

	void RemoveClient(CUpDownClient& client);
	void AddKeys(CUpDownClient& client);
	void RemoveKeys(CUpDownClient& client);
	void CleanUpClientList();
	[[nodiscard]] bool MayCallForOthers(const CI2PAddress& dest, CFrequencyLimit& limit);

	CTransfers& m_transfers;
	std::map<uint32_t, CClientRef> m_clientList;
	Index m_byConnectDest;
	Index m_userDestList;
	Index m_byUDPDest;
	std::map<CI2PAddress, TrackedClient> m_trackedClientsList; ///< by where their streams come from
	CDeadSourceList m_deadSources{CDeadSourceList::GLOBAL_TIME};
	CFrequencyLimit m_callsForServer{5};
	CFrequencyLimit m_callsForPeers{5};
	std::map<CI2PAddress, std::chrono::milliseconds> m_calledLately; ///< for others, and when
	std::chrono::milliseconds m_lastClientCleanUp{0};
	std::chrono::milliseconds m_lastTrackedCleanUp{0};
};
