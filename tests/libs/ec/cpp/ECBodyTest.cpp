/*
 * Packets are turned into bytes and back, in a full form with numbers of fixed width and a brief
 * one with numbers written like UTF-8. Expected bytes are spelled out in hexadecimal, so a change
 * on both sides at once would still show. The reader must refuse what is cut, too deep or too
 * numerous with CInvalidPacket, while the writer throws CInvalidParamsEx for a packet that the
 * format can't hold. Compressed bodies are unfolded under a limit before they are read.
 */
#include <gtest/gtest.h>

#include "libs/common/Exceptions.h"
#include "libs/ec/cpp/ECBody.h"
#include "libs/ec/cpp/ECNumber.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

// Has a tag with both a value and a child, and one with neither.
CECPacket SamplePacket()
{
	CECTag parent(0x0300, 0x12345U);
	parent.AddTag(CECTag(0x0301, "x"));
	CECPacket packet(EC_OP_LOG);
	packet.AddTag(std::move(parent));
	packet.AddTag(CECEmptyTag(EC_TAG_CAPABILITY_ZLIB));
	return packet;
}

// Returns the reason without the prefix up to the first colon, or an empty text if the packet was
// accepted. Other exceptions pass through and fail the test.
std::string WhyRefused(std::span<const uint8_t> body, bool utf8Numbers = false)
{
	try {
		static_cast<void>(ReadPacket(body, utf8Numbers));
	} catch (const CInvalidPacket& problem) {
		return problem.what().AfterFirst(':').Mid(1).utf8_string();
	}
	return "";
}

/// Tags inside tags, each the only child of the one before.
std::vector<uint8_t> NestedTags(unsigned depth)
{
	std::vector<uint8_t> body = FromHex("01 0001");
	for (unsigned left = depth; left > 1; --left) {
		// A tag around another adds 9 bytes: 2 of name, 1 of type, 4 of length and 2 for the count
		// of children. The length leaves out the tag's own 7 bytes and its count. With left at 2
		// it is 9 - 2 = 7, just the innermost tag.
		const unsigned length = 9 * (left - 1) - 2;
		// The lowest bit of the name says that a count of children follows.
		for (const unsigned byte : {0U, 1U, 1U, 0U, 0U, length / 256, length % 256, 0U, 1U}) {
			body.push_back(static_cast<uint8_t>(byte));
		}
	}
	const std::vector<uint8_t> leaf = FromHex("0000 01 00000000");
	body.insert(body.end(), leaf.begin(), leaf.end());
	return body;
}

} // namespace

TEST(ECNumber, EachRangeHasItsLength)
{
	for (const auto& [value, hex] : std::vector<std::pair<uint32_t, std::string>>{
	         {0x7F, "7F"},
	         {0x80, "C2 80"},
	         {0x7FF, "DF BF"},
	         {0x800, "E0 A0 80"},
	         {0xFFFF, "EF BF BF"},
	         {0x10000, "F0 90 80 80"},
	         {0x200000, "F8 88 80 80 80"},
	         {0x7FFFFFFF, "FD BF BF BF BF BF"},
	     }) {
		std::array<uint8_t, MAX_UTF8_NUMBER> bytes{};
		const std::size_t length = EncodeUTF8Number(bytes, value);
		EXPECT_EQ(HexOf(std::span(bytes).first(length)), hex);
		uint32_t decoded = 0;
		// The decoder gets the whole array, so it must find the end of the number by itself.
		EXPECT_EQ(DecodeUTF8Number(decoded, bytes), length);
		EXPECT_EQ(decoded, value);
	}
	std::array<uint8_t, MAX_UTF8_NUMBER> bytes{};
	// Six bytes carry 31 bits, so this value has no form and the length is 0.
	EXPECT_EQ(EncodeUTF8Number(bytes, 0x80000000), 0U);
}

TEST(ECNumber, OtherFormsAreRefused)
{
	// Besides cut numbers and wrong first or second bytes there are numbers written longer than
	// needed: c1bf would be 0x7F and e09fbf 0x7FF.
	for (const char* hex : {"", "80", "c1bf", "c2", "c2c2", "e09fbf", "fe8080808080", "ff8080808080"}) {
		uint32_t value = 0;
		EXPECT_EQ(DecodeUTF8Number(value, FromHex(hex)), 0U) << hex;
	}
}

TEST(ECBody, APacketHasTheseBytes)
{
	const CECPacket packet = SamplePacket();
	// The parent takes 7 bytes, 2 for its count, 9 for the child with "x" and its zero byte, and 4
	// for the value. The empty tag takes 7.
	EXPECT_EQ(packet.GetTagLen(), 22U + 7U);
	const std::vector<uint8_t> full = WritePacket(packet, false);
	// The name 0x0300 is doubled and gets 1 for its child, hence 0601. The length 0d is 9 for the
	// child and 4 for the value, without the count.
	EXPECT_EQ(full, FromHex("380002 0601040000000d0001 06020600000002 7800 00012345 00180100000000"));
	const std::vector<uint8_t> brief = WritePacket(packet, true);
	// The length of the parent is still 0d, as in the full form, although the child takes just 6
	// bytes here. The value itself isn't shortened.
	EXPECT_EQ(brief, FromHex("3802 d881040d01 d8820602 7800 00012345 180100"));

	for (const CECPacket& read : {ReadPacket(full, false), ReadPacket(brief, true)}) {
		EXPECT_EQ(read.GetOpCode(), EC_OP_LOG);
		EXPECT_EQ(read, packet);
	}
}

TEST(ECBody, ANumberTooLargeForItsFieldIsCut)
{
	// The number c4ac is 300, and the opcode keeps its lower 8 bits, 44.
	EXPECT_EQ(ReadPacket(FromHex("c4ac 00"), true).GetOpCode(), 300 % 256);
}

TEST(ECBody, WhatTheBytesPromiseMustBeThere)
{
	EXPECT_EQ(WhyRefused({}), "ReadBufferFromSocket: not enough data (0 < 1)");
	EXPECT_EQ(WhyRefused(FromHex("01 0001")), "ReadBufferFromSocket: not enough data (0 < 2)");
	// The promised length is compared with the one byte that is left.
	EXPECT_EQ(WhyRefused(FromHex("01 0001 0000 01 ffffffff 00")),
	    "ReadBufferFromSocket: not enough data (1 < 4294967295)");
	// The parent promises 6 bytes, but its child already takes 7.
	EXPECT_EQ(WhyRefused(FromHex("01 0001 0001 01 00000006 0001 0000 01 00000000")),
	    "a tag is shorter than its children");
	EXPECT_EQ(WhyRefused(FromHex("01 c1bf"), true), "no valid number");
}

TEST(ECBody, TagsNestSixtyFourDeepAndNoDeeper)
{
	EXPECT_EQ(WhyRefused(NestedTags(64)), "");
	EXPECT_EQ(WhyRefused(NestedTags(65)), "tags are nested too deep");

	CECTag nested = CECEmptyTag(1);
	// The loop wraps the first tag 64 times, which makes 65 levels. Here it is the writer that
	// refuses.
	for (unsigned depth = 1; depth < 65; ++depth) {
		CECTag outer = CECEmptyTag(1);
		outer.AddTag(std::move(nested));
		nested = std::move(outer);
	}
	CECPacket packet(EC_OP_NOOP);
	packet.AddTag(std::move(nested));
	EXPECT_THROW(static_cast<void>(WritePacket(packet, false)), CInvalidParamsEx);
}

/// They would take a gigabyte, and hardly half a megabyte on their way.
TEST(ECBody, MillionsOfEmptyTagsAreRefused)
{
	CECTag list = CECEmptyTag(1);
	for (int i = 0; i < 70; ++i) {
		// The list and its children are 71 tags.
		list.AddTag(CECEmptyTag(1));
	}
	CECPacket packet(EC_OP_NOOP);
	packet.AddTag(std::move(list));
	const std::vector<uint8_t> one = WritePacket(packet, true);
	// The count efbfbe is 0xFFFE, so the lists together hold over 4.6 million tags, while no
	// single count is too large.
	std::vector<uint8_t> body = FromHex("01 efbfbe");
	for (std::size_t i = 0; i < CECTag::MAX_CHILDREN; ++i) {
		// Leaves out the opcode and the count of the packet, one byte each in the brief form.
		body.insert(body.end(), one.begin() + 2, one.end());
	}
	EXPECT_EQ(WhyRefused(body, true), "too many tags");
}

TEST(ECBody, TheSenderCountsChildren)
{
	CECPacket packet(EC_OP_NOOP);
	for (std::size_t i = 0; i < CECTag::MAX_CHILDREN; ++i) {
		packet.AddTag(CECEmptyTag(1));
	}
	EXPECT_EQ(ReadPacket(WritePacket(packet, false), false), packet);
	// The packet takes one child too many without complaint, and the error comes when it is
	// written.
	packet.AddTag(CECEmptyTag(1));
	EXPECT_THROW(static_cast<void>(WritePacket(packet, false)), CInvalidParamsEx);
}

TEST(ECBody, CompressedDataUnfoldsWholeAndWithinTheLimit)
{
	const std::vector<uint8_t> body(100000, 7);
	std::vector<uint8_t> data = DeflateBody(body);
	EXPECT_LT(data.size(), 1000U);
	// A limit equal to the size is enough, and one byte less is refused.
	EXPECT_EQ(InflateBody(data, body.size()), body);
	EXPECT_THROW(static_cast<void>(InflateBody(data, body.size() - 1)), CInvalidPacket);
	// The data could be unfolded, but its end is missing and so it isn't complete.
	data.pop_back();
	EXPECT_THROW(static_cast<void>(InflateBody(data, body.size())), CInvalidPacket);
	EXPECT_THROW(static_cast<void>(InflateBody({}, body.size())), CInvalidPacket);
}

TEST(ECBody, DamagedPacketsAreReadOrRefused)
{
	const CECPacket packet = SamplePacket();
	const std::vector<uint8_t> body = WritePacket(packet, false);
	ForEachMutation({body, WritePacket(packet, true), DeflateBody(body)}, [](std::span<const uint8_t> input) {
		// Just the one exception meant for bad input is accepted, so another one fails the test.
		const auto ignoreRefusal = [](auto read) {
			try {
				read();
			} catch (const CInvalidPacket&) {
			}
		};
		// Asking for the length walks through the tags that were read.
		ignoreRefusal([&] { static_cast<void>(ReadPacket(input, false).GetTagLen()); });
		ignoreRefusal([&] { static_cast<void>(ReadPacket(input, true).GetTagLen()); });
		ignoreRefusal([&] { static_cast<void>(ReadPacket(InflateBody(input, 16384), false)); });
	});
}
