#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "data/MemFile.h"

class MD5Sum;

/// A memory file that encrypts its content with RC4. The key stream goes on from one content to the next.
/// Misuse throws std::runtime_error.
class CRC4EncryptableBuffer : public CMemFile {
public:
	CRC4EncryptableBuffer();
	~CRC4EncryptableBuffer() override;

	/// Only once, unless FullReset comes between.
	/// @param skipDiscard start with the first byte of the key stream instead of byte 1024
	void SetKey(const MD5Sum& key, bool skipDiscard = false);

	/// Encrypts or decrypts any bytes, in place if wanted; with null as input it only moves the key stream
	/// on.
	void RC4Crypt(const uint8_t* input, uint8_t* output, uint32_t length);
	/// The same in place, for any number of bytes.
	void RC4Crypt(std::span<uint8_t> bytes);

	void Append(const uint8_t* data, uint32_t length);
	/// Encrypts the whole content in place; nothing can be appended afterwards.
	void Encrypt();
	/// Takes the content out and leaves the buffer empty, with its key.
	[[nodiscard]] std::vector<uint8_t> Detach();
	void ResetData() override;
	/// Forgets the key as well.
	void FullReset();

private:
	class Cipher;
	std::unique_ptr<Cipher> m_cipher; ///< none without a key
	bool m_encrypted = false;
};
