#include "libs/common/MD5Sum.h"

#include <string>

#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/md5.h>

wxString MD5Sum::Calculate(const wxString& text)
{
	const std::string bytes = text.utf8_string();
	return Calculate(std::span(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()));
}

wxString MD5Sum::Calculate(std::span<const uint8_t> data)
{
	CryptoPP::Weak::MD5().CalculateDigest(m_rawHash.data(), data.data(), data.size());
	m_isCalculated = true;
	return GetHash();
}

wxString MD5Sum::GetHash() const
{
	if (!m_isCalculated) {
		return {};
	}
	constexpr const char* DIGITS = "0123456789abcdef";
	std::string text;
	for (const uint8_t byte : m_rawHash) {
		text += {DIGITS[byte >> 4], DIGITS[byte & 15]};
	}
	return wxString::FromAscii(text.data(), text.size());
}
