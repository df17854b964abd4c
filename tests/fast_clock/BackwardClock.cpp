// Preloaded into a program, it makes the wall clock run backwards for the toolkit.

#include <ctime>

#include <sys/time.h>

extern "C" int gettimeofday(timeval* time, void*) noexcept
{
	constexpr time_t LATE = 2'000'000'000;
	timespec now{};
	clock_gettime(CLOCK_MONOTONIC, &now);
	*time = {.tv_sec = LATE - now.tv_sec, .tv_usec = 0};
	return 0;
}
