#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>

// Numbers in files and packets, on any machine and from any address.

/// The least significant byte comes first.
template <std::unsigned_integral T>
[[nodiscard]] constexpr T LoadLittleEndian(const uint8_t* bytes)
{
	T value = 0;
	for (std::size_t i = 0; i < sizeof(T); ++i) {
		value = static_cast<T>(value | (static_cast<T>(bytes[i]) << (8 * i)));
	}
	return value;
}

template <std::unsigned_integral T>
constexpr void StoreLittleEndian(uint8_t* bytes, T value)
{
	for (std::size_t i = 0; i < sizeof(T); ++i) {
		bytes[i] = static_cast<uint8_t>(value >> (8 * i));
	}
}

/// The most significant byte comes first.
[[nodiscard]] constexpr uint64_t LoadBigEndian(std::span<const uint8_t> bytes)
{
	uint64_t value = 0;
	for (const uint8_t byte : bytes) {
		value = value << 8 | byte;
	}
	return value;
}

/// Fills the target with as much of the value as it holds.
constexpr void StoreBigEndian(std::span<uint8_t> bytes, uint64_t value)
{
	for (std::size_t i = bytes.size(); i > 0; value >>= 8) {
		bytes[--i] = static_cast<uint8_t>(value);
	}
}
