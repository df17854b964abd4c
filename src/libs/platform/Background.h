#pragma once

#include <optional>

#include "libs/platform/Descriptor.h"

namespace platform {

/// Sends a program to the background. Whoever started it waits until it is really up, sees its messages, and
/// gets its exit code when it ends before that.
class Background {
public:
	/// Call it before there is any thread. Returns in two processes: with an exit code in the one that was
	/// started, which has only to end with it, and without one in the background.
	[[nodiscard]] std::optional<int> Enter();

	/// The start has succeeded: nobody waits any longer, and the terminal is left alone. Does nothing in a
	/// program that has not entered the background.
	void ReportStarted();

private:
	Descriptor m_starter;
};

} // namespace platform
