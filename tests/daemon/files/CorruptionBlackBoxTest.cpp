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
			box.TransferredData(start, std::min(start + ZQBLOCKSIZE - 1, THREE_BLOCKS.end), Peer(sender));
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
	EXPECT_EQ(VerdictOn(box, 2), "innocent"); // nobody knows it yet
	Send(box, "xxx", 3);
	EXPECT_TRUE(box.OnRightPart(THREE_BLOCKS, Blocks("abc")));
	EXPECT_EQ(VerdictOn(box, 1), "innocent");
	EXPECT_EQ(VerdictOn(box, 2), "184320/184320!");
	EXPECT_EQ(VerdictOn(box, 3), "innocent");
	EXPECT_FALSE(box.OnRightPart(THREE_BLOCKS, Blocks("abc")));
	box.Free();
	EXPECT_EQ(VerdictOn(box, 2), "innocent");
}

TEST(CorruptionBlackBox, OnePieceOfThreeIsTooMuch)
{
	for (const auto& [good, verdict] : std::vector<std::pair<uint32_t, std::string>>{
	         {374'225, "184320/558545!"}, {374'226, "184320/558546"}}) {
		CCorruptionBlackBox box;
		Send(box, "x--", 1);
		box.OnWrongPart(THREE_BLOCKS, Blocks("Xbc"));
		box.TransferredData(0, good - 1, Peer(1));
		EXPECT_FALSE(box.OnRightPart({0, PARTSIZE - 1}, {}));
		EXPECT_TRUE(box.OnRightPart(THREE_BLOCKS, Blocks("abc")));
		EXPECT_EQ(VerdictOn(box, 1), verdict);
	}
}

TEST(CorruptionBlackBox, ABlockOfSeveralSendersAccusesNobody)
{
	CCorruptionBlackBox box;
	Send(box, "xxx", 1);
	box.TransferredData(THREE_BLOCKS.start + 5, THREE_BLOCKS.start + 9, Peer(2));
	box.OnWrongPart(THREE_BLOCKS, Blocks("XbX"));
	EXPECT_TRUE(box.OnRightPart(THREE_BLOCKS, Blocks("abc")));
	EXPECT_EQ(VerdictOn(box, 1), "184320/368640!"); // for the last one, though it is short
	EXPECT_EQ(VerdictOn(box, 2), "innocent");

	box.TransferredData(THREE_BLOCKS.start + 5, THREE_BLOCKS.end, Peer(2)); // the rest is older than we
	box.OnWrongPart(THREE_BLOCKS, Blocks("Xbc"));
	EXPECT_FALSE(box.OnRightPart(THREE_BLOCKS, Blocks("abc")));
}
