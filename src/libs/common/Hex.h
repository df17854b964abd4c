#pragma once

#include <cstdint>
#include <span>
#include <string>

/// Two upper-case hexadecimal digits for each byte.
[[nodiscard]] inline std::string ToHex(std::span<const uint8_t> bytes)
{
	constexpr const char* DIGITS = "0123456789ABCDEF";
	std::string text;
	text.reserve(2 * bytes.size());
	for (const uint8_t byte : bytes) {
		text += DIGITS[byte >> 4];
		text += DIGITS[byte & 15];
	}
	return text;
}

/// The value of a digit of either case; 16 for any other character.
[[nodiscard]] constexpr unsigned HexDigitValue(char32_t character)
{
	if (character >= '0' && character <= '9') {
		return character - '0';
	}
	const char32_t upper = character & ~0x20U;
	return upper >= 'A' && upper <= 'F' ? upper - 'A' + 10 : 16;
}
