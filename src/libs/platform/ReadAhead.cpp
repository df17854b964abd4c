/*
 * Thin wrappers around Linux calls on a descriptor that the caller has opened and keeps; none of
 * them reports an error.
 */
#include "libs/platform/ReadAhead.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>

namespace platform {

void ExpectSequentialReading(int descriptor)
{
	posix_fadvise(descriptor, 0, 0, POSIX_FADV_SEQUENTIAL);
}

std::size_t ReadCached(int descriptor, uint64_t position, void* to, std::size_t size)
{
	const iovec target{to, size};
	const ssize_t count = preadv2(descriptor, &target, 1, static_cast<off_t>(position), RWF_NOWAIT);
	// A failure, as for bytes not in memory yet, gives 0 too.
	return count > 0 ? static_cast<std::size_t>(count) : 0;
}

uint64_t GetDiskNumber(int descriptor)
{
	struct stat status {};
	fstat(descriptor, &status);
	return status.st_dev;
}

} // namespace platform
