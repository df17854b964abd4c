/*
 * Several timers are let become due by a sleep, and then one run of the event loop fires them,
 * which shows what a callback may do to the others.
 */
#include "libs/common/LoopTimer.h"

#include <memory>
#include <thread>

#include <gtest/gtest.h>

#include "support/EventLoop.h"

using namespace std::chrono_literals;

TEST(LoopTimer, MayDeleteOthersThatAreDueWithIt)
{
	EventLoop loop;
	std::vector<std::unique_ptr<CLoopTimer>> timers;
	int calls = 0;
	for (int i = 0; i < 3; ++i) {
		timers.push_back(std::make_unique<CLoopTimer>([&] {
			++calls;
			// This also destroys the timer whose callback is running, and calls stays at 1.
			timers.clear();
		}));
		timers.back()->CallAfter(1ms);
	}
	std::this_thread::sleep_for(20ms); // as on a busy machine
	loop.RunPending();
	EXPECT_EQ(calls, 1);
}

TEST(LoopTimer, AStoppedOneIsSilentEvenWhenItWasDue)
{
	EventLoop loop;
	bool isLate = false;
	CLoopTimer second([&] { isLate = true; });
	CLoopTimer first([&] { second.Stop(); });
	first.CallAfter(1ms);
	second.CallAfter(1ms);
	std::this_thread::sleep_for(20ms);
	loop.RunPending();
	EXPECT_FALSE(isLate);
	EXPECT_FALSE(first.IsRunning());
}
