#include "daemon/remote/ECConnStateTag.h"

namespace {

constexpr uint8_t I2P_CONNECTING = 0x20;
constexpr uint8_t I2P_READY = 0x40;

uint8_t GetStateBits(const CRemoteCore::I2PState& i2p)
{
	return static_cast<uint8_t>((i2p.connecting ? I2P_CONNECTING : 0) | (i2p.ready ? I2P_READY : 0));
}

} // namespace

CEC_ConnState_Tag::CEC_ConnState_Tag(const CRemoteCore::I2PState& i2p)
    : CECTag(EC_TAG_CONNSTATE, GetStateBits(i2p))
{
	if (i2p.ready) {
		AddTag(CECTag(EC_TAG_OWN_UDP_DEST, i2p.udpDest));
		AddTag(CECTag(EC_TAG_OWN_TCP_DEST, i2p.tcpDest));
	}
}
