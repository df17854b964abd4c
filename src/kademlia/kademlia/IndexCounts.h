#pragma once

#include <cstdint>

namespace Kademlia {

/// What other nodes have published here.
struct IndexCounts {
	uint32_t sources = 0;
	uint32_t keywords = 0;
	uint32_t notes = 0;
	uint32_t loads = 0; ///< keywords under which we are to publish nothing for a while
};

} // namespace Kademlia
