#pragma once

#include <cstdint>
#include <vector>

/// What one answer of the daemon has touched, told when all of it stands in the mirror. An id stands here
/// when its object is new, has changed or is gone: whoever looks it up sees which.
struct MirrorChanges {
	using Ids = std::vector<uint64_t>;

	Ids files; ///< downloads and shared files
	Ids clients;
	Ids servers;
	Ids friends;
	Ids results; ///< of the search with the number below
	uint32_t search = 0;
	bool connection = false;
	bool statistics = false;
	bool categories = false;
	bool settings = false;
};
