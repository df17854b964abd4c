/*
 * Checks the arithmetic of tick times with invented time points, and then real timers that post
 * events to an owner in an event loop. The owner notes the id of each event, so the tests count
 * ticks by the length of its list. The events arrive only while the loop runs.
 */
#include <gtest/gtest.h>

#include "daemon/runtime/TickSchedule.h"
#include "daemon/runtime/Timer.h"
#include "support/Asserts.h"
#include "support/EventLoop.h"
#include "support/NoThreads.h"

using namespace std::chrono_literals;
using Clock = CTickSchedule::Clock;

namespace {

struct Owner : wxEvtHandler {
	Owner()
	{
		Bind(EVT_VARK_TIMER, [this](CTimerEvent& event) { ids.push_back(event.GetId()); });
	}
	std::vector<int> ids;
};

} // namespace

TEST(TickSchedule, ALateTickDoesNotShiftTheNextOnes)
{
	const Clock::time_point start{};
	CTickSchedule schedule(start, 300ms);
	EXPECT_EQ(schedule.Next(start), start + 300ms);
	// Ticks stay on multiples of 300 ms from the start. A tick that is taken at 350 is followed by
	// one at 600, not 650.
	EXPECT_EQ(schedule.Next(start + 350ms), start + 600ms);
	EXPECT_EQ(schedule.Next(start + 899ms), start + 900ms);
}

TEST(TickSchedule, AfterAStallAtMostAHundredTicksAreMadeUp)
{
	for (const auto& [missed, atOnce] : std::vector<std::pair<int, int>>{{10, 10}, {100, 100}, {500, 100}}) {
		const Clock::time_point now = Clock::time_point{} + missed * 300ms;
		CTickSchedule schedule(Clock::time_point{}, 300ms);
		int ticks = 0;
		// Counts the ticks that are already due. After 500 missed ones, 100 are made up and the
		// other 400 are dropped.
		while (schedule.Next(now) <= now) {
			++ticks;
		}
		EXPECT_EQ(ticks, atOnce) << missed;
	}
}

TEST(Timer, TicksAtItsPaceUntilItIsStopped)
{
	EventLoop loop;
	Owner owner;
	CTimer timer(&owner, 42);
	const Clock::time_point start = Clock::now();
	ASSERT_TRUE(timer.Start(5ms));
	ASSERT_TRUE(loop.RunUntil([&] { return owner.ids.size() >= 20; }));
	// 20 ticks of 5 ms need at least 100 ms. Only the lower bound is checked, since a busy machine
	// may take longer.
	EXPECT_GE(Clock::now() - start, 100ms);
	EXPECT_EQ(owner.ids.front(), 42);

	timer.Stop();
	EXPECT_FALSE(timer.IsRunning());
	// Delivers ticks that were posted before Stop, so that they are not mistaken for new ones in
	// the 20 ms that follow.
	loop.RunPending();
	const std::size_t ticks = owner.ids.size();
	EXPECT_FALSE(loop.RunUntil([&] { return owner.ids.size() > ticks; }, 20ms));
}

TEST(Timer, OneShotTicksOnceAndALongWaitEndsAtOnce)
{
	EventLoop loop;
	Owner owner;
	CTimer timer(&owner, 1);
	ASSERT_TRUE(timer.Start(1ms, true));
	ASSERT_TRUE(loop.RunUntil([&] { return !owner.ids.empty(); }));
	EXPECT_FALSE(timer.IsRunning());

	const Clock::time_point start = Clock::now();
	ASSERT_TRUE(timer.Start(60s, true));
	EXPECT_TRUE(timer.IsRunning());
	// Must wake the waiting timer instead of sitting out its 60 seconds.
	timer.Stop();
	EXPECT_LT(Clock::now() - start, 5s);
	EXPECT_EQ(owner.ids.size(), 1U);
}

TEST(Timer, BeginsAsSoonAsTheSystemHasAThreadForIt)
{
	EventLoop loop;
	Owner owner;
	CTimer timer(&owner, 1);
	{
		const NoThreads none;
		// Start reports the failure, but the timer stays wanted and counts as running. It begins
		// by itself once threads can be had again.
		EXPECT_FALSE(timer.Start(1ms));
	}
	EXPECT_TRUE(timer.IsRunning());
	EXPECT_TRUE(loop.RunUntil([&] { return owner.ids.size() >= 3; }));
}

TEST(Timer, NeedsAnId)
{
	Owner owner;
	// wxID_ANY stands for any id in wxWidgets, so it cannot tell a handler which timer has ticked.
	CTimer timer(&owner, wxID_ANY);
	EXPECT_FALSE(timer.Start(1ms));
	EXPECT_NE(TakeLastAssertion().find("Invalid target-ID for timer-events."), std::string::npos);
}
