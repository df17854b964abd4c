#pragma once

#include <cstdint>

#include "data/MD4Hash.h"
#include "data/Packet.h"
#include "libs/i2p/I2PAddress.h"

/// How a datagram is hidden. Settled when it is queued, so that the sending thread asks nobody.
struct DatagramKey {
	CMD4Hash target;          ///< user hash or Kad id of the receiver; empty for a plain datagram
	bool isKad = false;       ///< it goes to the receiver's Kad node
	uint32_t receiverKey = 0; ///< that the receiver's node once gave us; 0 for none
};

/// Sends datagrams: the socket of the daemon, or a network inside a test.
class CPacketSender {
public:
	virtual ~CPacketSender() = default;
	virtual void SendPacket(CPacket packet, const CI2PAddress& to, const DatagramKey& key) = 0;
};
