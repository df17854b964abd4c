/*
 * Computes SHA-1 with Crypto++ and keeps the finished digest, so that it can be read repeatedly
 * until Reset.
 */
#include "data/SHA.h"

#include <cryptopp/sha.h>

#include "libs/common/ByteOrder.h"

class CSHA::Engine : public CryptoPP::SHA1 {
public:
	using SHA1::StateBuf;
};

CSHA::CSHA() : m_engine(std::make_unique<Engine>()) {}

CSHA::~CSHA() = default;

void CSHA::Reset()
{
	m_engine->Restart();
	m_digest.reset();
}

void CSHA::Add(const void* data, uint32_t length)
{
	m_engine->Update(static_cast<const uint8_t*>(data), length);
}

void CSHA::Finish(CAICHHash& hash)
{
	// Final restarts the engine, whose state then no longer tells the digest; hence the copy in
	// m_digest.
	m_engine->Final(m_digest.emplace().GetRawHash());
	hash = *m_digest;
}

void CSHA::GetHash(CAICHHash& hash)
{
	if (m_digest) {
		hash = *m_digest;
		return;
	}
	constexpr std::size_t WORD = sizeof(CryptoPP::word32);
	for (std::size_t i = 0; i < CAICHHash::HASHSIZE / WORD; ++i) {
		// SHA-1 puts the highest byte of each word first.
		StoreBigEndian({hash.GetRawHash() + i * WORD, WORD}, m_engine->StateBuf()[i]);
	}
}
