#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "libs/i2p/I2PAddress.h"

/// A datagram without its obfuscation. Valid during the call that hands it over.
struct ReceivedDatagram {
	std::span<const uint8_t> bytes; ///< protocol byte, opcode and payload: two bytes or more
	const CI2PAddress& sender;
	bool hasOurKey = false; ///< the sender has proved that he gets what we send him
	uint32_t senderKey = 0; ///< by which he wants to be answered; 0 for none
};

/// What it throws is logged, and the datagram dropped.
using DatagramReceiver = std::function<void(const ReceivedDatagram&)>;
