/*
 * Works out a rate from the bytes of a sliding window. AddBytes only gathers them in m_pending;
 * CalculateRate turns them into an interval, drops the old ones and divides. One mutex guards both
 * sides, so they may run in different threads.
 */
#include "daemon/statistics/PreciseRateCounter.h"

#include <algorithm>
#include <utility>

using std::chrono::milliseconds;

namespace {

/// What came before a longer one belongs to a transfer that has ended.
constexpr std::chrono::seconds LONGEST_PAUSE{10};

} // namespace

CPreciseRateCounter::CPreciseRateCounter(milliseconds window, milliseconds now) : m_window(window)
{
	BeginAnew(now);
}

/// With a whole window of silence, else the first bytes would count as those of a high rate.
void CPreciseRateCounter::BeginAnew(milliseconds now)
{
	constexpr milliseconds STEP(100);
	m_intervals.clear();
	// A window of 5 seconds gives 50 empty intervals.
	for (milliseconds start = now - m_window; start < now; start += STEP) {
		m_intervals.push_back({start, 0});
	}
	m_end = now;
	m_sum = 0;
}

void CPreciseRateCounter::AddBytes(uint64_t bytes)
{
	const std::scoped_lock lock(m_mutex);
	m_pending += bytes;
}

void CPreciseRateCounter::CalculateRate(milliseconds now)
{
	const std::scoped_lock lock(m_mutex);
	if (m_pending > 0) {
		m_lastBytes = now;
	}
	// A long gap between two calls counts like a long silence: the old intervals say nothing about
	// the present rate.
	const bool hasSlept = now - m_end >= LONGEST_PAUSE;
	if (hasSlept || now - m_lastBytes >= LONGEST_PAUSE) {
		BeginAnew(now);
	}
	m_sum += m_pending;
	// The new interval starts where the last one ended, and m_end moves on to now.
	m_intervals.push_back({std::exchange(m_end, now), std::exchange(m_pending, 0)});
	while (!m_intervals.empty() && now - m_intervals.front().start > m_window) {
		m_sum -= m_intervals.front().bytes;
		m_intervals.pop_front();
	}
	// Without a span of time there is nothing to divide by, and the last rate stays.
	if (!m_intervals.empty() && m_intervals.front().start != now) {
		const std::chrono::duration<double> span = now - m_intervals.front().start;
		m_rate = static_cast<double>(m_sum) / span.count();
		m_maxRate = std::max(m_maxRate, m_rate);
	}
}

double CPreciseRateCounter::GetRate() const
{
	const std::scoped_lock lock(m_mutex);
	return m_rate;
}

double CPreciseRateCounter::GetMaxRate() const
{
	const std::scoped_lock lock(m_mutex);
	return m_maxRate;
}
