#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "support/Patience.h"

class wxEventLoopBase;
class wxEventLoopActivator;

/// The main loop of a test: events, sockets and timers of the toolkit run only inside these functions.
/// One at a time, on the main thread.
class EventLoop {
public:
	EventLoop();
	~EventLoop();
	EventLoop(const EventLoop&) = delete;
	EventLoop& operator=(const EventLoop&) = delete;

	/// Runs events until the condition holds. False when the time is over first.
	[[nodiscard]] bool RunUntil(
	    const std::function<bool()>& condition, std::chrono::milliseconds limit = PATIENCE);
	/// Runs events for so long.
	void RunFor(std::chrono::milliseconds time);
	/// Runs what waits now, and what that brings about at once.
	void RunPending();

private:
	void DoWork();

	std::unique_ptr<wxEventLoopBase> m_loop;
	std::unique_ptr<wxEventLoopActivator> m_activator;
};
