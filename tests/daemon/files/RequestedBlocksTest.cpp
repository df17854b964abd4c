#include "daemon/files/RequestedBlocks.h"

#include <gtest/gtest.h>

#include "data/PartSize.h"

namespace {

CGapList AllMissing(uint64_t size)
{
	CGapList gaps;
	gaps.Init(size, true);
	return gaps;
}

/// Asks for all blocks of the part and returns their number and the last one.
std::pair<unsigned, ByteRange> RequestAll(CRequestedBlocks& blocks, const CGapList& missing, unsigned part)
{
	std::pair<unsigned, ByteRange> result;
	while (const auto block = blocks.FindFreeBlockInPart(missing, part)) {
		blocks.Add(*block);
		++result.first;
		result.second = *block;
	}
	return result;
}

} // namespace

TEST(RequestedBlocks, APartIsDividedIntoBlocksFromItsStart)
{
	CRequestedBlocks blocks;
	const CGapList missing = AllMissing(2 * PARTSIZE + 5);
	const auto [count, last] = RequestAll(blocks, missing, 1);
	EXPECT_EQ(count, 53U);
	EXPECT_EQ(last, (ByteRange{2 * PARTSIZE - 143'360, 2 * PARTSIZE - 1}));
	EXPECT_EQ(RequestAll(blocks, missing, 2).second, (ByteRange{2 * PARTSIZE, 2 * PARTSIZE + 4}));
	EXPECT_EQ(RequestAll(blocks, missing, 0).first, 53U);
}

TEST(RequestedBlocks, OnlyGapsAreAskedForAndOnlyOnce)
{
	CGapList missing;
	missing.Init(PARTSIZE, false);
	missing.AddGap(100, 200);
	missing.AddGap(ZQBLOCKSIZE - 10, ZQBLOCKSIZE + 10);
	CRequestedBlocks blocks;
	std::vector<ByteRange> asked;
	while (const auto block = blocks.FindFreeBlockInPart(missing, 0)) {
		blocks.Add(*block);
		asked.push_back(*block);
	}
	EXPECT_EQ(asked, (std::vector<ByteRange>{
	                     {100, 200}, {ZQBLOCKSIZE - 10, ZQBLOCKSIZE - 1}, {ZQBLOCKSIZE, ZQBLOCKSIZE + 10}}));
	EXPECT_TRUE(blocks.IsRangeRequested({200, 300}));
	EXPECT_FALSE(blocks.IsRangeRequested({201, 300}));
	blocks.Remove({100, 200});
	EXPECT_EQ(blocks.FindFreeBlockInPart(missing, 0), asked.front());
}
