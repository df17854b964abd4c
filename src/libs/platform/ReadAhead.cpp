#include "libs/platform/ReadAhead.h"

#include <fcntl.h>

namespace platform {

void ExpectSequentialReading(int descriptor)
{
	posix_fadvise(descriptor, 0, 0, POSIX_FADV_SEQUENTIAL);
}

} // namespace platform
