#include "data/MD4Hash.h"

#include "libs/common/Exceptions.h"

namespace {

constexpr char HEX_DIGITS[] = "0123456789ABCDEF";

/// The value of a hexadecimal digit; 16 for any other character.
uint8_t DigitValue(char digit)
{
	if (digit >= '0' && digit <= '9') {
		return static_cast<uint8_t>(digit - '0');
	}
	if (digit >= 'A' && digit <= 'F') {
		return static_cast<uint8_t>(digit - 'A' + 10);
	}
	if (digit >= 'a' && digit <= 'f') {
		return static_cast<uint8_t>(digit - 'a' + 10);
	}
	return 16;
}

} // namespace

wxString CMD4Hash::Encode() const
{
	char text[2 * MD4HASH_LENGTH];
	for (std::size_t i = 0; i < MD4HASH_LENGTH; ++i) {
		text[2 * i] = HEX_DIGITS[m_hash[i] >> 4];
		text[2 * i + 1] = HEX_DIGITS[m_hash[i] & 0x0F];
	}
	return wxString::FromAscii(text, sizeof(text));
}

bool CMD4Hash::Decode(const wxString& text)
{
	const std::string digits = text.utf8_string();
	if (digits.size() != 2 * MD4HASH_LENGTH) {
		return false;
	}
	for (std::size_t i = 0; i < digits.size(); ++i) {
		const uint8_t value = DigitValue(digits[i]);
		if (value > 15) {
			return false;
		}
		uint8_t& byte = m_hash[i / 2];
		byte = static_cast<uint8_t>(i % 2 == 0 ? value << 4 : byte | value);
	}
	return true;
}

uint8_t& CMD4Hash::operator[](std::size_t index)
{
	VARK_REQUIRE(index < MD4HASH_LENGTH, CInvalidParamsEx, "Invalid index in CMD4Hash::operator[]");
	return m_hash[index];
}

uint8_t CMD4Hash::operator[](std::size_t index) const
{
	VARK_REQUIRE(index < MD4HASH_LENGTH, CInvalidParamsEx, "Invalid index in CMD4Hash::operator[]");
	return m_hash[index];
}
