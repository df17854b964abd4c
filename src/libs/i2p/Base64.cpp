#include "libs/i2p/Base64.h"

#include <array>

namespace {

constexpr std::string_view ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-~";
constexpr uint8_t NOT_IN_ALPHABET = 0xFF;

constexpr std::array<uint8_t, 256> VALUES = [] {
	std::array<uint8_t, 256> values{};
	values.fill(NOT_IN_ALPHABET);
	for (std::size_t value = 0; value < ALPHABET.size(); ++value) {
		values[static_cast<uint8_t>(ALPHABET[value])] = static_cast<uint8_t>(value);
	}
	return values;
}();

} // namespace

std::string i2p_base64::Encode(std::span<const uint8_t> bytes)
{
	std::string text(bytes.size() / 3 * 4, '\0');
	for (std::size_t in = 0, out = 0; out < text.size(); in += 3, out += 4) {
		const uint32_t group = uint32_t{bytes[in]} << 16 | uint32_t{bytes[in + 1]} << 8 | bytes[in + 2];
		text[out] = ALPHABET[group >> 18];
		text[out + 1] = ALPHABET[group >> 12 & 63];
		text[out + 2] = ALPHABET[group >> 6 & 63];
		text[out + 3] = ALPHABET[group & 63];
	}
	return text;
}

bool i2p_base64::Decode(std::string_view text, std::span<uint8_t> bytes)
{
	uint32_t bits = 0;
	unsigned bitCount = 0;
	std::size_t size = 0;
	for (const char character : text) {
		if (character == '=') {
			continue;
		}
		const uint8_t value = VALUES[static_cast<uint8_t>(character)];
		if (value == NOT_IN_ALPHABET) {
			return false;
		}
		bits = bits << 6 | value;
		bitCount += 6;
		if (bitCount >= 8 && size < bytes.size()) {
			bitCount -= 8;
			bytes[size++] = static_cast<uint8_t>(bits >> bitCount);
		}
	}
	if (bitCount > 0 && bitCount < 8 && size < bytes.size()) {
		bytes[size] = static_cast<uint8_t>(bits << (8 - bitCount));
	}
	return true;
}
