#pragma once

#include <cstdint>

#include "libs/common/Path.h"
#include "libs/platform/Disk.h"

/// Creates or empties a file of the given length that takes no disk space yet. A failure is logged.
[[nodiscard]] bool CreateSparseFile(const CPath& path, uint64_t size);

/// The kind of file system that holds an existing path.
[[nodiscard]] platform::FileSystemKind GetFilesystemType(const CPath& path);
