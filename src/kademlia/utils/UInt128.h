#pragma once

#include <array>
#include <compare>
#include <cstdint>

#include <wx/string.h>

/// An unsigned 128-bit number: a Kademlia id or the distance of two. Bit 0 and word 0 are the most
/// significant.
class CUInt128 {
public:
	CUInt128() = default;
	explicit CUInt128(uint32_t value) : m_words{0, 0, 0, value} {}
	/// From 16 bytes, the most significant first.
	explicit CUInt128(const uint8_t* bytes);
	/// The first numBits bits of the other value, random bits behind them.
	CUInt128(const CUInt128& value, unsigned numBits);

	void ToByteArray(uint8_t* bytes) const;     ///< 16 bytes, the most significant first
	void StoreCryptValue(uint8_t* bytes) const; ///< four words, each little-endian
	[[nodiscard]] wxString ToHexString() const;
	[[nodiscard]] wxString ToBinaryString(bool trim = false) const;

	[[nodiscard]] int CompareTo(const CUInt128& other) const;
	[[nodiscard]] int CompareTo(uint32_t value) const;
	friend auto operator<=>(const CUInt128&, const CUInt128&) = default;

	CUInt128& Add(const CUInt128& other);
	CUInt128& Subtract(const CUInt128& other);
	CUInt128& ShiftLeft(unsigned bits);
	CUInt128& XOR(const CUInt128& other);

	[[nodiscard]] unsigned GetBitNumber(unsigned bit) const;
	void SetBitNumber(unsigned bit, unsigned value);
	[[nodiscard]] uint32_t Get32BitChunk(unsigned chunk) const { return m_words[chunk & 3U]; }
	void Set32BitChunk(unsigned chunk, uint32_t value);

private:
	std::array<uint32_t, 4> m_words{};
};

/// A number that nobody can foresee.
[[nodiscard]] CUInt128 GetRandomUint128();
