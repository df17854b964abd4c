// Requests that steer the daemon as a whole.

#include <wx/intl.h>

#include "daemon/remote/ConnStateTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/Requests.h"
#include "libs/common/Log.h"

namespace {

constexpr uint8_t I2P_CONNECTING = 0x20;
constexpr uint8_t I2P_READY = 0x40;

uint8_t GetStateBits(const RemoteCore::I2PState& i2p)
{
	return static_cast<uint8_t>((i2p.connecting ? I2P_CONNECTING : 0) | (i2p.ready ? I2P_READY : 0));
}

} // namespace

CEC_ConnState_Tag::CEC_ConnState_Tag(const RemoteCore::I2PState& i2p)
    : CECTag(EC_TAG_CONNSTATE, GetStateBits(i2p))
{
	if (i2p.ready) {
		AddTag(CECTag(EC_TAG_OWN_UDP_DEST, i2p.udpDest));
		AddTag(CECTag(EC_TAG_OWN_TCP_DEST, i2p.tcpDest));
	}
}

Reply OnShutdown(const CECPacket& /*request*/, CECServerSocket& connection)
{
	RemoteCore& core = connection.GetServices().core;
	if (core.IsShuttingDown()) {
		return TextReply(EC_OP_FAILED, "Already shutting down.");
	}
	AddLogLine(_("External Connection: shutdown requested"), LOG_CRITICAL);
	core.ExitMainLoop();
	return CECPacket(EC_OP_NOOP);
}

Reply OnGetConnState(const CECPacket& /*request*/, CECServerSocket& connection)
{
	CECPacket reply(EC_OP_DATA);
	reply.AddTag(CEC_ConnState_Tag(connection.GetServices().core.GetI2PState()));
	return reply;
}

Reply OnI2PConnect(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.ConnectI2P();
	return CECPacket(EC_OP_NOOP);
}

Reply OnI2PDisconnect(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.DisconnectI2P();
	return CECPacket(EC_OP_NOOP);
}

Reply OnI2PReconnect(const CECPacket& /*request*/, CECServerSocket& connection)
{
	connection.GetServices().core.ReconnectI2P();
	return CECPacket(EC_OP_NOOP);
}
