#pragma once

#include <atomic>
#include <cstdint>

#include "libs/platform/Clock.h"

/// Milliseconds from an arbitrary start: only differences mean anything. Changes of the wall clock don't
/// show.
[[nodiscard]] inline uint64_t GetTickCount64()
{
	return static_cast<uint64_t>(platform::MonotonicNow().count());
}

/// The low half, which wraps after 49.7 days: subtract two readings as uint32_t.
[[nodiscard]] inline uint32_t GetTickCount()
{
	return static_cast<uint32_t>(GetTickCount64());
}

/// Whole seconds that the program has been up. Written by the core timer alone, so it stands still between
/// two ticks and costs nothing to read.
inline std::atomic<uint32_t> CoreSeconds{0};
