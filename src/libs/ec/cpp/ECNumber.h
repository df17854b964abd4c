#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Numbers coded like a character of UTF-8 in its first, six-byte form, in which small ones take one byte.

inline constexpr std::size_t MAX_UTF8_NUMBER = 6;

/// @return bytes written; 0, and nothing written, for a number above 0x7FFFFFFF or without room for it
[[nodiscard]] std::size_t EncodeUTF8Number(std::span<uint8_t> target, uint32_t value);

/// @return bytes read; 0 for anything but a whole number in its shortest form
[[nodiscard]] std::size_t DecodeUTF8Number(uint32_t& value, std::span<const uint8_t> source);
