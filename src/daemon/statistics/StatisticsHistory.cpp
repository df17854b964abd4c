/*
 * Keeps a fixed number of samples in seven ranges of falling density and picks evenly spaced
 * points from them for graphs. Record moves samples from range to range; GetPoints lets Select
 * walk them from new to old, then reverses and serializes the result.
 */
#include "daemon/statistics/StatisticsHistory.h"

#include <algorithm>
#include <bit>

namespace {

void AppendNumber(std::vector<uint8_t>& data, uint32_t number)
{
	for (const unsigned shift : {24U, 16U, 8U, 0U}) {
		data.push_back(static_cast<uint8_t>(number >> shift));
	}
}

uint32_t BytesPerSecond(float kiloBytes)
{
	return static_cast<uint32_t>(static_cast<uint64_t>(kiloBytes * 1024.0));
}

} // namespace

CStatisticsHistory::CStatisticsHistory()
{
	m_ranges.fill(std::deque<HistorySample>(SAMPLES_PER_RANGE));
}

void CStatisticsHistory::Record(const HistorySample& sample)
{
	// Each range gets a turn half as often as the one before. It drops one of its two oldest samples and
	// hands the other one on.
	++m_recorded;
	// The count of trailing zero bits picks the range: records 1, 3, 5 thin range 0, records 2, 6,
	// 10 range 1, and multiples of 64 the last. Filled, the ranges span 560 * (1 + 2 + ... + 64) =
	// 71120 seconds.
	const std::size_t turn = std::min<std::size_t>(std::countr_zero(m_recorded), RANGE_COUNT - 1);
	std::deque<HistorySample>& range = m_ranges[turn];
	range.pop_front();
	if (turn + 1 < RANGE_COUNT) {
		m_ranges[turn + 1].push_back(range.front());
		range.pop_front();
	}
	m_ranges[0].push_back(sample);
}

CStatisticsHistory::Points CStatisticsHistory::GetPoints(uint16_t count, uint16_t step, double last) const
{
	if (count == 0 || step == 0) {
		return {{}, last};
	}
	Points points{{}, m_ranges[0].back().time};
	std::vector<HistorySample> samples = Select(count, step, std::max(last, 0.0));
	std::ranges::reverse(samples);
	for (const HistorySample& sample : samples) {
		AppendNumber(points.data, BytesPerSecond(sample.downloadRate));
		AppendNumber(points.data, BytesPerSecond(sample.uploadRate));
		AppendNumber(points.data, sample.connections);
		AppendNumber(points.data, sample.kadNodes);
	}
	return points;
}

std::vector<HistorySample> CStatisticsHistory::Select(std::size_t count, double step, double last) const
{
	std::vector<HistorySample> selected;
	double wanted = m_ranges[0].back().time;
	for (const std::deque<HistorySample>& range : m_ranges) {
		for (auto sample = range.rbegin(); sample != range.rend(); ++sample) {
			// One sample can serve several points where samples lie further apart than step: with
			// samples at 10 and 8 and step 1, the one at 8 stands for 9 and 8.
			while (sample->time <= wanted) {
				selected.push_back(*sample);
				if (selected.size() == count || sample->time <= last) {
					return selected;
				}
				wanted -= step;
				if (wanted <= 0) {
					selected.emplace_back(); // before the start there was nothing
					return selected;
				}
			}
		}
	}
	return selected;
}
