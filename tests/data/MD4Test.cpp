/*
 * Compares the MD4 digests of no bytes and of "abc" with the published values.
 */
#include "data/MD4.h"

#include <gtest/gtest.h>

#include "support/Mutate.h"

TEST(MD4, DigestsAreTheStandardOnes)
{
	EXPECT_EQ(CalculateMD4({}).Encode(), "31D6CFE0D16AE931B73C59D7E0C089C0");
	EXPECT_EQ(CalculateMD4(BytesOf("abc")).Encode(), "A448017AAF21D8525FC10AE87AA6729D");
}
