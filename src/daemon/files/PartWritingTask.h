#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "daemon/files/DiskTask.h"
#include "libs/common/Path.h"

/// Bytes on their way to the disk of a download. Nobody changes them meanwhile.
struct PartWrite {
	CPath dataFile;
	uint64_t neededSpace = 0; ///< bytes that must be free on its disk
	std::map<uint64_t, std::shared_ptr<const std::vector<uint8_t>>> pieces; ///< by their place in the file
};

/// What has become of them.
struct PartWritten {
	enum class Outcome {
		Done,
		NoSpace, ///< too little room on the disk: nothing was written
		Failed,  ///< the disk refused some of it
	};
	Outcome outcome = Outcome::Done;
	uint64_t end = 0;      ///< all pieces before this place are there
	uint32_t fileDate = 0; ///< afterwards, in seconds since 1970; only when there are any
};

/// Waits for the disk.
[[nodiscard]] PartWritten WriteToDisk(const PartWrite& write);

/// Does it in the background. A disk that sleeps or hangs holds up the downloads in the same folder only.
class CPartWritingTask : public CDiskTask<PartWritten> {
public:
	/// @param onEnd runs on the main thread, in every case
	CPartWritingTask(const PartWrite& write, std::function<void(const PartWritten&)> onEnd);

	[[nodiscard]] bool IsUrgent() const override { return true; }
};
