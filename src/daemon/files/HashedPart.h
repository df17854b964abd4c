#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "data/AICHHash.h"
#include "data/MD4Hash.h"

/// What the bytes of one part of a download hash to.
struct HashedPart {
	/// By their first and last bytes in the file.
	using Pieces = std::map<std::pair<uint64_t, uint64_t>, CAICHHash>;

	CMD4Hash hash;
	std::vector<CAICHHash> blocks;
	Pieces pieces; ///< that somebody has asked for
};
