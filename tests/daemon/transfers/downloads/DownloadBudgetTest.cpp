#include "daemon/transfers/downloads/DownloadBudget.h"

#include <gtest/gtest.h>

#include "daemon/transfers/downloads/SourceTest.h"

TEST(DownloadBudget, WhoWantsLittleGetsItAndTheOthersShareTheRest)
{
	const std::vector<uint64_t> wishes{1'000, 10, 300};
	EXPECT_EQ(ShareFairly(1'000, wishes), (std::vector<uint64_t>{690, 10, 300}));
	EXPECT_EQ(ShareFairly(100, wishes), (std::vector<uint64_t>{45, 10, 45}));
	EXPECT_EQ(ShareFairly(2'000, wishes), wishes);
	EXPECT_TRUE(ShareFairly(100, {}).empty());
}

TEST_F(Source, KeepsToTheDownloadLimitFromTheFirstSecondOn)
{
	CPreferences::MaxDownload = 100;
	Transfer transfer(*this, 3 * ZQBLOCKSIZE);
	for (const ByteRange& block : transfer.source.WaitForBlocks()) {
		transfer.source.SendBlock(block);
	}
	const auto getMissing = [&] { return transfer.file.GetData().GetMissing().GetGapSize(); };
	const auto receive = [&] { // all that may come in this tick
		Tick();
		return i2p.loop.RunUntil(
		    [&] { return transfer.client->GetSocket()->GetDownloadLimit() == 0U || getMissing() == 0; });
	};
	for (int tick = 0; tick < 10; ++tick) {
		ASSERT_TRUE(receive());
	}
	EXPECT_GT(getMissing(), 3 * ZQBLOCKSIZE - 400'000U);
	EXPECT_LT(getMissing(), 3 * ZQBLOCKSIZE - 200'000U);
	while (getMissing() > 0) {
		ASSERT_TRUE(receive());
	}
	EXPECT_TRUE(IsDelivered(transfer.file, transfer.content));
	CPreferences::MaxDownload = 0;
}
