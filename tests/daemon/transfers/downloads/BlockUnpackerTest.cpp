/*
 * Checks that a packed block comes out whole however its bytes are cut up, and that damaged data
 * or data longer than the block are refused with CInvalidPacket.
 */
#include <gtest/gtest.h>

#include "daemon/transfers/downloads/BlockUnpacker.h"
#include "daemon/transfers/downloads/ScriptedSource.h"
#include "libs/common/Exceptions.h"

namespace {

// Bytes that fall by one after each seven, wrapping around at 256: they pack well, yet a lost or
// misplaced piece shows.
std::vector<uint8_t> Countdown(std::size_t size)
{
	std::vector<uint8_t> bytes(size);
	for (std::size_t i = 0; i < size; ++i) {
		bytes[i] = static_cast<uint8_t>((size - i) / 7);
	}
	return bytes;
}

} // namespace

TEST(BlockUnpacker, ABlockMayComeInPiecesOfAnySize)
{
	const std::vector<uint8_t> block = Countdown(ZQBLOCKSIZE);
	const std::vector<uint8_t> packed = Pack(block);
	for (const std::size_t pieceSize : {std::size_t{1}, std::size_t{100}, packed.size()}) {
		CBlockUnpacker unpacker(block.size());
		std::vector<uint8_t> result;
		// The last piece may be shorter. What each call returns is joined, as a piece may yield
		// any number of bytes.
		for (std::size_t done = 0; done < packed.size(); done += pieceSize) {
			const auto piece = std::span(packed).subspan(done, std::min(pieceSize, packed.size() - done));
			const std::vector<uint8_t> bytes = unpacker.Unpack(piece);
			result.insert(result.end(), bytes.begin(), bytes.end());
		}
		EXPECT_EQ(result, block) << pieceSize;
	}
}

TEST(BlockUnpacker, DamageAndMoreBytesThanTheBlockHasAreRefused)
{
	const std::vector<uint8_t> packed = Pack(std::vector<uint8_t>(50'000'000)); // some 50 kB
	EXPECT_THROW((void)CBlockUnpacker(ZQBLOCKSIZE).Unpack(packed), CInvalidPacket);
	// One byte more than the block has is already too many.
	EXPECT_THROW((void)CBlockUnpacker(99).Unpack(Pack(Countdown(100))), CInvalidPacket);

	std::vector<uint8_t> damaged = Pack(Countdown(1000));
	damaged.back() ^= 1;
	EXPECT_THROW((void)CBlockUnpacker(1000).Unpack(damaged), CInvalidPacket);
}
