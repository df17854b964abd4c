#pragma once

#include <cstdint>
#include <optional>

#include "daemon/statistics/Statistics.h"

class CMemFile;
class CUpDownClient;

/// What happens with one kind of message on the stream of a peer.
struct MessageEntry {
	uint8_t protocol = 0;
	uint8_t opcode = 0;
	void (*handle)(CUpDownClient& client, CMemFile& in) = nullptr;
	std::optional<Overhead> overhead; ///< nothing for file data
	bool isAfterHandshake = false;    ///< whoever sends it before is thrown out
};

/// Null for a message that we don't know.
[[nodiscard]] const MessageEntry* FindMessage(uint8_t protocol, uint8_t opcode);
