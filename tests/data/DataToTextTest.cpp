/*
 * Checks the texts for states and opcodes, above all what comes back for a number without a name.
 * The fallback differs by function: "Unknown", a question mark, an empty text or the number
 * itself.
 */
#include "data/DataToText.h"

#include <gtest/gtest.h>

#include "support/Asserts.h"

TEST(DataToText, NumbersWithoutANameSaySo)
{
	EXPECT_EQ(TagIdToString(0x9A), "ST_FILES");
	EXPECT_EQ(TagIdToString(0x95), "Unknown");
	EXPECT_EQ(ED2KOpcodeToString(0xF0FF), "INV_SERV_DESC_LEN");
	EXPECT_EQ(ED2KOpcodeToString(-1), "unknown(-1)");
	EXPECT_EQ(KadOpcodeToString(0x21), "unknown (21)");
	EXPECT_EQ(ClientSoftwareToString(8), "");
	EXPECT_EQ(OriginToText(0), "Unknown");
	EXPECT_EQ(ConvertStateToStr(9), "?");
}

TEST(DataToText, TheProtocolDecidesWhatAnOpcodeMeans)
{
	EXPECT_EQ(OpcodeToString(0x05, 0x1E), "KADEMLIA2_PING");
	// 0x1E is 30 in decimal; KadOpcodeToString above prints 0x21 in hexadecimal instead.
	EXPECT_EQ(OpcodeToString(0x02, 0x1E), "unknown(30)");
	EXPECT_EQ(OpcodeToString(0x04, 0x54), "OP_MULTIPACKET");
	EXPECT_EQ(OpcodeToString(0x08, 0x54), "unknown");
}

TEST(DataToText, OnlyAPriorityThatCannotBeIsReported)
{
	EXPECT_EQ(DownloadStateToStr(DS_ONQUEUE, true), "Queue Full");
	EXPECT_EQ(DownloadStateToStr(DS_NONE, false), "Unknown");
	EXPECT_EQ(DownloadStateToStr(4, false), "Unknown"); // a newer daemon's
	EXPECT_EQ(PriorityToStr(2, true), "Auto [Hi]");
	// Still empty after the unknown state 4, so only the impossible priority below raises an
	// assertion.
	EXPECT_EQ(TakeLastAssertion(), "");
	EXPECT_EQ(PriorityToStr(3, true), "Unknown");
	EXPECT_NE(TakeLastAssertion(), "");
}
