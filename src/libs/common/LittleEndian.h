#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>

/// Reads a number whose least significant byte comes first, on any machine and from any address.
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
