/*
 * Sums up our connections for a remote control: the tag's own value holds the state bits, and its
 * children hold what exists only in some states. The bits are computed before the children are
 * added, from the same services. A child that is absent therefore means that there is no such
 * server, id or destination at the moment.
 */
#include "daemon/remote/ECConnStateTag.h"

#include "daemon/net/Network.h"
#include "daemon/remote/ECServerTag.h"
#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/RemoteServices.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "kademlia/kademlia/Kademlia.h"

namespace {

// Connected and connecting are separate bits, as are running and connected for Kademlia, so a
// network that is started but has no contact yet can be told from one that is off.
uint8_t GetStateBits(const RemoteServices& services)
{
	const CServerConnect& servers = *services.transfers.servers.serverconnect;
	const Kademlia::CKademlia& kademlia = services.transfers.kademlia;
	const CRemoteCore::I2PState i2p = services.core.GetI2PState();
	return static_cast<uint8_t>((servers.IsConnected() ? EC_STATE_ED2K_CONNECTED : 0) |
	                            (servers.IsConnecting() ? EC_STATE_ED2K_CONNECTING : 0) |
	                            (kademlia.IsConnected() ? EC_STATE_KAD_CONNECTED : 0) |
	                            (kademlia.IsRunning() ? EC_STATE_KAD_RUNNING : 0) |
	                            (i2p.connecting ? EC_STATE_I2P_CONNECTING : 0) |
	                            (i2p.ready ? EC_STATE_I2P_READY : 0));
}

} // namespace

CEC_ConnState_Tag::CEC_ConnState_Tag(const RemoteServices& services, ECDetailLevel detail)
    : CECTag(EC_TAG_CONNSTATE, GetStateBits(services))
{
	const CServerConnect& servers = *services.transfers.servers.serverconnect;
	// The current server is asked for first, so at most one EC_TAG_ED2K_ID goes out: our real id
	// with a server, EC_NO_ID_YET while still connecting, and none otherwise.
	if (const CServer* const server = servers.GetCurrentServer()) {
		AddTag(detail == EC_DETAIL_INC_UPDATE ? CECTag(EC_TAG_SERVER, server->GetECID())
		                                      : CEC_Server_Tag(*server, detail));
		AddTag(CECTag(EC_TAG_ED2K_ID, services.transfers.network.own.clientId));
	} else if (servers.IsConnecting()) {
		AddTag(CECTag(EC_TAG_ED2K_ID, EC_NO_ID_YET));
	}
	// Our destinations are sent only once I2P is ready.
	if (const CRemoteCore::I2PState i2p = services.core.GetI2PState(); i2p.ready) {
		AddTag(CECTag(EC_TAG_OWN_UDP_DEST, i2p.udpDest));
		AddTag(CECTag(EC_TAG_OWN_TCP_DEST, i2p.tcpDest));
	}
}
