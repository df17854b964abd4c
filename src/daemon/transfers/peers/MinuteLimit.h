#pragma once

#include <chrono>

/// Something that strangers bring about, and that may happen only so often.
class CMinuteLimit {
public:
	explicit CMinuteLimit(unsigned times) : m_times(times) {}

	/// Counts it. False when it has happened too often in this minute.
	/// @param now a time that never jumps
	[[nodiscard]] bool Take(std::chrono::milliseconds now)
	{
		if (now - m_since > std::chrono::minutes(1)) {
			m_since = now;
			m_count = 0;
		}
		return ++m_count <= m_times;
	}

private:
	const unsigned m_times;
	unsigned m_count = 0;
	std::chrono::milliseconds m_since{0};
};
