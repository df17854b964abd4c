#pragma once

#include <cstdint>

/// How eagerly a file is uploaded or downloaded. Stored in files and sent to remote controls.
enum FilePriority : uint8_t {
	PRIORITY_LOW = 0,
	PRIORITY_NORMAL = 1,
	PRIORITY_HIGH = 2,
	PRIORITY_VERY_HIGH = 3,
	PRIORITY_VERY_LOW = 4,
	PRIORITY_AUTO = 5, ///< only as a choice: a file has the priority that follows from it
	PRIORITY_RELEASE = 6,
};
