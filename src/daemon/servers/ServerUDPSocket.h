#pragma once

#include <chrono>
#include <optional>

#include "daemon/net/VarkUDPSocket.h"

class CMemFile;
class CServer;
struct Servers;

/// The datagrams of servers: how they are doing, and what they find for us. Main thread only.
class CServerUDPSocket : public CVarkUDPSocket {
public:
	/// A server that answers is asked again after this time.
	static constexpr std::chrono::seconds PING_INTERVAL{16'200};
	/// A lost session is opened again after this time.
	static constexpr std::chrono::seconds REOPEN_DELAY{60};

	explicit CServerUDPSocket(Servers& servers);

	/// Opens the socket, and opens it again when it was lost, as long as the I2P network is there and the
	/// user wants servers. Call it now and then.
	void Process(bool isNetworkReady);

	/// Dropped while we are not connected to any server.
	/// @param isRaw it is hidden already, or must not be
	void SendUDPPacket(const CPacket& packet, const CServer& server, bool isRaw = false);
	/// Asks how the server is doing.
	void SendPing(CServer& server);

protected:
	void OnPacketReceived(const CI2PAddress& sender, std::span<uint8_t> datagram) override;

private:
	[[nodiscard]] std::span<const uint8_t> Reveal(std::span<uint8_t> datagram, const CServer& server) const;
	void ProcessPacket(uint8_t opcode, CMemFile& payload, CServer& server);
	void OnSearchResults(CMemFile& payload, const CServer& server);
	void OnFoundSources(CMemFile& payload, const CServer& server);
	void OnStatus(CMemFile& payload, CServer& server);
	void OnDescription(CMemFile& payload, CServer& server);
	void AskForDescription(CServer& server);

	Servers& m_servers;
	std::optional<std::chrono::milliseconds> m_openedAt;
};
