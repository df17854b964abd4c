/*
 * Checks how the download limit is divided and kept. ShareFairly() is tried with plain numbers;
 * the other tests let scripted sources send real blocks, where each tick grants a new amount and
 * the sockets stop reading when theirs is used up. A last test does the same for the work of
 * unpacking.
 */
#include "daemon/transfers/downloads/DownloadBudget.h"

#include <deque>

#include <gtest/gtest.h>

#include "daemon/transfers/downloads/SourceTest.h"

TEST(DownloadBudget, WhoWantsLittleGetsItAndTheOthersShareTheRest)
{
	const std::vector<uint64_t> wishes{1'000, 10, 300};
	// The wishes for 10 and 300 are met, which leaves 1'000 - 310 = 690 for the first one.
	EXPECT_EQ(ShareFairly(1'000, wishes), (std::vector<uint64_t>{690, 10, 300}));
	// An equal share would be 33. The second one wants only 10, so the other two divide the
	// remaining 90.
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
		// A tick is over when the socket may read no more, or when the whole file is there.
		return i2p.loop.RunUntil(
		    [&] { return transfer.client->GetSocket()->GetDownloadLimit() == 0U || getMissing() == 0; });
	};
	for (int tick = 0; tick < 10; ++tick) {
		ASSERT_TRUE(receive());
	}
	// After ten ticks between 200'000 and 400'000 bytes must have come.
	EXPECT_GT(getMissing(), 3 * ZQBLOCKSIZE - 400'000U);
	EXPECT_LT(getMissing(), 3 * ZQBLOCKSIZE - 200'000U);
	while (getMissing() > 0) {
		ASSERT_TRUE(receive());
	}
	EXPECT_TRUE(IsDelivered(transfer.file, transfer.content));
	// The preference is static and would slow down later tests.
	CPreferences::MaxDownload = 0;
}

TEST_F(Source, LeavesNothingOfTheLimitToThoseWhoSendNothing)
{
	constexpr std::size_t SILENT = 30;
	constexpr uint64_t LIMIT = 30'720; ///< for a second, of ten ticks
	CPreferences::MaxDownload = LIMIT / 1024;
	// Three blocks for each of the 31 sources, so the silent ones find something to ask for.
	Transfer transfer(*this, (SILENT + 1) * 3 * ZQBLOCKSIZE);
	for (const ByteRange& block : transfer.source.WaitForBlocks()) {
		transfer.source.SendBlock(block);
	}
	// A deque leaves its elements where they are when it grows, so earlier sources stay valid.
	std::deque<ScriptedSource> silent;
	while (silent.size() < SILENT) {
		(void)Begin(silent.emplace_back(i2p, transfer.content), transfer.file);
	}
	const auto receive = [&] { // all that may come in these ticks
		for (int tick = 0; tick < 20; ++tick) {
			Tick();
			ASSERT_TRUE(
			    i2p.loop.RunUntil([&] { return transfer.client->GetSocket()->GetDownloadLimit() == 0U; }));
		}
	};
	receive();
	const uint64_t before = transfer.file.GetTransferred();
	receive();
	// Twenty ticks allow 2 * 30'720 = 61'440 bytes. Divided equally among 31 sources, the one that
	// sends would get fewer than 2'000; he must get more than half of it all.
	EXPECT_GT(transfer.file.GetTransferred() - before, LIMIT);
	CPreferences::MaxDownload = 0;
}

TEST_F(Source, WhatUnpacksToHundredsOfMegabytesLeavesTimeForOthers)
{
	constexpr std::size_t SIZE = 9'000'000;
	constexpr uint64_t ENOUGH = 8'000'000; // for one tick
	Transfer transfer(*this, SIZE);
	uint64_t sent = 0;
	const auto sendBlock = [&] {
		const std::vector<ByteRange> blocks = transfer.source.WaitForBlocks();
		ASSERT_FALSE(blocks.empty());
		const auto bytes = AsBytes(transfer.content.bytes).subspan(blocks[0].start, blocks[0].GetLength());
		transfer.source.SendPacked(blocks[0].start, Pack(bytes));
		// Counts unpacked bytes, because that is what the file will be missing less.
		sent += bytes.size();
	};
	const auto isThere = [&] { return transfer.file.GetData().GetMissing().GetGapSize() == SIZE - sent; };
	while (sent < ENOUGH) {
		sendBlock();
		ASSERT_TRUE(i2p.loop.RunUntil(isThere));
	}
	sendBlock();
	// More than 8'000'000 bytes have been unpacked in this tick, so the next block has to wait
	// although it has been sent. The tick after this lets it in.
	EXPECT_FALSE(i2p.loop.RunUntil(isThere, std::chrono::milliseconds(200)));
	Tick();
	EXPECT_TRUE(i2p.loop.RunUntil(isThere));
}
