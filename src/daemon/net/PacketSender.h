#pragma once

#include <cstdint>

#include "data/MD4Hash.h"
#include "data/Packet.h"
#include "libs/i2p/I2PAddress.h"

/// How a datagram is hidden: not at all without a target or a receiver key.
struct DatagramKey {
	CMD4Hash target;          ///< user hash of the receiver, or CryptValueOf his Kad id; empty for none
	bool isKad = false;       ///< it goes to the receiver's Kad node
	uint32_t receiverKey = 0; ///< that the receiver's node once gave us; 0 for none
};

/// Sends datagrams: the socket of the daemon, or a network inside a test.
class CPacketSender {
public:
	virtual ~CPacketSender() = default;
	virtual void SendPacket(CPacket packet, const CI2PAddress& to, const DatagramKey& key) = 0;
};
