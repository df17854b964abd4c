#include "daemon/remote/ECConnStateTag.h"

#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/RemoteServices.h"
#include "kademlia/kademlia/Kademlia.h"

namespace {

constexpr uint8_t ED2K_CONNECTED = 0x01;
constexpr uint8_t ED2K_CONNECTING = 0x02;
constexpr uint8_t KAD_CONNECTED = 0x04;
constexpr uint8_t KAD_RUNNING = 0x10;
constexpr uint8_t I2P_CONNECTING = 0x20;
constexpr uint8_t I2P_READY = 0x40;

constexpr uint32_t NO_ID_YET = 0xFFFFFFFF;

uint8_t GetStateBits(const RemoteServices& services)
{
	const CRemoteCore::I2PState i2p = services.core.GetI2PState();
	const CRemoteCore::ServerState servers = services.core.GetServerState();
	return static_cast<uint8_t>((servers.clientId != 0 ? ED2K_CONNECTED : 0) |
	                            (servers.connecting ? ED2K_CONNECTING : 0) |
	                            (services.kademlia.IsConnected() ? KAD_CONNECTED : 0) |
	                            (services.kademlia.IsRunning() ? KAD_RUNNING : 0) |
	                            (i2p.connecting ? I2P_CONNECTING : 0) | (i2p.ready ? I2P_READY : 0));
}

} // namespace

CEC_ConnState_Tag::CEC_ConnState_Tag(const RemoteServices& services)
    : CECTag(EC_TAG_CONNSTATE, GetStateBits(services))
{
	const CRemoteCore::I2PState i2p = services.core.GetI2PState();
	const CRemoteCore::ServerState servers = services.core.GetServerState();
	if (servers.clientId != 0 || servers.connecting) {
		AddTag(CECTag(EC_TAG_ED2K_ID, servers.clientId != 0 ? servers.clientId : NO_ID_YET));
	}
	if (i2p.ready) {
		AddTag(CECTag(EC_TAG_OWN_UDP_DEST, i2p.udpDest));
		AddTag(CECTag(EC_TAG_OWN_TCP_DEST, i2p.tcpDest));
	}
}
