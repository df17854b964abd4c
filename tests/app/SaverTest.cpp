#include "app/Saver.h"

#include <future>
#include <gtest/gtest.h>
#include <vector>

namespace {

struct Saver : testing::Test {
	~Saver() override { CSaver::patience = CSaver::ENDLESS; }

	/// A disk that answers when the test says so.
	CSaver::Work Hanging(std::shared_future<bool> answer)
	{
		return [this, answer] { return saved.push_back(0), answer.get(); };
	}
	CSaver::Work Saving(int content)
	{
		return [this, content] { return saved.push_back(content), true; };
	}

	std::vector<int> saved;
	CSaver saver;
};

} // namespace

TEST_F(Saver, ASlowDiskHoldsUpNobodyAndGetsTheNewestContent)
{
	std::promise<bool> disk;
	CSaver::patience = std::chrono::milliseconds(1);
	EXPECT_TRUE(saver.Save(Hanging(disk.get_future())));
	EXPECT_TRUE(saver.Save(Saving(1)));
	EXPECT_TRUE(saver.Save(Saving(2)));
	disk.set_value(true);
	CSaver::patience = CSaver::ENDLESS;
	EXPECT_TRUE(saver.Wait());
	EXPECT_EQ(saved, std::vector({0, 2}));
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
	EXPECT_FALSE(saver.Save([]() -> bool { throw std::bad_alloc(); }));
	EXPECT_TRUE(saver.Save(Saving(1)));
	EXPECT_FALSE(saver.HasFailed());
}
