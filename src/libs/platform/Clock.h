#pragma once

#include <chrono>

namespace platform {

/// Milliseconds that never jump: the wall clock may be set back or forth without effect here.
[[nodiscard]] std::chrono::milliseconds MonotonicNow();

} // namespace platform
