/*
 * Compares tags built by the typed constructors with tags made from a type and raw bytes, so each
 * hex string shows how a value is stored. Sent plays the peer, and can therefore also make values
 * too short or malformed for a constructor to produce. The packet tests then check adding and
 * finding children, and the last test keeps one CECValueMap through all its calls, so its lines
 * depend on their order.
 */
#include <gtest/gtest.h>

#include "libs/ec/cpp/ECPacket.h"
#include "libs/ec/cpp/ECValueMap.h"
#include "support/Asserts.h"
#include "support/Hex.h"

namespace {

/// A tag of name 1.
CECTag Sent(ECTagType type, const std::string& hex)
{
	return CECTag::Received(1, type, FromHex(hex), {});
}

} // namespace

TEST(ECTag, EachValueHasItsTypeAndBytes)
{
	EXPECT_EQ(CECTag(1, true), Sent(EC_TAGTYPE_UINT8, "01"));
	// An integer takes the narrowest width that holds its value, whatever its C++ type: 255 fits
	// one byte, 256 needs two (01 00), highest byte first.
	EXPECT_EQ(CECTag(1, 255U), Sent(EC_TAGTYPE_UINT8, "ff"));
	EXPECT_EQ(CECTag(1, uint64_t{7}), Sent(EC_TAGTYPE_UINT8, "07"));
	EXPECT_EQ(CECTag(1, 256U), Sent(EC_TAGTYPE_UINT16, "0100"));
	EXPECT_EQ(CECTag(1, 65536U), Sent(EC_TAGTYPE_UINT32, "00010000"));
	EXPECT_EQ(CECTag(1, 4294967296U), Sent(EC_TAGTYPE_UINT64, "0000000100000000"));
	EXPECT_EQ(CECTag(1, wxString()), Sent(EC_TAGTYPE_STRING, "00"));
	EXPECT_EQ(CECTag(1, wxString::FromUTF8("\xC3\xA9")), Sent(EC_TAGTYPE_STRING, "c3a900"));
	// The text ends at the first zero byte, so the b is lost.
	EXPECT_EQ(CECTag(1, std::string("a\0b", 3)), Sent(EC_TAGTYPE_STRING, "6100"));
	EXPECT_EQ(CECTag(1, 0.1), Sent(EC_TAGTYPE_DOUBLE, "302e3100"));
	// Doubles are stored as text with six significant digits by default, here 1.23457e+06.
	EXPECT_EQ(CECTag(1, 1234567.0), Sent(EC_TAGTYPE_DOUBLE, "312e3233343537652b303600"));
	EXPECT_EQ(CECTag(1, ECIPv4Endpoint{{127, 0, 0, 1}, 4712}), Sent(EC_TAGTYPE_IPV4, "7f0000011268"));
	EXPECT_EQ(CECEmptyTag(1), Sent(EC_TAGTYPE_CUSTOM, ""));
}

TEST(ECTag, NumbersSurviveAsText)
{
	EXPECT_EQ(CECTag(1, 1234567.0).GetDoubleData(), 1234570.0);
	EXPECT_EQ(CECTag(1, 1234567.0, 17).GetDoubleData(), 1234567.0);
	// The text is " +1.5x": the space and the plus are accepted, and reading stops at the x.
	EXPECT_EQ(Sent(EC_TAGTYPE_DOUBLE, "20 2b 31 2e 35 78 00").GetDoubleData(), 1.5);
	EXPECT_EQ(Sent(EC_TAGTYPE_DOUBLE, "6e616e00").GetDoubleData(), 0);
	EXPECT_EQ(Sent(EC_TAGTYPE_DOUBLE, "00").GetDoubleData(), 0);
}

TEST(ECTag, AWrongTypeAnswersZeroAndBlamesTheRightOne)
{
	const CECTag own(1, "text");
	EXPECT_EQ(own.GetInt(), 0U);
	// Taking the assertion must also clear it, or the last check of this test would still find it.
	EXPECT_NE(TakeLastAssertion(), "");

	const CECTag received = Sent(EC_TAGTYPE_STRING, "7800");
	EXPECT_EQ(received.GetInt(), 0U);
	EXPECT_EQ(received.GetMD4Data(), CMD4Hash());
	EXPECT_EQ(CECPacket(EC_OP_NOOP).GetTagByNameSafe(7).GetStringData(), "");
	EXPECT_EQ(TakeLastAssertion(), "");
}

TEST(ECTag, ReceivedValuesThatAreTooShortAreNotReadPastTheirEnd)
{
	EXPECT_EQ(Sent(EC_TAGTYPE_UINT64, "01020304").GetInt(), 0U);
	EXPECT_EQ(Sent(EC_TAGTYPE_HASH16, "0102").GetMD4Data(), CMD4Hash());
	EXPECT_FALSE(Sent(EC_TAGTYPE_I2PADDRESS, "0102").GetAddressData().IsValid());
	// Four bytes hold the address but no port, so the whole endpoint stays at its default.
	EXPECT_EQ(Sent(EC_TAGTYPE_IPV4, "7f000001").GetIPv4Data(), ECIPv4Endpoint());
	EXPECT_EQ(Sent(EC_TAGTYPE_STRING, "6162").GetStringData(), "ab");
	EXPECT_EQ(Sent(EC_TAGTYPE_STRING, "").GetStringData(), "");
}

TEST(ECTag, AnAddedTagIsMovedAndFoundByItsFirstName)
{
	CECPacket packet(EC_OP_NOOP, EC_DETAIL_MINIMAL);
	CECTag tag(EC_TAG_STRING, "first");
	packet.AddTag(std::move(tag));
	packet.AddTag(CECTag(EC_TAG_STRING, "second"));
	EXPECT_EQ(tag, CECEmptyTag(0)); // NOLINT: the state after the move is promised

	EXPECT_EQ(packet.GetTagByName(EC_TAG_STRING)->GetStringData(), "first");
	EXPECT_EQ(packet.GetTagByName(EC_TAG_ECID), nullptr);
	// The packet puts its detail level before the children that AddTag appends.
	EXPECT_EQ(packet.GetChildren().front(), CECTag(EC_TAG_DETAIL_LEVEL, 0U));
	EXPECT_EQ(packet.GetDetailLevel(), EC_DETAIL_MINIMAL);
	EXPECT_EQ(CECPacket(EC_OP_NOOP).GetDetailLevel(), EC_DETAIL_FULL);
}

TEST(ECTag, AssignIfExistLeavesTheTargetOfAMissingChildAlone)
{
	CECPacket packet(EC_OP_NOOP);
	packet.AddTag(CECTag(1, 300U));

	uint32_t number = 5;
	EXPECT_FALSE(packet.AssignIfExist(2, number));
	EXPECT_EQ(number, 5U);
	EXPECT_TRUE(packet.AssignIfExist(1, number));
	EXPECT_EQ(number, 300U);
	// Narrowing keeps the low byte: 300 - 256 = 44.
	EXPECT_EQ(packet.AssignIfExist<uint8_t>(1), 300 % 256);
	EXPECT_TRUE(packet.AssignIfExist<bool>(1));
}

TEST(ECValueMap, OnlyWhatThePeerDoesNotKnowIsAdded)
{
	CECValueMap known;
	// The parent is a new temporary each time, so only the map remembers earlier values.
	const auto added = [&known](CECTag tag) { return CECEmptyTag(0).AddTag(std::move(tag), &known); };

	EXPECT_TRUE(added(CECTag(1, 5U)));
	// Both fives are stored as the same single byte, so the map sees no change.
	EXPECT_FALSE(added(CECTag(1, uint64_t{5})));
	EXPECT_TRUE(added(CECTag(1, 300U)));
	EXPECT_TRUE(added(CECTag(2, "")));
	EXPECT_FALSE(added(CECTag(2, "")));

	const auto group = [](unsigned value) {
		CECTag tag = CECEmptyTag(3);
		tag.AddTag(CECTag(4, value));
		return tag;
	};
	EXPECT_TRUE(added(group(1)));
	EXPECT_FALSE(added(group(1)));
	EXPECT_TRUE(added(group(2)));
	// The name is known, but losing its child counts as a change.
	EXPECT_TRUE(added(CECEmptyTag(3)));
	EXPECT_FALSE(added(CECTag(1, 300U)));
}
