#pragma once

#include <chrono>
#include <thread>

/// How long tests wait for something that must happen. Even a very busy machine needs a small part of it, so
/// only a fault uses it up.
constexpr std::chrono::seconds PATIENCE{100};

/// Looks again and again. False when PATIENCE is over first.
template <typename Condition>
[[nodiscard]] bool ComesTrue(const Condition& condition)
{
	const auto end = std::chrono::steady_clock::now() + PATIENCE;
	while (!condition()) {
		if (std::chrono::steady_clock::now() > end) {
			return false;
		}
		std::this_thread::sleep_for(std::chrono::milliseconds(5));
	}
	return true;
}
