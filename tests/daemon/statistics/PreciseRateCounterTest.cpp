/*
 * Checks with made-up clock values that bytes are averaged over a fixed window of 30 seconds.
 */
#include "daemon/statistics/PreciseRateCounter.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;
using std::chrono::milliseconds;

TEST(PreciseRateCounter, MeasuresOverTheWholeWindow)
{
	milliseconds now(10'000); // sooner after the machine's start than the window is long
	CPreciseRateCounter counter(milliseconds(30'000), now);
	const auto calculate = [&](uint64_t bytes) {
		now += milliseconds(300);
		counter.AddBytes(bytes);
		counter.CalculateRate(now);
		return counter.GetRate();
	};
	EXPECT_EQ(calculate(0), 0);
	// 30,000 bytes over the window of 30 s make 1000 per second, though only 600 ms have passed.
	EXPECT_DOUBLE_EQ(calculate(30'000), 1000);
	for (int i = 0; i < 99; ++i) {
		EXPECT_NEAR(calculate(1), 1000, 5);
	}
	// The burst is now 100 steps of 300 ms old and drops out, leaving 100 bytes in 30 s.
	EXPECT_NEAR(calculate(1), 3, 1);
	EXPECT_NEAR(counter.GetMaxRate(), 1000, 5);
}

TEST(PreciseRateCounter, ATransferThatHasEndedCountsForNothing)
{
	CPreciseRateCounter counter(milliseconds(30'000), milliseconds(0));
	const auto rateAt = [&](int seconds, uint64_t bytes) {
		counter.AddBytes(bytes);
		counter.CalculateRate(std::chrono::seconds(seconds));
		return counter.GetRate();
	};
	EXPECT_GT(rateAt(1, 30'000'000), 900'000);
	EXPECT_GT(rateAt(10, 0), 900'000) << "the next block may take some seconds";
	// Ten seconds without a byte clear the window; otherwise the next rate would be near
	// 1,000,000.
	EXPECT_EQ(rateAt(11, 0), 0);
	EXPECT_NEAR(rateAt(12, 3'000), 100, 10) << "the next transfer begins anew";
}

TEST(PreciseRateCounter, WhatComesAfterASleepOfTheMachineIsNoHighRate)
{
	CPreciseRateCounter counter(milliseconds(30'000), milliseconds(0));
	for (const milliseconds now : {3'600'000ms, 3'600'100ms}) {
		counter.AddBytes(3'000);
		counter.CalculateRate(now);
	}
	// 6,000 bytes in 30 s. Over the 100 ms between the two calls, 3,000 bytes would look like
	// 30,000 per second.
	EXPECT_NEAR(counter.GetMaxRate(), 200, 10);
}
