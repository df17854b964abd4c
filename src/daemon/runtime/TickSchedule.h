#pragma once

#include <algorithm>
#include <chrono>

/// When the ticks of a timer are due: at a fixed pace from the start on, however late the last one was.
class CTickSchedule {
public:
	using Clock = std::chrono::steady_clock;

	/// Ticks that are made up for after a stall; the rest is skipped.
	static constexpr int MAX_MISSED_TICKS = 100;

	CTickSchedule(Clock::time_point start, std::chrono::milliseconds period) : m_last(start), m_period(period)
	{
	}

	/// The time of the next tick, which has passed already when the timer is late.
	[[nodiscard]] Clock::time_point Next(Clock::time_point now)
	{
		m_last = std::max(m_last, now - MAX_MISSED_TICKS * m_period) + m_period;
		return m_last;
	}

private:
	Clock::time_point m_last;
	std::chrono::milliseconds m_period;
};
