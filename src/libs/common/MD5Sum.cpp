/*
 * Hashes bytes with Crypto++ and keeps the digest for later reading; a text goes through the byte
 * version as UTF-8.
 */
#include "libs/common/MD5Sum.h"

// Crypto++ needs this for the Weak namespace that holds its MD5.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/md5.h>

#include "libs/common/Bytes.h"
#include "libs/common/Hex.h"

wxString MD5Sum::Calculate(const wxString& text)
{
	return Calculate(AsBytes(text.utf8_string()));
}

wxString MD5Sum::Calculate(std::span<const uint8_t> data)
{
	CryptoPP::Weak::MD5().CalculateDigest(m_rawHash.data(), data.data(), data.size());
	m_isCalculated = true;
	return GetHash();
}

wxString MD5Sum::GetHash() const
{
	return m_isCalculated ? wxString(ToHex(m_rawHash)).Lower() : wxString();
}
