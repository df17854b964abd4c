#pragma once

#include <cstdint>

#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

/// Somebody who may have a file, or wants one, and how he is called. What nobody has told is empty.
struct NamedSource {
	CI2PAddress dest = {};
	CI2PAddress udpDest = {};
	CI2PAddress server = {}; ///< that knows him
	CMD4Hash userHash = {};
	uint8_t connectOptions = 0; ///< see ObfuscationOptions
};
