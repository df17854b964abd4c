#include "router/Keys.h"

#include <algorithm>
#include <random>

namespace {

constexpr std::string_view ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-~";
constexpr std::size_t DESTINATION_LENGTH = 516; // 387 bytes
constexpr std::size_t PRIVATE_LENGTH = 884;     // and another 276: the two private keys
constexpr std::string_view NULL_CERTIFICATE = "AAAA";

std::string RandomText(std::size_t length)
{
	static thread_local std::mt19937_64 source(std::random_device{}()); // nobody has secrets from a stand-in
	std::uniform_int_distribution<std::size_t> index(0, ALPHABET.size() - 1);
	std::string text(length, '\0');
	std::ranges::generate(text, [&] { return ALPHABET[index(source)]; });
	return text;
}

bool IsInAlphabet(std::string_view text)
{
	return text.find_first_not_of(ALPHABET) == text.npos;
}

} // namespace

KeyPair MakeKeys()
{
	const std::string destination =
	    RandomText(DESTINATION_LENGTH - NULL_CERTIFICATE.size()) + std::string(NULL_CERTIFICATE);
	return {destination, destination + RandomText(PRIVATE_LENGTH - DESTINATION_LENGTH)};
}

std::optional<KeyPair> ReadKeys(std::string_view privateKey)
{
	const std::string_view destination = privateKey.substr(0, DESTINATION_LENGTH);
	if (privateKey.size() != PRIVATE_LENGTH || !IsDestination(destination) || !IsInAlphabet(privateKey)) {
		return std::nullopt;
	}
	return KeyPair{std::string(destination), std::string(privateKey)};
}

bool IsDestination(std::string_view text)
{
	return text.size() == DESTINATION_LENGTH && IsInAlphabet(text);
}
