#pragma once

#include <chrono>
#include <functional>
#include <utility>

#include <wx/timer.h>

/// Calls a function once after a while, on the main thread. A call that still waits goes with the timer.
class CLoopTimer : private wxTimer {
public:
	explicit CLoopTimer(std::function<void()> call) : m_call(std::move(call)) {}

	/// Begins anew when it is running.
	/// @param delay half an hour at most: the toolkit counts it as microseconds in 31 bits
	void CallAfter(std::chrono::milliseconds delay) { StartOnce(static_cast<int>(delay.count())); }
	using wxTimer::IsRunning;
	using wxTimer::Stop;

private:
	void Notify() override { m_call(); }

	std::function<void()> m_call;
};
