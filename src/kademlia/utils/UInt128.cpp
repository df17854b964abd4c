/*
 * Holds a 128-bit number as four 32-bit words and does its arithmetic, bit access and conversions.
 * Words and bits are both counted from the most significant end, so carries run from the last word
 * to the first. Add, Subtract, ShiftLeft and XOR change the number in place and return it for
 * chaining; what leaves the top is lost, as in arithmetic modulo 2^128.
 */
#include "kademlia/utils/UInt128.h"

#include <algorithm>

#include "libs/common/ByteOrder.h"
#include "libs/common/RandomPool.h"

namespace {

constexpr unsigned BITS = 128;
constexpr unsigned WORDS = 4;

} // namespace

CUInt128::CUInt128(const uint8_t* bytes)
{
	for (uint32_t& word : m_words) {
		word = static_cast<uint32_t>(LoadBigEndian({bytes, sizeof(word)}));
		bytes += sizeof(word);
	}
}

// Starts from a wholly random number and overwrites its leading bits, so numBits 0 keeps it random
// and 128 gives an exact copy.
CUInt128::CUInt128(const CUInt128& value, unsigned numBits) : CUInt128(GetRandomUint128())
{
	wxASSERT_MSG(numBits <= BITS, "more bits than there are");
	for (unsigned bit = 0; bit < std::min(numBits, BITS); ++bit) {
		SetBitNumber(bit, value.GetBitNumber(bit));
	}
}

void CUInt128::ToByteArray(uint8_t* bytes) const
{
	wxCHECK_RET(bytes != nullptr, "Destination buffer missing.");
	for (const uint32_t word : m_words) {
		StoreBigEndian({bytes, sizeof(word)}, word);
		bytes += sizeof(word);
	}
}

void CUInt128::StoreCryptValue(uint8_t* bytes) const
{
	wxCHECK_RET(bytes != nullptr, "Destination buffer missing.");
	for (const uint32_t word : m_words) {
		StoreLittleEndian(bytes, word);
		bytes += sizeof(word);
	}
}

wxString CUInt128::ToHexString() const
{
	return wxString::Format("%08X%08X%08X%08X", m_words[0], m_words[1], m_words[2], m_words[3]);
}

wxString CUInt128::ToBinaryString(bool trim) const
{
	std::string digits;
	for (unsigned bit = 0; bit < BITS; ++bit) {
		digits += GetBitNumber(bit) != 0 ? '1' : '0';
	}
	if (trim) {
		// For zero there is no '1' and find gives npos; the limit of 127 then leaves a single "0".
		// The number 5 becomes "101".
		digits.erase(0, std::min<std::size_t>(digits.find('1'), BITS - 1));
	}
	return wxString::FromAscii(digits.data(), digits.size());
}

int CUInt128::CompareTo(const CUInt128& other) const
{
	const auto order = *this <=> other;
	return order < 0 ? -1 : order > 0 ? 1 : 0;
}

int CUInt128::CompareTo(uint32_t value) const
{
	return CompareTo(CUInt128(value));
}

CUInt128& CUInt128::Add(const CUInt128& other)
{
	uint64_t sum = 0;
	for (unsigned i = WORDS; i-- > 0;) {
		// The lower half of sum is the new word, the upper half the carry of 0 or 1: 0xFFFFFFFF +
		// 1 stores 0 and carries 1.
		sum += uint64_t{m_words[i]} + other.m_words[i];
		m_words[i] = static_cast<uint32_t>(sum);
		sum >>= 32;
	}
	return *this;
}

CUInt128& CUInt128::Subtract(const CUInt128& other)
{
	uint64_t borrow = 0;
	for (unsigned i = WORDS; i-- > 0;) {
		const uint64_t difference = uint64_t{m_words[i]} - other.m_words[i] - borrow;
		m_words[i] = static_cast<uint32_t>(difference);
		// A negative difference wraps in 64 bits and sets the top bit: 0 - 1 stores 0xFFFFFFFF and
		// borrows 1 from the next word.
		borrow = difference >> 63;
	}
	return *this;
}

CUInt128& CUInt128::ShiftLeft(unsigned bits)
{
	const unsigned words = bits / 32;
	const unsigned shift = bits % 32;
	const auto wordAt = [this](unsigned i) { return i < WORDS ? uint64_t{m_words[i]} : 0; };
	for (unsigned i = 0; i < WORDS; ++i) {
		// words that are still to be read lie behind the one that is written
		const uint64_t pair = words < WORDS ? wordAt(i + words) << 32 | wordAt(i + words + 1) : 0;
		// For 36 bits, words is 1 and shift is 4: word 0 gets the lower 28 bits of word 1 and the
		// upper 4 of word 2. Shifting a pair in 64 bits also works for shift 0, where a 32-bit
		// word would have to be shifted by 32.
		m_words[i] = static_cast<uint32_t>(pair << shift >> 32);
	}
	return *this;
}

CUInt128& CUInt128::XOR(const CUInt128& other)
{
	for (unsigned i = 0; i < WORDS; ++i) {
		m_words[i] ^= other.m_words[i];
	}
	return *this;
}

unsigned CUInt128::GetBitNumber(unsigned bit) const
{
	// Bit 33 is in word 1, 30 places above its lowest bit. Bits past the end read as 0, while
	// SetBitNumber rejects them.
	return bit < BITS ? m_words[bit / 32] >> (31 - bit % 32) & 1U : 0;
}

void CUInt128::SetBitNumber(unsigned bit, unsigned value)
{
	wxCHECK_RET(bit < BITS, "no such bit");
	const uint32_t mask = 1U << (31 - bit % 32);
	uint32_t& word = m_words[bit / 32];
	word = value != 0 ? word | mask : word & ~mask;
}

void CUInt128::Set32BitChunk(unsigned chunk, uint32_t value)
{
	wxCHECK_RET(chunk < WORDS, "no such chunk");
	m_words[chunk] = value;
}

CUInt128 GetRandomUint128()
{
	std::array<uint8_t, 16> bytes{};
	FillRandom(bytes);
	return CUInt128(bytes.data());
}
