#pragma once

#include <cstdint>
#include <vector>

#include "libs/i2p/I2PAddress.h"

/// A datagram that arrived.
struct SamDatagram {
	std::vector<uint8_t> data;
	CI2PAddress from;
};
