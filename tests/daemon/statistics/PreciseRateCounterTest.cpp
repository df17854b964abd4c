#include "daemon/statistics/PreciseRateCounter.h"

#include <gtest/gtest.h>

using std::chrono::milliseconds;

TEST(PreciseRateCounter, MeasuresOverTheWholeWindow)
{
	milliseconds now(10'000); // sooner after the machine's start than the window is long
	CPreciseRateCounter counter(milliseconds(30'000), now);
	const auto calculate = [&] {
		now += milliseconds(300);
		counter.CalculateRate(now);
		return counter.GetRate();
	};
	EXPECT_EQ(calculate(), 0);
	counter.AddBytes(10'000);
	counter.AddBytes(20'000);
	EXPECT_DOUBLE_EQ(calculate(), 1000);
	for (int i = 0; i < 99; ++i) {
		EXPECT_DOUBLE_EQ(calculate(), 1000);
	}
	EXPECT_EQ(calculate(), 0);
	EXPECT_DOUBLE_EQ(counter.GetMaxRate(), 1000);
}
