#pragma once

#include <cstdint>

#include "libs/common/Path.h"
#include "libs/platform/Disk.h"

/// Creates or empties a file and gives it its full length, which takes no disk space yet. Where the file
/// system can't do that, the file is empty and grows as it is written. Failures are logged.
[[nodiscard]] bool CreateSparseFile(const CPath& path, uint64_t size);

/// The kind of file system that holds an existing path.
[[nodiscard]] platform::FileSystemKind GetFilesystemType(const CPath& path);
