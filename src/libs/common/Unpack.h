#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "libs/common/FileKind.h"

class CPath;

struct UnpackResult {
	bool isUnpacked = false; ///< the file holds something else than before
	FileKind kind = FileKindError;
};

/// Far above any list that is worth loading; a small archive can pretend to hold terabytes.
constexpr uint64_t MAX_UNPACKED = uint64_t{256} << 20;

/// Unpacks a zip or gzip file in place, again and again as long as the content is another one (at most three
/// times). Look at the kind of the result: it is FileKindError when any step failed.
/// @param members what to look for in zip files; lower case, and only outside their folders
UnpackResult UnpackArchive(
    const CPath& path, const std::vector<std::string>& members, uint64_t maxSize = MAX_UNPACKED);

// One step each. When they return false, the file is as it was.

bool UnpackGZipFile(const CPath& path, uint64_t maxSize = MAX_UNPACKED);
bool UnpackZipFile(
    const CPath& path, const std::vector<std::string>& members, uint64_t maxSize = MAX_UNPACKED);
