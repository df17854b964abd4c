#pragma once

#include <cstddef>
#include <unordered_map>
#include <unordered_set>

#include "libs/i2p/SocketPointer.h"

class CClientTCPSocket;
class CI2PAddress;
class CTransfers;
class CUpDownClient;

/// Owns the connections to all peers, lets new ones in, and keeps both their number and their pace within the
/// user's limits. Main thread only.
class CListenSocket {
public:
	explicit CListenSocket(CTransfers& transfers);
	~CListenSocket();
	CListenSocket(const CListenSocket&) = delete;
	CListenSocket& operator=(const CListenSocket&) = delete;

	/// A peer waits at the endpoint. He comes in as soon as there is room and the filter is ready.
	void OnAccept();
	/// Somebody there has opened a stream to us, and hasn't said yet who he is.
	[[nodiscard]] bool IsCalledBy(const CI2PAddress& peer) const { return FindNameless(peer) != nullptr; }
	/// A new connection to a peer, not open yet.
	[[nodiscard]] CClientTCPSocket& AddSocket(CUpDownClient& client);
	/// Closes it. The object is gone after the present event.
	void RemoveSocket(const CClientTCPSocket& socket);

	[[nodiscard]] std::size_t GetOpenSockets() const { return m_sockets.size(); }
	/// No more calls for now: there are too many connections, or we have just made too many.
	[[nodiscard]] bool TooManySockets() const;
	[[nodiscard]] double GetAverageConnections() const { return m_averageConnections; }

	/// Every five seconds: ends connections on which nothing happens.
	void Process();
	/// Every second: sees to it that there is room for others, and lets in who waits.
	void UpdateAverageConnections();
	void KillAllSockets();

private:
	[[nodiscard]] double GetLoadFactor() const;
	[[nodiscard]] bool IsFull() const;
	CClientTCPSocket& Add(SocketPointer<CClientTCPSocket> socket);
	void MakeRoom();
	void Accept();
	[[nodiscard]] const CClientTCPSocket* FindNameless(const CI2PAddress& peer) const;
	[[nodiscard]] bool IsWelcome(const CClientTCPSocket& peer) const;

	CTransfers& m_transfers;
	std::unordered_map<const CClientTCPSocket*, SocketPointer<CClientTCPSocket>> m_sockets;
	std::unordered_set<const CClientTCPSocket*> m_calls; ///< those that we have opened
	unsigned m_intervalCalls = 0; ///< since the last call of Process: strangers who call us must not end ours
	unsigned m_averageSamples = 0;
	double m_averageConnections = 0;
	double m_averageCalls = 0;
	bool m_isPeerWaiting = false; ///< the endpoint holds one back, and the router the others
};
