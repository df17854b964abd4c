#include "libs/platform/Clock.h"

namespace platform {

std::chrono::milliseconds MonotonicNow()
{
	return std::chrono::duration_cast<std::chrono::milliseconds>(
	    std::chrono::steady_clock::now().time_since_epoch());
}

} // namespace platform
