/*
 * Makes, loads and uses an RSA key pair through Crypto++. Create gives the private key as Base64
 * text; the constructor reads that text back and derives the public key from it, so nothing else
 * has to be stored. Sign uses the loaded key, while Verify needs only the other side's.
 */
#include "daemon/transfers/peers/RSAIdentity.h"

#include <cryptopp/base64.h>
#include <cryptopp/queue.h>
#include <cryptopp/rsa.h>
#include <cryptopp/sha.h>

#include "daemon/transfers/peers/ClientCredits.h"
#include "libs/common/RandomPool.h"

namespace {

constexpr unsigned KEY_BITS = 384; // what all clients expect
constexpr int EXPONENT = 17;

using Scheme = CryptoPP::RSASS<CryptoPP::PKCS1v15, CryptoPP::SHA1>;

template <typename Bytes>
Bytes TakeAll(CryptoPP::BufferedTransformation& from)
{
	Bytes bytes(from.MaxRetrievable(), 0);
	from.Get(reinterpret_cast<CryptoPP::byte*>(bytes.data()), bytes.size());
	return bytes;
}

} // namespace

// Defined here so that the header does without Crypto++. The destructor has to follow it, because
// unique_ptr deletes only a complete type.
struct RSAIdentity::Signer : Scheme::Signer {};

std::string RSAIdentity::Create()
{
	CryptoPP::RSA::PrivateKey key;
	key.Initialize(GetRandomPool(), KEY_BITS, EXPONENT);
	CryptoPP::Base64Encoder text;
	key.DEREncode(text);
	// The encoder holds back its last bytes until the end is signalled; without this the text
	// would be cut short.
	text.MessageEnd();
	return TakeAll<std::string>(text);
}

RSAIdentity::RSAIdentity(const std::string& stored)
{
	CryptoPP::Base64Decoder key;
	key.Put(reinterpret_cast<const CryptoPP::byte*>(stored.data()), stored.size());
	key.MessageEnd();
	auto signer = std::make_unique<Signer>();
	signer->AccessKey().BERDecode(key);

	CryptoPP::ByteQueue publicKey;
	CryptoPP::RSA::PublicKey(signer->GetKey()).DEREncode(publicKey);
	m_publicKey = TakeAll<std::vector<uint8_t>>(publicKey);
	if (m_publicKey.size() > CreditData::MAX_KEY_SIZE) {
		throw CryptoPP::InvalidArgument("the key is too long");
	}
	m_signer = std::move(signer);
}

RSAIdentity::~RSAIdentity() = default;

std::vector<uint8_t> RSAIdentity::Sign(std::span<const uint8_t> message) const
{
	std::vector<uint8_t> signature(m_signer->SignatureLength());
	// SignatureLength is the room to reserve, SignMessage returns what was really written.
	signature.resize(
	    m_signer->SignMessage(GetRandomPool(), message.data(), message.size(), signature.data()));
	return signature;
}

// False for a signature that doesn't fit, but an exception for a key that can't be decoded.
bool RSAIdentity::Verify(
    std::span<const uint8_t> publicKey, std::span<const uint8_t> message, std::span<const uint8_t> signature)
{
	CryptoPP::ByteQueue key;
	key.Put(publicKey.data(), publicKey.size());
	Scheme::Verifier verifier;
	verifier.AccessKey().BERDecode(key);
	return verifier.VerifyMessage(message.data(), message.size(), signature.data(), signature.size());
}
