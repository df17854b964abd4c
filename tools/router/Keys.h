#pragma once

#include <optional>
#include <string>
#include <string_view>

/// The two texts of a destination, in the router's own base-64 alphabet.
struct KeyPair {
	std::string destination; ///< the public one: 516 characters
	std::string privateKey;  ///< begins with the destination
};

/// A new destination with the null certificate. Real routers can use it, too.
[[nodiscard]] KeyPair MakeKeys();

/// The key pair behind a private key that a client kept; nothing when it is none.
[[nodiscard]] std::optional<KeyPair> ReadKeys(std::string_view privateKey);

[[nodiscard]] bool IsDestination(std::string_view text);
