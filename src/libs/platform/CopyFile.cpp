/*
 * Copies a file block by block into a Replacement, or compares two files by reading them in step.
 * A copy takes the target's place only by the commit at the very end, so each earlier return
 * leaves the target alone. Both loops take a block that isn't full for the end of the file, so
 * they depend on File::Read filling the block whenever there is enough left.
 */
#include "libs/platform/CopyFile.h"

#include <algorithm>
#include <cstddef>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"
#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

constexpr std::size_t BLOCK = std::size_t(256) << 10;

std::error_code CopyContent(File& from, Replacement& to, const std::function<bool()>& shouldStop)
{
	std::vector<char> block(BLOCK);
	// Starts full so that the loop is entered. A file of 600 KiB takes reads of 256, 256 and 88
	// KiB; one of exactly 512 KiB needs a third read, which gives 0 bytes.
	std::size_t count = block.size();
	std::error_code error;
	while (!error && count == block.size()) {
		if (shouldStop && shouldStop()) {
			return std::make_error_code(std::errc::operation_canceled);
		}
		error = from.Read(block.data(), block.size(), count);
		if (!error) {
			error = to.Write(block.data(), count);
		}
	}
	return error;
}

} // namespace

std::error_code CopyFile(const std::string& from, const std::string& to, bool overwrite,
    const std::function<bool()>& shouldStop, const std::string& path)
{
	File source;
	if (const std::error_code error = source.Open(from, File::Mode::Read)) {
		return error;
	}
	struct stat status {};
	if (fstat(source.GetDescriptor(), &status) == -1) {
		return LastError();
	}
	// This only spares a useless copy. The target may still appear while the copy grows, so the
	// choice of the commit below depends on overwrite again.
	if (!overwrite && access(to.c_str(), F_OK) == 0) {
		return std::make_error_code(std::errc::file_exists);
	}
	Replacement copy(to, path);
	// Only the rights to read, write and execute go along, not the set-user-ID, set-group-ID or
	// sticky bit.
	std::error_code error = copy.Open(status.st_mode & 0777);
	if (!error) {
		error = copy.Reserve(static_cast<uint64_t>(status.st_size));
	}
	if (!error) {
		error = CopyContent(source, copy, shouldStop);
	}
	if (error) {
		return error;
	}
	return overwrite ? copy.Commit() : copy.CommitWithoutReplacing();
}

bool HaveSameContent(
    const std::string& first, const std::string& second, const std::function<bool()>& shouldStop)
{
	struct Side {
		File file;
		std::vector<char> block = std::vector<char>(BLOCK);
		std::size_t count = 0;
	};
	Side one;
	Side other;
	if (one.file.Open(first, File::Mode::Read) || other.file.Open(second, File::Mode::Read)) {
		return false;
	}
	do {
		if (shouldStop && shouldStop()) {
			return false;
		}
		for (Side* side : {&one, &other}) {
			if (side->file.Read(side->block.data(), BLOCK, side->count)) {
				return false;
			}
		}
		// With both ends given, std::equal also compares the lengths. Past this point both counts
		// are equal, so the loop need look at only one of them.
		if (!std::equal(one.block.begin(), one.block.begin() + static_cast<std::ptrdiff_t>(one.count),
		        other.block.begin(), other.block.begin() + static_cast<std::ptrdiff_t>(other.count))) {
			return false;
		}
	} while (one.count == BLOCK);
	return true;
}

} // namespace platform
