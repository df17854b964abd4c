/*
 * Checks the list of missing byte ranges of a file, whose ends are inclusive. The first tests use
 * small hand-made cases for joining, cutting and part numbers. The last one applies random changes
 * to the list and to a simple map of cells and compares the two after each.
 */
#include "data/GapList.h"

#include <random>
#include <string>

#include <gtest/gtest.h>

#include "data/PartSize.h"
#include "libs/common/Exceptions.h"
#include "support/Asserts.h"

namespace {

std::string Ranges(const CGapList& gaps)
{
	std::string text;
	for (const CGapList::Gap& gap : gaps) {
		text += (text.empty() ? "" : " ") + std::to_string(gap.start) + "-" + std::to_string(gap.end);
	}
	return text;
}

CGapList Complete(uint64_t size)
{
	CGapList gaps;
	gaps.Init(size, false);
	return gaps;
}

} // namespace

TEST(GapList, NeighboursBecomeOne)
{
	CGapList gaps = Complete(100);
	gaps.AddGap(10, 19);
	gaps.AddGap(20, 29);
	gaps.AddGap(31, 40);
	EXPECT_EQ(Ranges(gaps), "10-29 31-40");
	// Byte 30 alone closes the hole between both gaps; 10 to 40 are then 31 bytes.
	gaps.AddGap(30, 30);
	gaps.AddGap(15, 18);
	EXPECT_EQ(Ranges(gaps), "10-40");
	EXPECT_EQ(gaps.GetGapSize(), 31U);
}

TEST(GapList, RangesOutsideTheFileAreCutOrIgnored)
{
	CGapList gaps = Complete(100);
	gaps.AddGap(5, 2);
	gaps.AddGap(100, 200);
	// A single unsigned argument is a part number, not a byte, and a file of 100 bytes has no part
	// 7.
	gaps.AddGap(7U);
	EXPECT_EQ(Ranges(gaps), "");
	gaps.AddGap(90, 200);
	gaps.FillGap(5, 2);
	EXPECT_EQ(Ranges(gaps), "90-99");
	EXPECT_FALSE(gaps.IsComplete(5, 2));
	gaps.Init(0, true);
	gaps.AddGap(0, 0);
	EXPECT_EQ(Ranges(gaps), "");
	EXPECT_THROW(gaps.Init(UINT64_MAX, true), CInvalidParamsEx); // a damaged record
	EXPECT_EQ(gaps.GetGapSize(), 0U);
	EXPECT_NE(TakeLastAssertion(), "");
}

TEST(GapList, CountsThePartsOfAFile)
{
	CGapList gaps;
	gaps.Init(3 * PARTSIZE, true);
	EXPECT_EQ(Ranges(gaps), "0-29183999");
	EXPECT_FALSE(gaps.IsComplete(2U));
	// A file of exactly three parts has an empty part 3 that counts as complete; part 4 is
	// outside.
	EXPECT_TRUE(gaps.IsComplete(3U));
	EXPECT_FALSE(gaps.IsComplete(4U));

	gaps.Init(PARTSIZE + 1, true);
	EXPECT_EQ(gaps.GetGapSize(1U), 1U);
	gaps.FillGap(1U);
	EXPECT_TRUE(gaps.IsComplete(1U));
	EXPECT_FALSE(gaps.IsComplete(2U));
	EXPECT_EQ(Ranges(gaps), "0-9727999");
	EXPECT_NE(TakeLastAssertion(), "") << "two parts that don't exist";
}

TEST(GapList, AgreesWithAPlainMapOfItsBytes)
{
	constexpr uint64_t CELL = PARTSIZE / 4; // the file is 4 parts of 4 cells, the last part is short
	constexpr std::size_t CELLS = 15;
	// Seeded with the default, so a failing round comes again in the next run.
	std::mt19937 random;
	std::vector<bool> missing(CELLS, false);
	CGapList gaps = Complete(CELLS * CELL);
	for (int round = 0; round < 3000; ++round) {
		const std::size_t first = random() % CELLS;
		const std::size_t last = first + random() % (CELLS - first);
		const bool add = random() % 2 == 0;
		add ? gaps.AddGap(first * CELL, (last + 1) * CELL - 1)
		    : gaps.FillGap(first * CELL, (last + 1) * CELL - 1);
		std::fill(
		    missing.begin() + static_cast<long>(first), missing.begin() + static_cast<long>(last) + 1, add);

		uint64_t total = 0;
		for (unsigned part = 0; part < 4; ++part) {
			uint64_t inPart = 0;
			// Part 3 has just the cells 12 to 14, hence the limit.
			for (std::size_t cell = part * 4; cell < std::min<std::size_t>(CELLS, part * 4 + 4); ++cell) {
				inPart += missing[cell] ? CELL : 0;
				// Whole cells are changed, so the first byte speaks for its cell.
				ASSERT_EQ(gaps.IsComplete(cell * CELL, cell * CELL), !missing[cell]);
			}
			ASSERT_EQ(gaps.GetGapSize(part), inPart);
			ASSERT_EQ(gaps.IsComplete(part), inPart == 0);
			total += inPart;
		}
		ASSERT_EQ(gaps.GetGapSize(), total);
	}
}
