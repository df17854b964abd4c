#pragma once

#include <chrono>
#include <optional>
#include <system_error>
#include <vector>

#include "libs/platform/Descriptor.h"

namespace platform {

/// Waits for many descriptors at once. It reports each change once: read or write until that would block, or
/// remember that there is more to do. One thread waits; Wake may be called from any.
class Poller {
public:
	struct Event {
		void* owner;
		bool canRead; ///< also when the other side closed
		bool canWrite;
	};

	/// Throws std::system_error when the process has no descriptors left.
	Poller();

	[[nodiscard]] std::error_code Add(const Descriptor& descriptor, void* owner);
	/// Before it is closed. A program that is just being started may hold a copy for a moment, and events
	/// would go on coming.
	void Remove(const Descriptor& descriptor);

	/// Returns when something happened, after Wake, or when the time is over; nothing means for ever.
	[[nodiscard]] std::vector<Event> Wait(std::optional<std::chrono::milliseconds> time);
	void Wake();

private:
	Descriptor m_epoll;
	Descriptor m_wake;
};

} // namespace platform
