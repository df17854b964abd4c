/*
 * Feeds a record of who sent which bytes, and checks whom it accuses and whom it credits. Data is
 * first noted with its sender; a wrong part is then reported with the hashes found, and when the
 * same part is right later, comparing both sets of hashes shows which blocks had been wrong.
 * Ranges include their last byte. The hashes here are single letters, so a differing letter means
 * a differing block.
 */
#include "daemon/files/CorruptionBlackBox.h"

#include <gtest/gtest.h>

#include "data/PartSize.h"

namespace {

CI2PAddress Peer(uint8_t number)
{
	// Accused reads the number back from the fifth byte to name the peer.
	CI2PAddress::Raw bytes{1, 2, 3, 4, number}; // the first four can be chosen freely
	return CI2PAddress::FromBinary(bytes);
}

/// Whom the right part accuses: "peer: corrupt/checked bytes", with "!" when he is to be banned.
std::string Accused(CCorruptionBlackBox& box, const ByteRange& part, const HashedPart& actual)
{
	std::string text;
	for (const auto& suspect : box.OnRightPart(part, actual)) {
		text += std::to_string(suspect.sender.GetRaw()[4]) + ": " + std::to_string(suspect.corruptBytes) +
		        "/" + std::to_string(suspect.checkedBytes) + (suspect.isGuilty ? "! " : " ");
	}
	return text;
}

/// One for each block of a part.
HashedPart Blocks(const std::string& letters)
{
	HashedPart part;
	for (const char letter : letters) {
		// The letter becomes the first byte of an otherwise equal hash, so "aXc" and "abc" differ
		// in the second block alone.
		part.blocks.emplace_back().GetRawHash()[0] = static_cast<uint8_t>(letter);
	}
	return part;
}

// Two full blocks and one of 1000 bytes, at the start of the second part.
constexpr ByteRange THREE_BLOCKS{PARTSIZE, PARTSIZE + 2 * ZQBLOCKSIZE + 999};

/// Each letter is a block of THREE_BLOCKS.
void Send(CCorruptionBlackBox& box, const std::string& blocks, uint8_t sender)
{
	for (std::size_t i = 0; i < blocks.size(); ++i) {
		const uint64_t start = THREE_BLOCKS.start + i * ZQBLOCKSIZE;
		if (blocks[i] == 'x') {
			// The last block is cut at the end of the range, as it is shorter than the others.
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
	// Only the middle block differs between "aXc" and "abc", and peer 2 had sent it. Peers 1 and 3
	// sent nothing wrong and aren't named.
	EXPECT_EQ(Accused(box, THREE_BLOCKS, Blocks("abc")), "2: 184320/184320! ");

	Send(box, "x--", 4);
	box.OnWrongPart(THREE_BLOCKS, Blocks("Xbc"));
	EXPECT_EQ(Accused(box, THREE_BLOCKS, Blocks("abc")), "4: 184320/184320! ") << "and nobody twice";
}

TEST(CorruptionBlackBox, OnePieceOfThreeIsTooMuch)
{
	// The verdict changes at 33 percent: 33 percent of 558,545 is 184,319.85, less than the
	// 184,320 wrong bytes, while 33 percent of 558,546 is 184,320.18, which is more.
	for (const auto& [good, verdict] : std::vector<std::pair<uint32_t, std::string>>{
	         {374'225, "1: 184320/558545! "}, {374'226, "1: 184320/558546 "}}) {
		CCorruptionBlackBox box;
		Send(box, "x--", 1);
		box.OnWrongPart(THREE_BLOCKS, Blocks("Xbc"));
		box.TransferredData({0, good - 1}, Peer(1), good);
		// The other part must be judged first, so that its good bytes already count as checked
		// when the wrong block is found.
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
	// Peer 3 gets the 500 bytes that travelled, not the 2,000 they unpacked to. Peers 1 and 2 both
	// sent something of the wrong part and get nothing.
	EXPECT_EQ(box.TakeEarned(), (std::map<CI2PAddress, uint64_t>{{Peer(3), 500}}));
	EXPECT_EQ(Accused(box, OTHER_PART, {}), "");
	EXPECT_TRUE(box.TakeEarned().empty()) << "nobody is paid twice";
}

/// What hashing finds that knows the bytes by letters, too: those of senders of wrong ones are told apart.
HashedPart WithPieces(const CCorruptionBlackBox& box, HashedPart part, const std::string& letters)
{
	const std::vector<ByteRange> pieces = box.GetPieces(THREE_BLOCKS);
	EXPECT_EQ(pieces.size(), letters.size());
	// The bound covers both lengths, so a mismatch fails the test above without reading past the
	// end.
	for (std::size_t i = 0; i < std::min(pieces.size(), letters.size()); ++i) {
		part.pieces[{pieces[i].start, pieces[i].end}].GetRawHash()[0] = static_cast<uint8_t>(letters[i]);
	}
	return part;
}

TEST(CorruptionBlackBox, OfABlockOfSeveralSendersWhoHasSentTheWrongBytesIsFound)
{
	CCorruptionBlackBox box;
	Send(box, "xxx", 1);
	// These five bytes replace some of peer 1's and split the block into three pieces: before,
	// within and after them. Only the middle piece changes from "B" to "b", so peer 2 is accused,
	// and with the whole block rather than with five bytes.
	box.TransferredData({THREE_BLOCKS.start + 5, THREE_BLOCKS.start + 9}, Peer(2), 5);
	box.OnWrongPart(THREE_BLOCKS, WithPieces(box, Blocks("Xbc"), "aBc"));
	Send(box, "x--", 3);
	EXPECT_EQ(Accused(box, THREE_BLOCKS, WithPieces(box, Blocks("abc"), "abc")), "2: 184320/184320! ");
}

TEST(CorruptionBlackBox, BytesOfWhichNobodyKnowsTheSenderAccuseNobody)
{
	CCorruptionBlackBox box;
	// The first five bytes have no known sender. Peer 2's piece has the same hash both times, so
	// the wrong bytes must have been among those five.
	box.TransferredData({THREE_BLOCKS.start + 5, THREE_BLOCKS.end}, Peer(2), 5);
	box.OnWrongPart(THREE_BLOCKS, WithPieces(box, Blocks("Xbc"), "b"));
	Send(box, "x--", 3);
	EXPECT_EQ(Accused(box, THREE_BLOCKS, WithPieces(box, Blocks("abc"), "b")), "");
}

TEST(CorruptionBlackBox, SingleBytesByTurnsDontFillTheMemory)
{
	CCorruptionBlackBox box;
	for (uint64_t i = 0; i < 20'000; ++i) {
		// The senders alternate, so no two neighbouring bytes could be joined into one record
		// without losing who sent them. Beyond the limit the sender is given up, and the empty
		// address stands for nobody known.
		box.TransferredData({i, i}, Peer(i % 2), 1);
	}
	EXPECT_LE(box.GetPieces({0, PARTSIZE - 1}).size(), 5'000);
	EXPECT_TRUE(box.OnWrongPart({0, PARTSIZE - 1}, Blocks("")).contains(CI2PAddress())) << "nobody knows";
}

TEST(CorruptionBlackBox, RightBytesAreWorthWhatHasTravelledForThem)
{
	CCorruptionBlackBox box;
	box.TransferredData({PARTSIZE, PARTSIZE + 99}, Peer(1), 50);
	// Peer 1 keeps 60 of 100 bytes, for which 50 travelled, so 60 * 50 / 100 = 30 are credited.
	// Peer 2 keeps all of his 40.
	box.TransferredData({PARTSIZE + 60, PARTSIZE + 99}, Peer(2), 40); // in place of those before
	EXPECT_TRUE(box.TakeEarned().empty()) << "nothing is proved";
	EXPECT_EQ(Accused(box, THREE_BLOCKS, {}), "");
	EXPECT_EQ(box.TakeEarned(), (std::map<CI2PAddress, uint64_t>{{Peer(1), 30}, {Peer(2), 40}}));
}
