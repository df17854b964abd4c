#pragma once

#include <cstdint>
#include <system_error>

#include "libs/common/Path.h"

class CDisks;
class CPartMetNumbers;
struct PartMet;

/// What the disk has made of a new download.
struct NewPartFiles {
	std::error_code error = std::make_error_code(std::errc::io_error);
	CPath metFile;           ///< not valid after an error
	uint64_t dataLength = 0; ///< not 0 when the data file has its full length already
};

/// Makes data file and record of a new download, and waits for the disk. Nothing is left of them after an
/// error: `file_too_large` on a disk that can't hold such files, `device_or_resource_busy` in the folder of
/// another daemon.
/// @param isSparse reserve no space; otherwise a CAllocateFileTask has to follow
[[nodiscard]] NewPartFiles CreatePartFiles(
    const CPath& folder, const PartMet& met, bool isSparse, CPartMetNumbers& numbers, const CDisks& disks);
