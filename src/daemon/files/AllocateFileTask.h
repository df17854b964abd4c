#pragma once

#include <cstdint>
#include <functional>

#include "daemon/files/DiskTask.h"
#include "libs/common/Path.h"

/// Sets disk space aside for a new download.
class CAllocateFileTask : public CDiskTask<int> {
public:
	/// @param dataFile the ".part" file, which exists
	/// @param reserve bytes that must stay free on the disk
	/// @param onEnd runs on the main thread, in every case; it gets 0 or the system's error number
	CAllocateFileTask(const CPath& dataFile, uint64_t size, uint64_t reserve, std::function<void(int)> onEnd);
};
