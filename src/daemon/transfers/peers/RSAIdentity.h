#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

/// A pair of keys by which somebody proves that a user hash is his. All functions throw CryptoPP::Exception
/// when a key is of no use.
class RSAIdentity {
public:
	/// New keys, in the form in which they are stored: a secret.
	[[nodiscard]] static std::string Create();

	explicit RSAIdentity(const std::string& stored);
	~RSAIdentity();
	RSAIdentity(const RSAIdentity&) = delete;
	RSAIdentity& operator=(const RSAIdentity&) = delete;

	[[nodiscard]] const std::vector<uint8_t>& GetPublicKey() const { return m_publicKey; }
	[[nodiscard]] std::vector<uint8_t> Sign(std::span<const uint8_t> message) const;

	[[nodiscard]] static bool Verify(std::span<const uint8_t> publicKey, std::span<const uint8_t> message,
	    std::span<const uint8_t> signature);

private:
	struct Signer;
	std::unique_ptr<const Signer> m_signer;
	std::vector<uint8_t> m_publicKey;
};
