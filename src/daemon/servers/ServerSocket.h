#pragma once

#include <chrono>
#include <memory>

#include "daemon/net/ZQSocket.h"
#include "libs/i2p/I2PAddress.h"

class CMemFile;
class CServer;
struct Servers;

/// A stream to one server. Main thread only.
class CServerSocket : public CZQSocket {
public:
	CServerSocket(Servers& servers, std::shared_ptr<CServer> server);

	/// False, and nothing follows, when we are not in the I2P network.
	/// @param mayHide hide the stream when the user wants that and the server can do it
	[[nodiscard]] bool ConnectToServer(bool mayHide);
	void SendToServer(const CPacket& packet);
	void RequestServerList();

	[[nodiscard]] CServer& GetServer() const { return *m_server; }
	/// Under which others know the server.
	[[nodiscard]] const CI2PAddress& GetServerDest() const { return m_serverDest; }
	/// We wanted the stream to be hidden.
	[[nodiscard]] bool IsHidden() const { return m_isHidden; }
	[[nodiscard]] std::chrono::milliseconds GetLastHeard() const { return m_lastHeard; }
	/// Counts a line of the log that the server brings about. False when servers have had enough of them.
	[[nodiscard]] bool MayShowLine();

protected:
	[[nodiscard]] std::chrono::milliseconds GetPauseBefore(const CPacket& packet) override;
	void PacketReceived(const CPacket& packet) override;

private:
	void OnConnect() override;
	void OnClosed(StreamError reason) override;

	void ProcessPacket(uint8_t opcode, std::span<const uint8_t> payload);
	void OnLoginAnswer(CMemFile& payload);
	void OnServerList(CMemFile& payload);
	void OnServerStatus(CMemFile& payload);
	void OnCallbackRequested(CMemFile& payload);
	void OnServerMessage(std::span<const uint8_t> payload);
	void OnServerIdent(CMemFile& payload);
	void OnFoundSources(CMemFile& payload, bool hasConnectOptions);

	Servers& m_servers;
	const std::shared_ptr<CServer> m_server;
	CI2PAddress m_serverDest;
	std::chrono::milliseconds m_lastHeard{0};
	bool m_isHidden = false;
	bool m_isServerListWanted = false; ///< we have asked for one
};
