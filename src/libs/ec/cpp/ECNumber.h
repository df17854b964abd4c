#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Numbers as they travel: in full width, or coded like a character of UTF-8 in its first, six-byte form, in
// which small ones take one byte.

/// The most significant byte comes first.
[[nodiscard]] constexpr uint64_t ReadBigEndian(std::span<const uint8_t> source)
{
	uint64_t value = 0;
	for (const uint8_t byte : source) {
		value = value << 8 | byte;
	}
	return value;
}

/// Fills the target with as much of the value as it holds.
constexpr void WriteBigEndian(std::span<uint8_t> target, uint64_t value)
{
	for (std::size_t i = target.size(); i > 0; value >>= 8) {
		target[--i] = static_cast<uint8_t>(value);
	}
}

inline constexpr std::size_t MAX_UTF8_NUMBER = 6;

/// @return bytes written; 0, and nothing written, for a number above 0x7FFFFFFF or without room for it
[[nodiscard]] std::size_t EncodeUTF8Number(std::span<uint8_t> target, uint32_t value);

/// @return bytes read; 0 for anything but a whole number in its shortest form
[[nodiscard]] std::size_t DecodeUTF8Number(uint32_t& value, std::span<const uint8_t> source);
