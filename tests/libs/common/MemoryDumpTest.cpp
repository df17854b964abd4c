/*
 * One dump of 17 bytes is compared as text: sixteen bytes fill a row, the newline shows as a blank
 * and other unprintable bytes as dots.
 */
#include "libs/common/MemoryDump.h"

#include <array>

#include <gtest/gtest.h>

TEST(MemoryDump, ShowsBytesAndCharacters)
{
	const std::array<uint8_t, 17> data{
	    'O', 'r', 'v', 'e', 'x', ' ', '\n', 0, 0x7F, 0xE9, '|', '~', 1, 2, 3, 4, 'z'};
	EXPECT_EQ(DumpMemoryToText(data, "packet", false),
	    "packet - ok=false, 17 bytes\n"
	    "00000000  4f 72 76 65 78 20 0a 00  7f e9 7c 7e 01 02 03 04  |Orvex  ...|~....|\n"
	    "00000010  7a                                                |z               |\n");
	EXPECT_EQ(DumpMemoryToText({}), "0 bytes\n");
}
