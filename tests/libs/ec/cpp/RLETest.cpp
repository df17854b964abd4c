/*
 * Checks the run-length coder alone, then as a sender and receiver pair, then through the decoder
 * of download status. Each RLE_Data remembers the previous data and codes only the XOR with it, so
 * both sides must see the same sequence and start afresh together.
 */
#include <gtest/gtest.h>

#include "libs/ec/cpp/ECTag.h"
#include "libs/ec/cpp/PartFileEncoderData.h"
#include "libs/ec/cpp/RLE.h"
#include "support/Hex.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Coded(const Bytes& plain)
{
	return RLE_Data().Encode(plain).bytes;
}

} // namespace

TEST(RLE, RunsTakeThreeBytes)
{
	EXPECT_EQ(Coded({5, 5, 5, 7}), FromHex("05050307"));
	EXPECT_EQ(Coded({9}), FromHex("09"));
	EXPECT_EQ(Coded({9, 9}), FromHex("090902"));
	// A count is one byte, so a run ends at 255 and the 256th zero stands alone.
	EXPECT_EQ(Coded(Bytes(256)), FromHex("0000ff00"));
	EXPECT_EQ(Coded(Bytes(257)), FromHex("0000ff000002"));
	EXPECT_EQ(Coded({}), FromHex(""));
}

TEST(RLE, OnlyTheDifferenceTravels)
{
	RLE_Data sender;
	RLE_Data receiver;
	const auto send = [&](const Bytes& plain, const std::string& coded, bool changed) {
		const RLE_Data::Coded result = sender.Encode(plain);
		EXPECT_EQ(result.bytes, FromHex(coded));
		EXPECT_EQ(result.changed, changed);
		const std::span<const uint8_t> decoded = receiver.Decode(result.bytes);
		EXPECT_EQ(Bytes(decoded.begin(), decoded.end()), plain);
	};
	send({1, 2, 3}, "010203", true);
	// Against 1, 2, 3 the XOR is 0, 0, 7: a run of two zeros, then 07.
	send({1, 2, 4}, "00000207", true);
	send({1, 2, 4}, "000003", false);
	// Bytes beyond the old length are compared with zero, so both sevens travel unchanged.
	send({1, 2, 4, 7, 7}, "000003070702", true);
	send({1, 3}, "0001", true);
	send({}, "", true);
	send({7}, "07", true);

	sender.ResetEncoder();
	receiver = RLE_Data();
	send({7}, "07", true);
}

TEST(RLE, StatusOfADownloadComesBack)
{
	RLE_Data parts;
	RLE_Data gaps;
	PartFileEncoderData download;
	const CECTag partsTag(1, parts.Encode(std::vector<uint16_t>{3, 300, 0}).bytes);
	// Each part count gets one byte, so 300 is capped at 255.
	EXPECT_EQ(partsTag, CECTag(1, FromHex("03ff00")));
	EXPECT_EQ(download.DecodeParts(partsTag), (std::vector<uint16_t>{3, 255, 0}));

	const std::vector<uint64_t> values{0x0102030405060708, 0x1112131415161718};
	const CECTag gapsTag(1, gaps.Encode(values).bytes);
	EXPECT_EQ(gapsTag, CECTag(1, FromHex("08180717061605150414031302120111")));
	EXPECT_EQ(download.DecodeGaps(gapsTag), values);
	// The run unpacks to nine fives; eight make one value and the ninth is dropped.
	EXPECT_EQ(download.DecodeReqs(CECTag(1, Bytes{5, 5, 9})), (std::vector<uint64_t>{0x0505050505050505}));
}
