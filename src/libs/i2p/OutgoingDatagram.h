#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "libs/i2p/I2PAddress.h"

struct OutgoingDatagram {
	CI2PAddress to;
	std::vector<uint8_t> payload;
	std::chrono::milliseconds queuedAt{0}; ///< where somebody looks at it
	bool isAnswer = false;                 ///< the receiver has asked for it
};
