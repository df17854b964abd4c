#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <system_error>

#include "libs/platform/File.h"

namespace platform {

enum class FileSystemKind { Fat = 0, Ntfs = 1, Other = 5 };

struct FileStatus {
	bool isFile = false; ///< else a directory, a pipe or the like
	uint64_t size = 0;
	int64_t modified = 0; ///< the content, in seconds since 1970; negative before
	int64_t changed = 0;  ///< anything about it, in nanoseconds
};
/// Nothing when it isn't there.
[[nodiscard]] std::optional<FileStatus> GetFileStatus(const std::string& path);

/// The kind of file system that holds an existing path; `Other` when that cannot be told.
[[nodiscard]] FileSystemKind GetFileSystemKind(const std::string& path);

/// False where a file that is lengthened is filled with zeros, which takes minutes.
[[nodiscard]] bool CanHaveHoles(const std::string& path);

/// Whether another disk begins there than the one of the directory above.
[[nodiscard]] bool IsMountPoint(const std::string& directory);

/// Whether a file can be renamed from one place to the other, which must both exist.
[[nodiscard]] bool AreOnOneDisk(const std::string& first, const std::string& second);

/// The bytes that this user may still write there; nothing when nobody can tell.
[[nodiscard]] std::optional<uint64_t> GetFreeSpace(const std::string& path);

/// Returns when everything that was written to the file system of a path is on the disk.
[[nodiscard]] std::error_code FlushFileSystem(const std::string& path);

/// False for a file that is empty or nothing but a hole; true when nobody can tell.
[[nodiscard]] bool HasData(const std::string& path);

/// Whether less than a thousandth of a file was ever written; false when nobody can tell.
[[nodiscard]] bool IsNearlyAllHole(const std::string& path);

/// Sets disk space aside for the first `size` bytes, and keeps what is written.
/// Fails with `operation_not_supported` where the file system cannot do this, `no_space_on_device` when full.
/// @param isLengthened a shorter file gets that length; FAT32 then fills it with zeros, which takes minutes
[[nodiscard]] std::error_code ReserveSpace(File& file, uint64_t size, bool isLengthened = true);

} // namespace platform
