/*
 * Checks the parsing of dotted addresses into numbers and the judgement whether such a number can
 * be a host.
 */
#include "data/AddressHelpers.h"

#include <gtest/gtest.h>

TEST(AddressHelpers, FourNumbersAreAnAddress)
{
	// The first number lands in the lowest byte, so 10 becomes the final 0A.
	EXPECT_EQ(StringIPtoUint32(" 10.0.0.1 "), 0x0100000A);
	EXPECT_EQ(StringIPtoUint32("001.002.003.004"), 0x04030201);
	// 4294967297 is 2^32 + 1 and would pass as 1 if it wrapped.
	for (const char* bad :
	    {"", "1.2.3", "1.2.3.4.5", "1..2.3", "1.2.3.", "256.1.1.1", "1.2.3.4294967297", "1.2.3.x"}) {
		EXPECT_EQ(StringIPtoUint32(bad), std::nullopt) << bad;
	}
}

TEST(AddressHelpers, ReservedAddressesAreNoHosts)
{
	struct Case {
		const char* address;
		bool isGood, isGoodOutside;
	};
	for (const Case& c :
	    {Case{"8.8.8.8", true, true}, {"192.168.1.1", true, false}, {"172.31.9.9", true, false},
	        {"172.32.0.1", true, true}, {"127.0.0.1", false, false}, {"239.1.2.3", false, false}}) {
		const uint32_t ip = StringIPtoUint32(c.address).value();
		EXPECT_EQ(IsGoodIP(ip, false), c.isGood) << c.address;
		EXPECT_EQ(IsGoodIP(ip, true), c.isGoodOutside) << c.address;
	}
}
