#include "daemon/files/CorruptionBlackBox.h"

#include <gtest/gtest.h>

#include "data/PartSize.h"

namespace {

CI2PAddress Peer(uint8_t number)
{
	CI2PAddress::Raw bytes{1, 2, 3, 4, number}; // the first four can be chosen freely
	return CI2PAddress::FromBinary(bytes);
}

/// "corrupt/checked" bytes of the peer, with "!" when he is to be banned.
std::string VerdictOn(const CCorruptionBlackBox& box, uint8_t number)
{
	for (const auto& suspect : box.EvaluateData()) {
		if (suspect.sender == Peer(number)) {
			return std::to_string(suspect.corruptBytes) + "/" + std::to_string(suspect.checkedBytes) +
			       (suspect.isGuilty ? "!" : "");
		}
	}
	return "innocent";
}

} // namespace

TEST(CorruptionBlackBox, TheSenderOfWrongBytesIsFound)
{
	CCorruptionBlackBox box;
	box.TransferredData(0, 999, Peer(1));
	box.TransferredData(1000, 1999, Peer(2));
	box.VerifiedData(true, 0, 0, 999);
	box.VerifiedData(false, 0, 1000, 1999);
	EXPECT_EQ(VerdictOn(box, 1), "innocent");
	EXPECT_EQ(VerdictOn(box, 2), "184320/184320!"); // a whole block at least
	box.Free();
	EXPECT_EQ(VerdictOn(box, 2), "innocent");
}

TEST(CorruptionBlackBox, OnePieceOfThreeIsTooMuch)
{
	for (const auto& [good, verdict] : std::vector<std::pair<uint32_t, std::string>>{
	         {374'225, "184320/558545!"}, {374'226, "184320/558546"}}) {
		CCorruptionBlackBox box;
		box.TransferredData(0, ZQBLOCKSIZE + good - 1, Peer(1));
		box.VerifiedData(false, 0, 0, ZQBLOCKSIZE - 1);
		box.VerifiedData(true, 0, ZQBLOCKSIZE, ZQBLOCKSIZE + good - 1);
		EXPECT_EQ(VerdictOn(box, 1), verdict);
	}
}

TEST(CorruptionBlackBox, EachByteIsCountedOnceAndForItsLastSender)
{
	CCorruptionBlackBox box;
	box.TransferredData(PARTSIZE - 1000, PARTSIZE + 999'999, Peer(1));
	box.TransferredData(PARTSIZE + 100'000, PARTSIZE + 399'999, Peer(2));
	box.VerifiedData(false, 1, 0, 999'999);
	box.VerifiedData(false, 1, 0, 999'999);
	EXPECT_EQ(VerdictOn(box, 1), "784320/784320!"); // 100,000 bytes before and 600,000 behind
	EXPECT_EQ(VerdictOn(box, 2), "300000/300000!");
	box.VerifiedData(true, 0, 0, PARTSIZE - 1);
	EXPECT_EQ(VerdictOn(box, 1), "784320/785320!");
}
