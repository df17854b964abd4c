// Linked into a program, it makes time pass faster there: for all that wait, and for all who look at a clock
// that never jumps. The wall clock stays right, unless the environment says since when it runs ahead, too.

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <ctime>

#include <dlfcn.h>
#include <poll.h>
#include <pthread.h>
#include <sys/epoll.h>

#include "support/Program.h"

namespace {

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

int64_t ReadSetting(const char* name, int64_t standard)
{
	const char* text = std::getenv(name);
	return text == nullptr ? standard : std::atoll(text);
}

int64_t GetSpeed()
{
	static const int64_t speed = ReadSetting(FastDaemons::SPEED_SETTING, FastDaemons::SPEED);
	return speed;
}

/// A clock that was right at some moment, and is fast since then. All in nanoseconds.
struct FastClock {
	int64_t start;

	[[nodiscard]] int64_t FromReal(int64_t time) const { return start + (time - start) * GetSpeed(); }
	[[nodiscard]] int64_t ToReal(int64_t time) const { return start + (time - start) / GetSpeed(); }
};

const FastClock& GetSteadyClock()
{
	static const FastClock clock{0};
	return clock;
}

/// Null while the wall clock is right.
const FastClock* GetWallClock()
{
	static const FastClock clock{ReadSetting(FastDaemons::START_SETTING, 0) * SECOND};
	return clock.start == 0 ? nullptr : &clock;
}

/// Milliseconds; a negative number is no limit.
int Shorten(int limit)
{
	return limit <= 0 ? limit : static_cast<int>((limit + GetSpeed() - 1) / GetSpeed());
}

} // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* time) noexcept
{
	static const auto real = GetReal<int(clockid_t, timespec*)>("clock_gettime");
	const int result = real(clock, time);
	if (result == 0 && (clock == CLOCK_MONOTONIC || clock == CLOCK_BOOTTIME)) {
		*time = ToTime(GetSteadyClock().FromReal(ToNumber(*time)));
	} else if (result == 0 && clock == CLOCK_REALTIME && GetWallClock() != nullptr) {
		*time = ToTime(GetWallClock()->FromReal(ToNumber(*time)));
	}
	return result;
}

time_t time(time_t* time) noexcept
{
	timespec now{};
	clock_gettime(CLOCK_REALTIME, &now);
	if (time != nullptr) {
		*time = now.tv_sec;
	}
	return now.tv_sec;
}

int pthread_cond_clockwait(
    pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t clock, const timespec* end)
{
	static const auto real =
	    GetReal<int(pthread_cond_t*, pthread_mutex_t*, clockid_t, const timespec*)>("pthread_cond_clockwait");
	const timespec realEnd =
	    clock == CLOCK_MONOTONIC ? ToTime(GetSteadyClock().ToReal(ToNumber(*end))) : *end;
	return real(condition, mutex, clock, &realEnd);
}

int pthread_cond_timedwait(pthread_cond_t* condition, pthread_mutex_t* mutex, const timespec* end)
{
	static const auto real =
	    GetReal<int(pthread_cond_t*, pthread_mutex_t*, const timespec*)>("pthread_cond_timedwait");
	const timespec realEnd =
	    GetWallClock() != nullptr ? ToTime(GetWallClock()->ToReal(ToNumber(*end))) : *end;
	return real(condition, mutex, &realEnd);
}

int nanosleep(const timespec* length, timespec* rest)
{
	static const auto real = GetReal<int(const timespec*, timespec*)>("nanosleep");
	const timespec realLength = ToTime(ToNumber(*length) / GetSpeed());
	const int result = real(&realLength, rest);
	if (result != 0 && rest != nullptr) {
		*rest = ToTime(ToNumber(*rest) * GetSpeed());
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
