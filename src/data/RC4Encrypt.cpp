/*
 * Runs bytes through a single RC4 key stream, either those of the caller or the content of the
 * file itself. SetKey comes first; then content is appended, encrypted and detached, and the next
 * content continues where the stream stopped. Both ends must therefore process or skip the same
 * number of bytes in the same order, or everything after that is garbled.
 */
#include "data/RC4Encrypt.h"

#include <stdexcept>

// the protocol demands this cipher; its maker hides it behind a warning
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/arc4.h>

#include "libs/common/Exceptions.h"
#include "libs/common/MD5Sum.h"

namespace {

constexpr std::size_t DISCARDED_BYTES = 1024; // the first ones tell something about the key

} // namespace

class CRC4EncryptableBuffer::Cipher : public CryptoPP::Weak::ARC4 {
public:
	using SymmetricCipherFinal::SymmetricCipherFinal;
};

CRC4EncryptableBuffer::CRC4EncryptableBuffer() = default;

// Defined behind Cipher, because unique_ptr can delete it only where the class is complete.
CRC4EncryptableBuffer::~CRC4EncryptableBuffer() = default;

void CRC4EncryptableBuffer::SetKey(const MD5Sum& key, bool skipDiscard)
{
	// A second key would restart the stream in the middle of a conversation.
	VARK_REQUIRE(m_cipher == nullptr, std::runtime_error,
	    "(CRC4EncryptableBuffer::SetKey): SetKey() has been called twice.");
	m_cipher = std::make_unique<Cipher>(key.GetRawHash().data(), key.GetRawHash().size());
	if (!skipDiscard) {
		m_cipher->DiscardBytes(DISCARDED_BYTES);
	}
}

void CRC4EncryptableBuffer::RC4Crypt(const uint8_t* input, uint8_t* output, uint32_t length)
{
	VARK_REQUIRE(m_cipher != nullptr, std::runtime_error,
	    "(CRC4EncryptableBuffer::RC4Crypt): Encrypt() has been called without a previous callto SetKey().");
	wxASSERT(length > 0);
	if (input == nullptr) {
		m_cipher->DiscardBytes(length);
	} else {
		m_cipher->ProcessData(output, input, length);
	}
}

void CRC4EncryptableBuffer::RC4Crypt(std::span<uint8_t> bytes)
{
	// Ends here for no bytes, which the other overload asserts against.
	if (!bytes.empty()) {
		RC4Crypt(bytes.data(), bytes.data(), static_cast<uint32_t>(bytes.size()));
	}
}

void CRC4EncryptableBuffer::Append(const uint8_t* data, uint32_t length)
{
	VARK_REQUIRE(!m_encrypted, std::runtime_error,
	    "(CRC4EncryptableBuffer::Append): Tryed to append data to an encrypted buffer.");
	// Reading or seeking may have left the position elsewhere, and writing there would overwrite
	// content.
	Seek(0, wxFromEnd);
	Write(data, length);
}

void CRC4EncryptableBuffer::Encrypt()
{
	wxASSERT(!m_encrypted);
	// Starts at the first byte wherever the position is; RC4 keeps the length, so the result fits
	// in place.
	RC4Crypt(GetRawBuffer(), GetRawBuffer(), static_cast<uint32_t>(GetLength()));
	m_encrypted = true;
}

std::vector<uint8_t> CRC4EncryptableBuffer::Detach()
{
	std::vector<uint8_t> content(GetData().begin(), GetData().end());
	// The copy must be made before this, which zeroes the bytes. It also permits appending again,
	// while the cipher keeps its place in the stream.
	ResetData();
	return content;
}

void CRC4EncryptableBuffer::ResetData()
{
	m_encrypted = false;
	CMemFile::ResetData();
}

void CRC4EncryptableBuffer::FullReset()
{
	ResetData();
	m_cipher.reset();
}
