#pragma once

#include <cstdint>

#include <wx/string.h>

#include "libs/i2p/I2PAddress.h"

/// A server that the daemon knows, as it last told of it.
class CServer {
public:
	enum Priority : uint8_t { NORMAL = 0, HIGH = 1, LOW = 2 };

	uint32_t id = 0; ///< the daemon's number for it, under which the mirror has it
	wxString name;
	CI2PAddress dest; ///< maybe only a name
	wxString description;
	wxString version;
	uint32_t ping = 0; ///< milliseconds; 0 while it is unknown
	uint32_t users = 0;
	uint32_t files = 0;
	uint32_t failedCount = 0; ///< attempts to reach it in a row
	Priority priority = NORMAL;
	bool isStatic = false; ///< on the user's own list
};
