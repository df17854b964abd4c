/*
 * Makes and checks key texts, with no state but one random source per thread. Both ways to a
 * KeyPair cut the destination off the front of the private key's text, so the two agree.
 */
#include "router/Keys.h"

#include <algorithm>
#include <array>
#include <random>

#include "libs/i2p/Base64.h"
#include "libs/i2p/PrivateKey.h"

namespace {

// 387 is divisible by 3, so 387 / 3 * 4 = 516 characters hold these bytes exactly and share no
// bits with what follows.
constexpr std::size_t DESTINATION_LENGTH = 516; // 387 bytes
constexpr std::size_t CERTIFICATE = 384;        // the null certificate: three zero bytes

bool IsBase64(std::string_view text)
{
	return text.find('=') == text.npos && i2p_base64::Decode(text, {});
}

} // namespace

KeyPair MakeKeys()
{
	static thread_local std::mt19937 source(std::random_device{}()); // nobody has secrets from a stand-in
	std::array<uint8_t, private_key::SIZE> bytes{};
	std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(source()); });
	const auto secret = std::span(bytes).last<private_key::SIZE - private_key::SIGNING_SECRET>();
	// Written over the random bytes, because the public signing key has to match the random
	// secret.
	std::ranges::copy(private_key::GetSigningKey(secret), bytes.begin() + private_key::SIGNING_KEY);
	std::fill_n(bytes.begin() + CERTIFICATE, 3, uint8_t{0});
	const std::string privateKey = i2p_base64::Encode(bytes);
	return {privateKey.substr(0, DESTINATION_LENGTH), privateKey};
}

std::optional<KeyPair> ReadKeys(std::string_view privateKey)
{
	const std::string_view destination = privateKey.substr(0, DESTINATION_LENGTH);
	if (privateKey.size() != private_key::TEXT_SIZE || !IsBase64(privateKey)) {
		return std::nullopt;
	}
	return KeyPair{std::string(destination), std::string(privateKey)};
}

bool IsDestination(std::string_view text)
{
	return text.size() == DESTINATION_LENGTH && IsBase64(text);
}
