#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <mutex>

/// Bytes per second over the last few seconds, and 0 soon after a transfer has ended. Any thread may feed and
/// ask it.
class CPreciseRateCounter {
public:
	CPreciseRateCounter(std::chrono::milliseconds window, std::chrono::milliseconds now);

	void AddBytes(uint64_t bytes);
	/// Takes in what was added since the last call. Called a few times a second.
	void CalculateRate(std::chrono::milliseconds now);

	[[nodiscard]] double GetRate() const;
	/// The highest rate that was ever calculated.
	[[nodiscard]] double GetMaxRate() const;

private:
	struct Interval {
		std::chrono::milliseconds start;
		uint64_t bytes;
	};

	void BeginAnew(std::chrono::milliseconds now);

	const std::chrono::milliseconds m_window;
	mutable std::mutex m_mutex;       // guards everything below
	std::deque<Interval> m_intervals; ///< each ends where the next one starts, the last one at m_end
	std::chrono::milliseconds m_end;
	uint64_t m_sum = 0; ///< of all intervals
	uint64_t m_pending = 0;
	std::chrono::milliseconds m_lastBytes{0};
	double m_rate = 0;
	double m_maxRate = 0;
};
