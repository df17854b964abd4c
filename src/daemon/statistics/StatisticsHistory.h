#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <vector>

/// One second of the daemon's life.
struct HistorySample {
	double time = 0;      ///< seconds since the start
	float uploadRate = 0; ///< in kB/s
	float downloadRate = 0;
	uint16_t connections = 0;
	uint16_t kadNodes = 0;
};

/// The samples of the last 19 hours, thinned out the more the older they are: each range keeps half as many
/// of its time as the one before.
class CStatisticsHistory {
public:
	static constexpr std::size_t RANGE_COUNT = 7;
	static constexpr std::size_t SAMPLES_PER_RANGE = 560;

	CStatisticsHistory();

	/// Once a second.
	void Record(const HistorySample& sample);

	/// The bytes of one point: download rate, upload rate (in bytes per second), connections and Kademlia
	/// nodes, each as 32 bits with the highest byte first. A point before the start is all zero.
	static constexpr std::size_t POINT_SIZE = 16;

	struct Points {
		std::vector<uint8_t> data; ///< the oldest point first
		double last = 0;           ///< time of the newest sample, for the next request
	};
	/// At most count points, step seconds apart, back to the one that the asker had last.
	[[nodiscard]] Points GetPoints(uint16_t count, uint16_t step, double last) const;

private:
	/// The samples of the points, the newest first.
	[[nodiscard]] std::vector<HistorySample> Select(std::size_t count, double step, double last) const;

	std::array<std::deque<HistorySample>, RANGE_COUNT> m_ranges; ///< the newest samples are in the first one
	uint32_t m_recorded = 0;
};
