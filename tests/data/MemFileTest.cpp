/*
 * Checks a file kept in memory: how its storage grows, that gaps read as zero, that the position
 * may pass the end, and how it works on bytes that belong to the caller. Length, position and
 * storage size are separate values, and the tests watch how each moves.
 */
#include "data/MemFile.h"

#include <array>

#include <gtest/gtest.h>

#include "libs/common/Exceptions.h"
#include "support/Asserts.h"
#include "support/Hex.h"

TEST(MemFile, ItsStorageGrowsByTheGrowthRate)
{
	CMemFile file(1024);
	EXPECT_EQ(file.GetBufferSize(), 0U);
	EXPECT_TRUE(file.Eof());
	file.WriteUInt8(1);
	EXPECT_EQ(file.GetBufferSize(), 1024U);
	// Offset 1024 is the first one beyond the storage, so a single byte there costs another step
	// of 1024.
	file.Seek(1024);
	file.WriteUInt8(1);
	EXPECT_EQ(file.GetBufferSize(), 2048U);

	// With a growth rate of 0 the storage fits exactly: 2 + 1 = 3 bytes.
	CMemFile exact(0);
	exact.WriteUInt16(1);
	exact.WriteUInt8(1);
	EXPECT_EQ(exact.GetBufferSize(), 3U);
}

TEST(MemFile, BytesThatNobodyWroteAreZero)
{
	CMemFile file;
	file.WriteUInt32(0xFFFFFFFF);
	// Growing from 1 to 3 must clear the old FF bytes, and the seek to 5 leaves bytes 3 and 4 as a
	// gap.
	file.SetLength(1);
	file.SetLength(3);
	file.Seek(5);
	file.WriteUInt8(0xAA);
	EXPECT_EQ(HexOf(file.GetData()), "FF 00 00 00 00 AA");

	file.SetLength(2);
	EXPECT_EQ(file.GetPosition(), 2U);
	file.ResetData();
	EXPECT_EQ(file.GetLength(), 0U);
	EXPECT_EQ(file.GetBufferSize(), 1024U);
	file.SetLength(6);
	EXPECT_EQ(HexOf(file.GetData()), "00 00 00 00 00 00");
}

TEST(MemFile, ThePositionMayLieBeyondTheData)
{
	CMemFile file;
	EXPECT_EQ(file.Seek(100), 100U);
	EXPECT_EQ(file.GetAvailable(), -100);
	EXPECT_THROW((void)file.ReadUInt8(), CEOFException);
	file.WriteUInt8(1);
	EXPECT_EQ(file.GetLength(), 101U);
	file.Seek(99);
	// Only bytes 99 and 100 are left for a read of four; the failed read still moves the position
	// to the end.
	EXPECT_THROW((void)file.ReadUInt32(), CEOFException);
	EXPECT_EQ(file.GetPosition(), 101U);
}

TEST(MemFile, AttachedBytesAreUsedInPlace)
{
	std::array<uint8_t, 4> bytes{1, 2, 3, 4};
	CMemFile writable(bytes.data(), bytes.size());
	writable.WriteUInt32(0x08070605);
	EXPECT_EQ(HexOf(bytes), "05 06 07 08");
	EXPECT_THROW(writable.WriteUInt8(9), CInvalidStateEx);
	EXPECT_EQ(writable.GetLength(), 4U);

	CMemFile readable(std::span<const uint8_t>{bytes});
	EXPECT_EQ(readable.ReadUInt16(), 0x0605);
	EXPECT_THROW(readable.WriteUInt8(9), CInvalidStateEx);
	EXPECT_THROW(readable.SetLength(0), CInvalidStateEx);
	readable.ResetData();
	EXPECT_EQ(readable.GetAvailable(), 2);
	EXPECT_EQ(HexOf(bytes), "05 06 07 08");
	EXPECT_NE(TakeLastAssertion(), "");
}

TEST(MemFile, AWriteThatCannotFitChangesNothing)
{
	CMemFile file;
	// One byte at this offset would need a length of 2^32.
	file.Seek(0xFFFFFFFF);
	EXPECT_THROW(file.WriteUInt8(1), CInvalidStateEx);
	EXPECT_EQ(file.GetLength(), 0U);
	EXPECT_THROW(CMemFile(nullptr, 0), CInvalidParamsEx);
	EXPECT_NE(TakeLastAssertion(), "");
	EXPECT_TRUE(CMemFile(std::span<const uint8_t>()).Eof());
}
