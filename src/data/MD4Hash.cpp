/*
 * Converts a digest to hexadecimal text and back, two digits to a byte with the high half first,
 * and checks the index when single bytes are accessed.
 */
#include "data/MD4Hash.h"

#include "libs/common/Exceptions.h"
#include "libs/common/Hex.h"

wxString CMD4Hash::Encode() const
{
	return ToHex(m_hash);
}

bool CMD4Hash::Decode(const wxString& text)
{
	const std::string digits = text.utf8_string();
	if (digits.size() != 2 * MD4HASH_LENGTH) {
		return false;
	}
	for (std::size_t i = 0; i < digits.size(); ++i) {
		const unsigned value = HexDigitValue(static_cast<unsigned char>(digits[i]));
		if (value > 15) {
			return false;
		}
		// The digits "A7" first store 0xA0, then add 7 to give 0xA7. As the even digit overwrites
		// the byte, the former content has no influence.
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
