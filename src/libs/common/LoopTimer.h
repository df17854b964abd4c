#pragma once

#include <chrono>
#include <functional>
#include <utility>

#include <wx/timer.h>

/// Calls a function once after a while, on the main thread. A call that still waits goes with the timer.
///
/// The timer for all code outside the window's pages. The toolkit's own gathers all that are due and then
/// notifies one after the other, so who deletes another timer there has it called afterwards. This one only
/// posts the call: the function may delete any timer, its own too.
class CLoopTimer : private wxTimer {
public:
	explicit CLoopTimer(std::function<void()> call) : m_call(std::move(call)) {}

	/// Begins anew when it is running.
	/// @param delay half an hour at most: the toolkit counts it as microseconds in 31 bits
	void CallAfter(std::chrono::milliseconds delay)
	{
		Stop();
		StartOnce(static_cast<int>(delay.count()));
	}
	void Stop() override
	{
		wxTimer::Stop();
		m_isDue = false;
	}
	/// False from the call on.
	[[nodiscard]] bool IsRunning() const { return m_isDue || wxTimer::IsRunning(); }

private:
	void Notify() override
	{
		m_isDue = true;
		wxTimer::CallAfter([this] {
			if (std::exchange(m_isDue, false)) {
				const std::function<void()> call = m_call; // it may delete the timer
				call();
			}
		});
	}

	std::function<void()> m_call;
	bool m_isDue = false; ///< the call is posted
};
