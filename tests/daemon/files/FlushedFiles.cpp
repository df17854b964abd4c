/*
 * Notes the name behind each descriptor given to fsync, under a lock, and then asks the system for
 * the real flush.
 */
#include "FlushedFiles.h"

#include <filesystem>
#include <mutex>
#include <utility>

#include <sys/syscall.h>
#include <unistd.h>

namespace {

std::mutex s_mutex;
std::vector<std::string> s_flushed;

} // namespace

/// Takes the place of the system's function in this program.
extern "C" int fsync(int descriptor)
{
	{
		const std::scoped_lock lock(s_mutex);
		const std::string link = "/proc/self/fd/" + std::to_string(descriptor);
		std::error_code error;
		// With the error code, a link that can't be read gives an empty name instead of an
		// exception.
		s_flushed.push_back(std::filesystem::read_symlink(link, error).filename());
	}
	return static_cast<int>(syscall(SYS_fsync, descriptor));
}

std::vector<std::string> TakeFlushedFiles()
{
	const std::scoped_lock lock(s_mutex);
	return std::exchange(s_flushed, {});
}
