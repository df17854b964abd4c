#include "libs/platform/Clock.h"

#include <algorithm>
#include <atomic>
#include <ctime>

#include <sys/time.h>

namespace platform {

namespace {

std::chrono::microseconds Read(clockid_t clock)
{
	timespec time{};
	clock_gettime(clock, &time);
	return std::chrono::seconds(time.tv_sec) + std::chrono::microseconds(time.tv_nsec / 1000);
}

} // namespace

std::chrono::milliseconds MonotonicNow()
{
	return std::chrono::duration_cast<std::chrono::milliseconds>(Read(CLOCK_BOOTTIME));
}

std::chrono::microseconds ThreadTime()
{
	return Read(CLOCK_THREAD_CPUTIME_ID);
}

void FollowTimeZone()
{
	tzset();
}

} // namespace platform

/// Takes the place of the system's function, by which the toolkit sets its timers: with the wall clock, all
/// of them would stand still for an hour when it is put back by one. This clock isn't put back, only forth.
extern "C" int gettimeofday(timeval* time, void* /*zone*/) noexcept
{
	static std::atomic<std::chrono::microseconds> start{};
	const auto wallClock = platform::Read(CLOCK_REALTIME);
	const auto running = platform::Read(CLOCK_BOOTTIME); // also while the machine sleeps
	auto latest = start.load();
	while (wallClock - running > latest && !start.compare_exchange_weak(latest, wallClock - running)) {
	}
	const auto now = std::max(latest, wallClock - running) + running;
	time->tv_sec = now / std::chrono::seconds(1);
	time->tv_usec = (now % std::chrono::seconds(1)).count();
	return 0;
}
