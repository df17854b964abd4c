#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include <wx/debug.h>

/// A fixed number of bits that knows whether all of them are set. Bit 0 is the lowest of the first byte.
class BitVector {
public:
	BitVector() = default;
	BitVector(std::size_t bits, bool value) { setsize(bits, value); }

	/// Forgets the old bits.
	void setsize(std::size_t bits, bool value)
	{
		m_bits = bits;
		m_clearBits = value ? 0 : bits;
		m_data.assign((bits + 7) / 8, value ? 0xFF : 0);
	}

	[[nodiscard]] std::size_t size() const { return m_bits; }
	[[nodiscard]] std::size_t CountSetBits() const { return m_bits - m_clearBits; }

	void set(std::size_t bit, bool value)
	{
		wxCHECK_RET(bit < m_bits, "no such bit");
		if (get(bit) != value) {
			m_data[bit / 8] ^= Mask(bit);
			value ? --m_clearBits : ++m_clearBits;
		}
	}

	[[nodiscard]] bool get(std::size_t bit) const
	{
		wxCHECK_MSG(bit < m_bits, false, "no such bit");
		return (m_data[bit / 8] & Mask(bit)) != 0;
	}

	/// False for a vector without bits.
	[[nodiscard]] bool AllBitsSet() const { return m_bits > 0 && m_clearBits == 0; }

	/// What a remote control receives. The spare bits of the last byte mean nothing.
	[[nodiscard]] std::span<const uint8_t> GetData() const { return m_data; }

private:
	[[nodiscard]] static uint8_t Mask(std::size_t bit) { return static_cast<uint8_t>(1U << (bit % 8)); }

	std::vector<uint8_t> m_data;
	std::size_t m_bits = 0;
	std::size_t m_clearBits = 0;
};
