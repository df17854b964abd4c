/*
 * Checks that the answer to whether all bits are set stays right through resizing and single
 * changes.
 */
#include "data/BitVector.h"

#include <gtest/gtest.h>

#include "support/Asserts.h"

TEST(BitVector, KnowsWhetherAllBitsAreSet)
{
	BitVector bits;
	EXPECT_FALSE(bits.AllBitsSet());

	bits.setsize(10, true);
	EXPECT_TRUE(bits.AllBitsSet());
	bits.set(3, false);
	// Clearing a cleared bit again must not count twice.
	bits.set(3, false);
	EXPECT_FALSE(bits.AllBitsSet());
	// Bit 0 is the lowest of its byte: 0xFF without 0x08 is 0xF7.
	EXPECT_EQ(bits.GetData()[0], 0xF7);
	bits.set(3, true);
	EXPECT_TRUE(bits.AllBitsSet());

	bits.setsize(10, false);
	for (std::size_t i = 0; i < 10; ++i) {
		EXPECT_FALSE(bits.AllBitsSet());
		bits.set(i, true);
	}
	EXPECT_TRUE(bits.AllBitsSet());
	EXPECT_EQ(bits.GetData()[1], 0x03);
}

TEST(BitVector, BitsOutsideAreReportedAndIgnored)
{
	BitVector bits(10, false);
	bits.set(10, true);
	EXPECT_NE(TakeLastAssertion(), "");
	EXPECT_FALSE(bits.get(10));
	EXPECT_NE(TakeLastAssertion(), "");
	EXPECT_EQ(bits.GetData()[1], 0);
}
