#pragma once

#include <chrono>

namespace platform {

/// Milliseconds that never jump: the wall clock may be set back or forth without effect here.
[[nodiscard]] std::chrono::milliseconds MonotonicNow();

/// For how long this thread has kept a processor busy. It stands still while the thread waits for one.
[[nodiscard]] std::chrono::microseconds ThreadTime();

} // namespace platform
