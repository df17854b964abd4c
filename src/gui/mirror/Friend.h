#pragma once

#include <cstdint>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

/// One of the user's friends, as the daemon last told of him.
class CFriend {
public:
	uint32_t id = 0; ///< the daemon's number for him, under which the mirror has him
	wxString name;
	CMD4Hash userHash;
	CI2PAddress dest;
	uint32_t client = 0; ///< his id in the client list; 0 while he is away
};
