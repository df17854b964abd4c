/*
 * Checks an unsigned number of 128 bits made of 32-bit words: byte orders, arithmetic, shifts,
 * single bits, comparison and random ids with a given prefix. Most values are chosen so that
 * something crosses from one word into the next, where mistakes are likely. Calculations are made
 * on a copy of the value, and each returns a number on which the next can be called.
 */
#include "kademlia/utils/UInt128.h"

#include <gtest/gtest.h>

#include "support/Hex.h"

namespace {

CUInt128 Number(std::string_view hex)
{
	// Needs 16 bytes, the most significant first. The vector from FromHex lives only until the end
	// of this expression.
	return CUInt128(FromHex(hex).data());
}

constexpr std::string_view ALL_SET = "FF FF FF FF FF FF FF FF FF FF FF FF FF FF FF FF";

} // namespace

TEST(UInt128, HasThreeByteOrders)
{
	constexpr std::string_view BYTES = "00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F";
	const CUInt128 id = Number(BYTES);
	std::array<uint8_t, 16> bytes;
	id.ToByteArray(bytes.data());
	EXPECT_EQ(HexOf(bytes), BYTES);
	// Here the bytes are reversed within each word, while the words keep their order.
	id.StoreCryptValue(bytes.data());
	EXPECT_EQ(HexOf(bytes), "03 02 01 00 07 06 05 04 0B 0A 09 08 0F 0E 0D 0C");
	EXPECT_EQ(id.ToHexString(), "000102030405060708090A0B0C0D0E0F");
}

TEST(UInt128, CarriesAndBorrowsThroughAllWords)
{
	EXPECT_EQ(Number(ALL_SET).Add(CUInt128(1)), CUInt128());
	EXPECT_EQ(CUInt128().Subtract(CUInt128(1)), Number(ALL_SET));
	const CUInt128 value = Number("00 00 00 01 FF FF FF FF 00 00 00 00 80 00 00 00");
	// From the right: 80000000 doubled gives 0 and a carry, which makes the next word 1. FFFFFFFF
	// doubled gives FFFFFFFE and a carry, so the first word becomes 1+1+1=3.
	EXPECT_EQ(CUInt128(value).Add(value).ToHexString(), "00000003FFFFFFFE0000000100000000");
	EXPECT_EQ(CUInt128(value).Add(value).Subtract(value), value);
	EXPECT_EQ(CUInt128(value).XOR(value), CUInt128());
}

TEST(UInt128, ShiftsAcrossWords)
{
	const CUInt128 value = Number("00 00 00 00 01 02 03 04 05 06 07 08 09 0A 0B 0C");
	// 100 bits are three words and four bits. From 128 on nothing may be left, though C++ itself
	// doesn't define shifts by the full width of a type or more.
	const std::vector<std::pair<unsigned, const char*>> cases{
	    {0, "000000000102030405060708090A0B0C"},
	    {4, "00000000102030405060708090A0B0C0"},
	    {32, "0102030405060708090A0B0C00000000"},
	    {100, "90A0B0C0000000000000000000000000"},
	    {128, "00000000000000000000000000000000"},
	    {200, "00000000000000000000000000000000"},
	};
	for (const auto& [bits, expected] : cases) {
		EXPECT_EQ(CUInt128(value).ShiftLeft(bits).ToHexString(), expected) << bits;
	}
}

TEST(UInt128, CountsBitsFromTheMostSignificant)
{
	CUInt128 id;
	id.SetBitNumber(0, 1);
	id.SetBitNumber(127, 1);
	EXPECT_EQ(id.ToHexString(), "80000000000000000000000000000001");
	EXPECT_EQ(id.GetBitNumber(127), 1U);
	EXPECT_EQ(id.GetBitNumber(128), 0U);
	id.SetBitNumber(0, 0);
	// Leading zeros are left out on request, but zero itself keeps one digit.
	EXPECT_EQ(id.ToBinaryString(true), "1");
	EXPECT_EQ(CUInt128().ToBinaryString(true), "0");
	EXPECT_EQ(id.ToBinaryString(), wxString('0', 127) + "1");
}

TEST(UInt128, ComparesUnsigned)
{
	EXPECT_EQ(Number("80 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00").CompareTo(CUInt128(1)), 1);
	EXPECT_EQ(CUInt128(4).CompareTo(5), -1);
	EXPECT_EQ(CUInt128(5).CompareTo(5), 0);
	// The lowest word equals 5, so only the higher words show that the number is larger.
	EXPECT_EQ(CUInt128(5).ShiftLeft(64).Add(CUInt128(5)).CompareTo(5), 1);
}

TEST(UInt128, ARandomIdKeepsItsPrefix)
{
	const CUInt128 source = Number(ALL_SET);
	EXPECT_EQ(CUInt128(source, 128), source);
	// 33 bits are one whole word and the first bit of the next. The other 95 are random, so two
	// such ids are practically never equal.
	const CUInt128 first(source, 33);
	EXPECT_EQ(first.ToBinaryString().Left(33), wxString('1', 33));
	EXPECT_NE(first, CUInt128(source, 33));
}
