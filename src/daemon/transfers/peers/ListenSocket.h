#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <unordered_map>

#include "libs/i2p/SocketPointer.h"

class CClientTCPSocket;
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

	/// A peer waits at the endpoint. He comes in as soon as there is room.
	void OnAccept();
	/// A new connection to a peer, not open yet.
	CClientTCPSocket& AddSocket(CUpDownClient& client);
	/// Closes it. The object is gone after the present event.
	void RemoveSocket(CClientTCPSocket& socket);

	[[nodiscard]] std::size_t GetOpenSockets() const { return m_sockets.size(); }
	/// No more connections for now.
	/// @param ignoreInterval only their number counts, not how many have just been made
	[[nodiscard]] bool TooManySockets(bool ignoreInterval = false) const;
	[[nodiscard]] float GetAverageConnections() const { return m_averageConnections; }

	/// Every five seconds: ends connections on which nothing happens, and lets in who waits.
	void Process();
	/// Every second.
	void UpdateAverageConnections();
	void KillAllSockets();

private:
	[[nodiscard]] float GetLoadFactor() const;

	CTransfers& m_transfers;
	std::unordered_map<const CClientTCPSocket*, SocketPointer<CClientTCPSocket>> m_sockets;
	unsigned m_intervalConnections = 0; ///< made since the last call of Process
	unsigned m_averageSamples = 0;
	float m_averageConnections = 0;
	bool m_isWaiting = false; ///< a peer waits for room
};
