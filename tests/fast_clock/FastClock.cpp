// Linked into a program, it makes time pass faster there: for all that wait, and for all who look at a clock
// that never jumps. The wall clock stays right.

#include <cerrno>
#include <ctime>

#include <dlfcn.h>
#include <poll.h>
#include <pthread.h>
#include <sys/epoll.h>

#include "support/Program.h"

namespace {

constexpr int64_t SPEED = FastDaemons::SPEED;
constexpr int64_t SECOND = 1'000'000'000;

/// What the program would call if this file weren't there.
template <typename Function>
Function* GetReal(const char* name)
{
	return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

int64_t ToNumber(const timespec& time)
{
	return time.tv_sec * SECOND + time.tv_nsec;
}

timespec ToTime(int64_t nanoseconds)
{
	return {.tv_sec = nanoseconds / SECOND, .tv_nsec = nanoseconds % SECOND};
}

/// Milliseconds; a negative number is no limit.
int Shorten(int limit)
{
	return limit <= 0 ? limit : static_cast<int>((limit + SPEED - 1) / SPEED);
}

} // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* time) noexcept
{
	static const auto real = GetReal<int(clockid_t, timespec*)>("clock_gettime");
	const int result = real(clock, time);
	if (result == 0 && (clock == CLOCK_MONOTONIC || clock == CLOCK_BOOTTIME)) {
		*time = ToTime(ToNumber(*time) * SPEED);
	}
	return result;
}

int pthread_cond_clockwait(
    pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t clock, const timespec* end)
{
	static const auto real =
	    GetReal<int(pthread_cond_t*, pthread_mutex_t*, clockid_t, const timespec*)>("pthread_cond_clockwait");
	const timespec realEnd = clock == CLOCK_MONOTONIC ? ToTime(ToNumber(*end) / SPEED) : *end;
	return real(condition, mutex, clock, &realEnd);
}

int nanosleep(const timespec* length, timespec* rest)
{
	static const auto real = GetReal<int(const timespec*, timespec*)>("nanosleep");
	const timespec realLength = ToTime(ToNumber(*length) / SPEED);
	const int result = real(&realLength, rest);
	if (result != 0 && rest != nullptr) {
		*rest = ToTime(ToNumber(*rest) * SPEED);
	}
	return result;
}

int poll(pollfd* files, nfds_t count, int limit)
{
	static const auto real = GetReal<int(pollfd*, nfds_t, int)>("poll");
	return real(files, count, Shorten(limit));
}

int epoll_wait(int set, epoll_event* events, int count, int limit)
{
	static const auto real = GetReal<int(int, epoll_event*, int, int)>("epoll_wait");
	return real(set, events, count, Shorten(limit));
}

} // extern "C"
