#pragma once

#include <chrono>

namespace platform {

/// Milliseconds that never jump: the wall clock may be set back or forth without effect here. They go on
/// while the machine sleeps, so that whoever wakes up knows at once which connections have been silent for
/// too long.
[[nodiscard]] std::chrono::milliseconds MonotonicNow();

/// For how long this thread has kept a processor busy. It stands still while the thread waits for one.
[[nodiscard]] std::chrono::microseconds ThreadTime();

/// From now on, times of day are those of the zone that the system has by now: its user may have travelled.
void FollowTimeZone();

} // namespace platform
