#pragma once

#include <chrono>

/// Something that strangers bring about, and that may happen only so often.
class CFrequencyLimit {
public:
	explicit CFrequencyLimit(unsigned times, std::chrono::milliseconds period = std::chrono::minutes(1))
	    : m_times(times), m_period(period)
	{
	}

	/// Counts it. False when it has happened too often in this period.
	/// @param now a time that never jumps
	[[nodiscard]] bool Take(std::chrono::milliseconds now)
	{
		if (now - m_since > m_period) {
			m_since = now;
			m_count = 0;
		}
		return ++m_count <= m_times;
	}

private:
	const unsigned m_times;
	const std::chrono::milliseconds m_period;
	unsigned m_count = 0;
	std::chrono::milliseconds m_since{0};
};
