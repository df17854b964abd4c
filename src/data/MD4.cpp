#include "data/MD4.h"

// the protocol demands this digest; its maker hides it behind a warning
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/md4.h>

CMD4Hash CalculateMD4(std::span<const uint8_t> data)
{
	CMD4Hash hash;
	CryptoPP::Weak::MD4().CalculateDigest(hash.GetHash(), data.data(), data.size());
	return hash;
}
