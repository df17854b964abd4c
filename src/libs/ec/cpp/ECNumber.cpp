/*
 * Codes numbers of up to 31 bits in one to six bytes. The first byte tells the length by its
 * marker, and each further one carries six bits below 0x80. Both directions use the table FORMS,
 * whose entry i describes a number of i + 1 bytes.
 */
#include "libs/ec/cpp/ECNumber.h"

#include <array>

namespace {

struct Form {
	uint32_t top;   // the largest number in so many bytes
	uint8_t marker; // the bits that open its first byte
};

constexpr std::array<Form, MAX_UTF8_NUMBER> FORMS = {{
    {0x7F, 0x00},
    {0x7FF, 0xC0},
    {0xFFFF, 0xE0},
    {0x1FFFFF, 0xF0},
    {0x3FFFFFF, 0xF8},
    {0x7FFFFFFF, 0xFC},
}};

/// 0 for a byte that opens no number.
std::size_t UTF8SequenceLength(uint8_t lead)
{
	if (lead < 0x80) {
		return 1;
	}
	std::size_t length = MAX_UTF8_NUMBER;
	while (length > 1 && lead < FORMS[length - 1].marker) {
		--length;
	}
	// Bytes from 0x80 to 0xBF only continue a number, and 0xFE and 0xFF occur nowhere.
	return length == 1 || lead >= 0xFE ? 0 : length;
}

} // namespace

std::size_t EncodeUTF8Number(std::span<uint8_t> target, uint32_t value)
{
	std::size_t length = 1;
	while (length <= FORMS.size() && value > FORMS[length - 1].top) {
		++length;
	}
	if (length > FORMS.size() || length > target.size()) {
		return 0;
	}
	// Filled from the back: 300 gives 0x80 | 44 = 0xAC, then 0xC0 | 4 = 0xC4 in front.
	for (std::size_t i = length - 1; i > 0; --i, value >>= 6) {
		target[i] = static_cast<uint8_t>(0x80 | (value & 0x3F));
	}
	target[0] = static_cast<uint8_t>(FORMS[length - 1].marker | value);
	return length;
}

std::size_t DecodeUTF8Number(uint32_t& value, std::span<const uint8_t> source)
{
	const std::size_t length = source.empty() ? 0 : UTF8SequenceLength(source[0]);
	if (length == 0 || length > source.size()) {
		return 0;
	}
	uint32_t result = source[0] ^ FORMS[length - 1].marker;
	for (const uint8_t byte : source.subspan(1, length - 1)) {
		if ((byte & 0xC0) != 0x80) {
			return 0;
		}
		result = result << 6 | (byte & 0x3F);
	}
	// Refuses a longer form than needed: 0xC1 0x81 would be 0x41, which fits one byte.
	if (length > 1 && result <= FORMS[length - 2].top) {
		return 0;
	}
	value = result;
	return length;
}
