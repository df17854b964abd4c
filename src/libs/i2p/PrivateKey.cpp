/*
 * Works out the public half of a DSA signing key from its secret half, as the generator raised to
 * the secret modulo the prime, and compares it with the public half that a private key carries.
 * CanSign finds both in the decoded bytes: the public one at 256 to 383, the secret one at 643 to
 * 662.
 */
#include "libs/i2p/PrivateKey.h"

#include <algorithm>

#include <cryptopp/integer.h>
#include <cryptopp/modarith.h>

#include "libs/i2p/Base64.h"

using CryptoPP::Integer;

namespace {

// The same in all of I2P.
const char* const PRIME = "0x9C05B2AA960D9B97B8931963C9CC9E8C3026E9B8ED92FAD0A69CC886D5BF8015FCADAE31A0AD18FA"
                          "B3F01B00A358DE237655C4964AFAA2B337E96AD316B9FB1CC564B5AEC5B69A9FF6C3E4548707FEF850"
                          "3D91DD8602E867E6D35D2235C1869CE2479C3B9D5401DE04E0727FB33D6511285D4CF29538D9E3B605"
                          "1F5B22CC1C93";
const char* const GENERATOR =
    "0x0C1F4D27D40093B429E962D7223824E0BBC47E7C832A39236FC683AF84889581075FF9082ED32353"
    "D4374D7301CDA1D23C431F4698599DDA02451824FF369752593647CC3DDC197DE985E43D136CDCFC6B"
    "D5409CD2F450821142A5E6F8EB1C3AB5D0484B8129FCF17BCE4F7F33321C3CB3DBB14A905E7B2B3E93"
    "BE4708CBCC82";

} // namespace

std::array<uint8_t, 128> private_key::GetSigningKey(std::span<const uint8_t, 20> secret)
{
	std::array<uint8_t, 128> key{};
	const Integer power(secret.data(), secret.size());
	CryptoPP::MontgomeryRepresentation numbers{Integer(PRIME)};
	const Integer result =
	    numbers.ConvertOut(numbers.Exponentiate(numbers.ConvertIn(Integer(GENERATOR)), power));
	// Encode fills up with zeros at the front, so a shorter result still takes all 128 bytes.
	result.Encode(key.data(), key.size());
	return key;
}

bool private_key::CanSign(std::string_view privateKey)
{
	std::array<uint8_t, SIZE> bytes{};
	// 663 bytes make 884 characters without padding; a text of another length is not judged.
	if (privateKey.size() != TEXT_SIZE || !i2p_base64::Decode(privateKey, bytes)) {
		return true;
	}
	const auto key = GetSigningKey(std::span(bytes).last<SIZE - SIGNING_SECRET>());
	return std::ranges::equal(key, std::span(bytes).subspan<SIGNING_KEY, 128>());
}
