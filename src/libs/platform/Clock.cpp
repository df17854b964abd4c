#include "libs/platform/Clock.h"

#include <sys/time.h>

using std::chrono::microseconds;
using std::chrono::steady_clock;

namespace platform {

std::chrono::milliseconds MonotonicNow()
{
	return std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now().time_since_epoch());
}

} // namespace platform

/// Takes the place of the system's function, by which the toolkit sets its timers: with the wall clock, all
/// of them would stand still for an hour when it is put back by one.
extern "C" int gettimeofday(timeval* time, void* /*zone*/) noexcept
{
	static const auto offset =
	    std::chrono::system_clock::now().time_since_epoch() - steady_clock::now().time_since_epoch();
	const auto now =
	    std::chrono::duration_cast<microseconds>(steady_clock::now().time_since_epoch() + offset);
	time->tv_sec = now / std::chrono::seconds(1);
	time->tv_usec = (now % std::chrono::seconds(1)).count();
	return 0;
}
