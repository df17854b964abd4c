#include "support/Hex.h"

#include <array>
#include <cstdio>

std::string HexOf(std::span<const uint8_t> bytes)
{
	std::string text;
	for (const uint8_t byte : bytes) {
		std::array<char, 4> digits;
		std::snprintf(digits.data(), digits.size(), text.empty() ? "%02X" : " %02X", byte);
		text += digits.data();
	}
	return text;
}

std::vector<uint8_t> FromHex(std::string_view text)
{
	std::vector<uint8_t> bytes;
	for (std::size_t i = 0; i + 1 < text.size(); ++i) {
		if (text[i] != ' ') {
			bytes.push_back(static_cast<uint8_t>(std::stoul(std::string(text.substr(i, 2)), nullptr, 16)));
			++i;
		}
	}
	return bytes;
}
