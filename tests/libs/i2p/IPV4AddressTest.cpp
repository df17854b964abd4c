/*
 * Checks that 0x0100007F is read from its lowest byte, 0x7F or 127, and that a refused host leaves
 * the old address.
 */
#include <gtest/gtest.h>

#include "libs/i2p/IPV4Address.h"

TEST(IPV4Address, TakesTheFirstPartFromTheLowestByte)
{
	tarvoIPV4Address address;
	EXPECT_TRUE(address.Hostname(0x0100007FU));
	EXPECT_EQ(address.IPAddress(), "127.0.0.1");
	EXPECT_FALSE(address.Hostname(0U));
	EXPECT_FALSE(address.Hostname(""));
	EXPECT_EQ(address.IPAddress(), "127.0.0.1");
}
