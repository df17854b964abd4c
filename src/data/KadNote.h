#pragma once

#include <cstdint>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

/// What somebody in the Kademlia network thinks of a file.
struct KadNote {
	CMD4Hash author;  ///< his id
	CI2PAddress dest; ///< not valid when he hasn't told
	wxString fileName;
	uint8_t rating = 0; ///< 1 to 5, 0 for none
	wxString comment;
};
