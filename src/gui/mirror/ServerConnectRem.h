#pragma once

#include <cstdint>

#include "libs/i2p/I2PAddress.h"

class CECTag;
class CMirror;
class CServer;

/// Which networks the daemon is in, as it last told. In none before.
struct ConnectionState {
	bool isI2PConnecting = false;
	bool isI2PReady = false;
	bool isED2KConnecting = false; ///< to a server
	bool isED2KConnected = false;
	bool isKadRunning = false; ///< also while it is connected
	bool isKadConnected = false;
	bool isKadFirewalled = false;

	uint32_t clientId = 0;      ///< that the server gave us; 0 without one, and shortly before it comes
	uint32_t currentServer = 0; ///< its id in the server list; 0 is none
	CI2PAddress udpDest{};      ///< ours; not valid while I2P isn't ready
	CI2PAddress tcpDest{};

	[[nodiscard]] bool operator==(const ConnectionState&) const = default;
};

/// The daemon's connections, and how the user begins and ends them.
class CServerConnectRem {
public:
	explicit CServerConnectRem(CMirror& mirror) : m_mirror(mirror) {}

	[[nodiscard]] const ConnectionState& GetState() const { return m_state; }

	/// Joins all networks that the settings allow. While I2P is not ready, it comes first.
	void Connect();
	/// Leaves all networks, I2P too.
	void Disconnect();
	/// Opens I2P anew, with new settings, and joins the networks again.
	void Reconnect();
	void ConnectToServer(const CServer& server);
	/// Leaves the server, or stops the attempt to connect to one.
	void DisconnectED2K();

	/// False when nothing has changed.
	bool TakeState(const CECTag& connState);

private:
	CMirror& m_mirror;
	ConnectionState m_state;
};
