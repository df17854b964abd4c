#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <vector>

#include "daemon/files/FoundFile.h"
#include "data/AICHHash.h"
#include "data/MD4Hash.h"
#include "libs/common/Path.h"

/// What hashing a file on disk has found out.
struct HashedFile {
	CPath directory;
	CPath name;
	uint64_t size = 0;
	time_t modified = 0;
	FileOrigin origin;
	CMD4Hash fileHash;                 ///< empty when only the tree was asked for
	std::vector<CMD4Hash> partHashes;  ///< as a known file keeps them: none for a file below one part
	std::optional<CAICHHash> aichRoot; ///< only when the tree was asked for
};
