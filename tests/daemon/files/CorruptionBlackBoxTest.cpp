#include "daemon/files/CorruptionBlackBox.h"

#include <gtest/gtest.h>

#include "data/PartSize.h"

namespace {

CI2PAddress Peer(uint8_t number)
{
	CI2PAddress::Raw bytes{1, 2, 3, 4, number}; // the first four can be chosen freely
	return CI2PAddress::FromBinary(bytes);
}

/// Whom the right part accuses: "peer: corrupt/checked bytes", with "!" when he is to be banned.
std::string Accused(CCorruptionBlackBox& box, const ByteRange& part, const std::vector<CAICHHash>& blocks)
{
	std::string text;
	for (const auto& suspect : box.OnRightPart(part, blocks)) {
		text += std::to_string(suspect.sender.GetRaw()[4]) + ": " + std::to_string(suspect.corruptBytes) +
		        "/" + std::to_string(suspect.checkedBytes) + (suspect.isGuilty ? "! " : " ");
	}
	return text;
}

/// One for each block of a part.
std::vector<CAICHHash> Blocks(const std::string& letters)
{
	std::vector<CAICHHash> hashes;
	for (const char letter : letters) {
		hashes.emplace_back().GetRawHash()[0] = static_cast<uint8_t>(letter);
	}
	return hashes;
}

constexpr ByteRange THREE_BLOCKS{PARTSIZE, PARTSIZE + 2 * ZQBLOCKSIZE + 999};

/// Each letter is a block of THREE_BLOCKS.
void Send(CCorruptionBlackBox& box, const std::string& blocks, uint8_t sender)
{
	for (std::size_t i = 0; i < blocks.size(); ++i) {
		const uint64_t start = THREE_BLOCKS.start + i * ZQBLOCKSIZE;
		if (blocks[i] == 'x') {
			const ByteRange block{start, std::min(start + ZQBLOCKSIZE - 1, THREE_BLOCKS.end)};
			box.TransferredData(block, Peer(sender), block.GetLength());
		}
	}
}

} // namespace

TEST(CorruptionBlackBox, TheSenderOfWrongBlocksIsFoundWhenThePartIsRight)
{
	CCorruptionBlackBox box;
	Send(box, "x-x", 1);
	Send(box, "-x-", 2);
	box.OnWrongPart(THREE_BLOCKS, Blocks("aXc"));
	Send(box, "xxx", 3);
	EXPECT_EQ(Accused(box, THREE_BLOCKS, Blocks("abc")), "2: 184320/184320! ");

	Send(box, "x--", 4);
	box.OnWrongPart(THREE_BLOCKS, Blocks("Xbc"));
	EXPECT_EQ(Accused(box, THREE_BLOCKS, Blocks("abc")), "4: 184320/184320! ") << "and nobody twice";
}

TEST(CorruptionBlackBox, OnePieceOfThreeIsTooMuch)
{
	for (const auto& [good, verdict] : std::vector<std::pair<uint32_t, std::string>>{
	         {374'225, "1: 184320/558545! "}, {374'226, "1: 184320/558546 "}}) {
		CCorruptionBlackBox box;
		Send(box, "x--", 1);
		box.OnWrongPart(THREE_BLOCKS, Blocks("Xbc"));
		box.TransferredData({0, good - 1}, Peer(1), good);
		EXPECT_EQ(Accused(box, {0, PARTSIZE - 1}, {}), "");
		EXPECT_EQ(Accused(box, THREE_BLOCKS, Blocks("abc")), verdict);
	}
}

TEST(CorruptionBlackBox, InTheEndWhoHasSentNothingWrongIsBelieved)
{
	constexpr ByteRange OTHER_PART{0, PARTSIZE - 1};
	CCorruptionBlackBox box;
	Send(box, "xx-", 1);
	Send(box, "--x", 2);
	box.OnWrongPart(THREE_BLOCKS, Blocks("abX"));
	box.TransferredData({0, 999}, Peer(2), 1'000);
	box.TransferredData({1'000, 2'999}, Peer(3), 500); // compressed
	box.BelieveTheRest();
	EXPECT_EQ(box.TakeEarned(), (std::map<CI2PAddress, uint64_t>{{Peer(3), 500}}));
	EXPECT_EQ(Accused(box, OTHER_PART, {}), "");
	EXPECT_TRUE(box.TakeEarned().empty()) << "nobody is paid twice";
}

TEST(CorruptionBlackBox, ABlockOfSeveralSendersAccusesNobody)
{
	CCorruptionBlackBox box;
	Send(box, "xxx", 1);
	box.TransferredData({THREE_BLOCKS.start + 5, THREE_BLOCKS.start + 9}, Peer(2), 5);
	box.OnWrongPart(THREE_BLOCKS, Blocks("XbX"));
	EXPECT_EQ(Accused(box, THREE_BLOCKS, Blocks("abc")), "1: 184320/368640! "); // the last one is short

	box.TransferredData({THREE_BLOCKS.start + 5, THREE_BLOCKS.end}, Peer(2), 5); // the rest is older than we
	box.OnWrongPart(THREE_BLOCKS, Blocks("Xbc"));
	EXPECT_EQ(Accused(box, THREE_BLOCKS, Blocks("abc")), "");
}

TEST(CorruptionBlackBox, RightBytesAreWorthWhatHasTravelledForThem)
{
	CCorruptionBlackBox box;
	box.TransferredData({PARTSIZE, PARTSIZE + 99}, Peer(1), 50);
	box.TransferredData({PARTSIZE + 60, PARTSIZE + 99}, Peer(2), 40); // in place of those before
	EXPECT_TRUE(box.TakeEarned().empty()) << "nothing is proved";
	EXPECT_EQ(Accused(box, THREE_BLOCKS, {}), "");
	EXPECT_EQ(box.TakeEarned(), (std::map<CI2PAddress, uint64_t>{{Peer(1), 30}, {Peer(2), 40}}));
}
