/*
 * Records one sample per second whose upload rate equals its time, so the points returned reveal
 * which samples were picked. One case pins the byte layout that TimesOf relies on, and the last
 * checks how coarse old samples may become.
 */
#include "daemon/statistics/StatisticsHistory.h"

#include <gtest/gtest.h>

namespace {

/// A history whose samples carry their own time as upload rate.
CStatisticsHistory HistoryOf(int seconds)
{
	CStatisticsHistory history;
	for (int second = 1; second <= seconds; ++second) {
		history.Record({.time = static_cast<double>(second), .uploadRate = static_cast<float>(second)});
	}
	return history;
}

/// The times that the points were recorded at, 0 for a point before the start.
std::vector<uint32_t> TimesOf(const CStatisticsHistory::Points& points)
{
	std::vector<uint32_t> times;
	for (std::size_t i = 0; i < points.data.size(); i += CStatisticsHistory::POINT_SIZE) {
		// The upload rate is the second number of a point, high byte first and scaled by 1024.
		const uint8_t* rate = &points.data[i + 4];
		times.push_back(
		    (uint32_t{rate[0]} << 24U | uint32_t{rate[1]} << 16U | uint32_t{rate[2]} << 8U | rate[3]) / 1024);
	}
	return times;
}

using Times = std::vector<uint32_t>;

} // namespace

TEST(StatisticsHistory, GivesThePointsThatAreAskedFor)
{
	const CStatisticsHistory history = HistoryOf(10);
	EXPECT_EQ(TimesOf(history.GetPoints(100, 1, 0)), (Times{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10}));
	EXPECT_EQ(TimesOf(history.GetPoints(100, 1, 5)), (Times{5, 6, 7, 8, 9, 10}));
	// Points are counted back from the newest: 10, 7, 4, 1, and then one before the start, which
	// reads 0.
	EXPECT_EQ(TimesOf(history.GetPoints(100, 3, -1)), (Times{0, 1, 4, 7, 10}));
	EXPECT_EQ(TimesOf(history.GetPoints(1, 3, 0)), (Times{10}));
	EXPECT_EQ(history.GetPoints(1, 3, 0).last, 10);
	EXPECT_EQ(TimesOf(history.GetPoints(0, 1, 0)), Times());
	EXPECT_EQ(TimesOf(history.GetPoints(1, 0, 0)), Times());
}

TEST(StatisticsHistory, APointHoldsFourNumbers)
{
	CStatisticsHistory history;
	history.Record(
	    {.time = 1, .uploadRate = 0.5F, .downloadRate = 1.5F, .connections = 0x1234, .kadNodes = 7});
	// 0.5 times 1024 is 512, or 00 00 02 00, and stands behind the 1536 of the download rate.
	EXPECT_EQ(history.GetPoints(1, 1, 0).data,
	    (std::vector<uint8_t>{0, 0, 6, 0, 0, 0, 2, 0, 0, 0, 0x12, 0x34, 0, 0, 0, 7}));
}

TEST(StatisticsHistory, ReachesFarBackWithFewerSamples)
{
	const uint32_t now = 200'000;
	const CStatisticsHistory history = HistoryOf(now);
	for (const auto& [age, distance] : std::vector<std::pair<uint16_t, uint32_t>>{
	         {500, 1}, {1500, 2}, {3500, 4}, {8000, 8}, {17'000, 16}, {35'000, 32}, {65'000, 64}}) {
		// Of the two points the first is the older. For age 1500 it must be 198,500 or 198,499, as
		// a gap of two seconds is allowed there.
		const uint32_t found = TimesOf(history.GetPoints(2, age, 0)).front();
		EXPECT_LE(found, now - age);
		EXPECT_GT(found, now - age - distance) << age;
	}
}
