/*
 * Turns what the user wants of the daemon's connections into requests, and what the daemon tells
 * of them into a ConnectionState. The requests change nothing here: m_state stays as it is until
 * TakeState replaces it as a whole.
 */
#include "gui/mirror/ServerConnectRem.h"

#include <wx/intl.h>

#include "gui/mirror/Mirror.h"
#include "gui/mirror/TakeTag.h"

void CServerConnectRem::Connect()
{
	// Goes by the state last told. I2P is asked for first, since the networks need it.
	if (!m_state.isI2PReady) {
		m_mirror.Do(CECPacket(EC_OP_I2P_CONNECT));
	}
	m_mirror.Do(CECPacket(EC_OP_CONNECT));
}

void CServerConnectRem::Disconnect()
{
	m_mirror.Do(CECPacket(EC_OP_I2P_DISCONNECT));
}

void CServerConnectRem::Reconnect()
{
	m_mirror.Do(CECPacket(EC_OP_I2P_RECONNECT));
}

void CServerConnectRem::ConnectToServer(const CServer& server)
{
	if (!server.dest.IsValid()) { // without one the daemon would take any server
		AddLogLine(_("This server has no destination by which it could be named."), LOG_CRITICAL);
		return;
	}
	m_mirror.Do({EC_OP_SERVER_CONNECT, {CECTag(EC_TAG_SERVER, server.dest)}});
}

void CServerConnectRem::DisconnectED2K()
{
	m_mirror.Do(CECPacket(EC_OP_SERVER_DISCONNECT));
}

bool CServerConnectRem::TakeState(const CECTag& connState)
{
	const uint64_t bits = connState.GetInt();
	const auto has = [&](ECStateBit bit) { return (bits & bit) != 0; };
	const auto clientId = connState.AssignIfExist<uint32_t>(EC_TAG_ED2K_ID);
	// Built anew from each answer, so nothing is left over from the one before. The firewalled bit
	// counts only together with the connected one, and EC_NO_ID_YET becomes 0, like no id.
	ConnectionState state{
	    .isI2PConnecting = has(EC_STATE_I2P_CONNECTING),
	    .isI2PReady = has(EC_STATE_I2P_READY),
	    .isED2KConnecting = has(EC_STATE_ED2K_CONNECTING),
	    .isED2KConnected = has(EC_STATE_ED2K_CONNECTED),
	    .isKadRunning = has(EC_STATE_KAD_RUNNING),
	    .isKadConnected = has(EC_STATE_KAD_CONNECTED),
	    .isKadFirewalled = has(EC_STATE_KAD_CONNECTED) && has(EC_STATE_KAD_FIREWALLED),
	    .clientId = clientId == EC_NO_ID_YET ? 0 : clientId,
	    .currentServer = connState.AssignIfExist<uint32_t>(EC_TAG_SERVER),
	};
	TakeDest(connState, EC_TAG_OWN_UDP_DEST, state.udpDest);
	TakeDest(connState, EC_TAG_OWN_TCP_DEST, state.tcpDest);
	// Compared after both destinations are in, so that a change of these alone counts, and before
	// the old state is overwritten.
	const bool isNew = !(state == m_state);
	m_state = std::move(state);
	return isNew;
}
