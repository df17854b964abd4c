/*
 * Feeds CCoreSchedule made-up times, so that hours pass without waiting, and checks which jobs
 * each tick reports as due.
 */
#include "daemon/core/CoreSchedule.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST(CoreSchedule, AfterAPauseTheHistoryCatchesUpAndTheRestRunsOnce)
{
	CCoreSchedule schedule;
	int samples = 0;
	int signatures = 0;
	for (auto now = 20s + 1ms; now < 30s; now += 300ms) {
		const auto due = schedule.Tick(now, 10s);
		samples += due.historySample;
		signatures += due.onlineSignature;
	}
	// The 34 ticks run from 20001 to 29901 ms. At one sample a tick they make up for all 29 full
	// seconds, while the missed signatures shrink to one.
	EXPECT_EQ(samples, 29);
	EXPECT_EQ(signatures, 1);
}

TEST(CoreSchedule, TheHistoryDoesNotMakeUpForANight)
{
	CCoreSchedule schedule;
	int samples = 0;
	for (std::chrono::milliseconds now = 8h; now < 8h + 100s; now += 300ms) {
		samples += schedule.Tick(now, 10s).historySample;
	}
	// Catching up without a limit would give a sample on each of the 334 ticks.
	EXPECT_LT(samples, 200);
}

TEST(CoreSchedule, FilesAreSavedWhenTheirTimeHasPassed)
{
	CCoreSchedule schedule;
	EXPECT_FALSE(schedule.Tick(59999ms, 5s).statisticsFile);
	EXPECT_TRUE(schedule.Tick(60000ms, 5s).statisticsFile);
	EXPECT_FALSE(schedule.Tick(119999ms, 5s).statisticsFile);
	EXPECT_FALSE(schedule.Tick(30min - 1ms, 5s).knownFiles);
	EXPECT_TRUE(schedule.Tick(30min, 5s).knownFiles);
}
