/*
 * Checks how saving in a background thread treats its caller when the disk is slow or fails. A
 * promise plays the disk: the work blocks until the test answers, and the vector shows which
 * contents were written.
 */
#include "app/Saver.h"

#include <future>
#include <gtest/gtest.h>
#include <unistd.h>
#include <vector>

namespace {

struct Saver : testing::Test {
	~Saver() override { CSaver::patience = CSaver::ENDLESS; }

	/// A disk that answers when the test says so.
	CSaver::Work Hanging(std::shared_future<bool> answer)
	{
		return [this, answer] {
			saved.push_back(0);
			hasBegun.set_value();
			return answer.get();
		};
	}
	CSaver::Work Saving(int content)
	{
		return [this, content] { return saved.push_back(content), true; };
	}

	std::vector<int> saved;
	std::promise<void> hasBegun;
	// Declared last, so it is destroyed before the vector and the promise that its works use.
	CSaver saver;
};

} // namespace

TEST_F(Saver, ASlowDiskHoldsUpNobodyTwiceAndGetsTheNewestContent)
{
	std::promise<bool> disk;
	CSaver::patience = std::chrono::milliseconds(100);
	EXPECT_TRUE(saver.Save(Hanging(disk.get_future())));
	// Without this wait, a newer content might replace the first work before it has begun.
	hasBegun.get_future().wait();
	const auto start = std::chrono::steady_clock::now();
	for (int content = 1; content <= 100; ++content) {
		EXPECT_TRUE(saver.Save(Saving(content)));
	}
	// A hundred saves that each waited 100 ms would take ten seconds.
	EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
	disk.set_value(true);
	EXPECT_TRUE(saver.Wait(CSaver::ENDLESS));
	EXPECT_EQ(saved, std::vector({0, 100}));
}

TEST_F(Saver, TellsALateFailureUntilASaveSucceeds)
{
	std::promise<bool> disk;
	CSaver::patience = std::chrono::milliseconds(1);
	EXPECT_TRUE(saver.Save(Hanging(disk.get_future())));
	disk.set_value(false);
	CSaver::patience = CSaver::ENDLESS;
	EXPECT_FALSE(saver.Wait());
	EXPECT_TRUE(saver.HasFailed());
	// An exception in the work counts as a failed save.
	EXPECT_FALSE(saver.Save([]() -> bool { throw std::bad_alloc(); }));
	EXPECT_TRUE(saver.Save(Saving(1)));
	EXPECT_FALSE(saver.HasFailed());
}

TEST_F(Saver, WorksThatComeOneAfterTheOtherHaveOneThread)
{
	std::vector<pid_t> threads;
	for (int i = 0; i < 2; ++i) {
		EXPECT_TRUE(saver.Save([&] { return threads.push_back(gettid()), true; }));
	}
	EXPECT_EQ(threads[0], threads[1]);
	EXPECT_NE(threads[0], gettid());
}
