#pragma once

#include "libs/i2p/DatagramSize.h"

namespace Kademlia {

/// What fits into one datagram beside its protocol byte, opcode and obfuscation.
inline constexpr std::size_t MAX_KAD_PAYLOAD = MAX_DATAGRAM_SENT - 2 - 16;

/// Of an answer with one result: our id, the key, the count, and the id of the result.
inline constexpr std::size_t SEARCH_RESULT_OVERHEAD = 16 + 16 + 2 + 16;

} // namespace Kademlia
