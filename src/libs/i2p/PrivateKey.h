#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

/// A private key is the text that brings a destination back: the destination's bytes, then the secrets behind
/// it. Ours are of the oldest kind, which signs by DSA.
namespace private_key {

inline constexpr std::size_t SIZE = 663;
inline constexpr std::size_t TEXT_SIZE = SIZE / 3 * 4;
inline constexpr std::size_t SIGNING_KEY = 256; ///< where the public half stands
inline constexpr std::size_t SIGNING_SECRET = SIZE - 20;

/// The half of a signing key that others see.
[[nodiscard]] std::array<uint8_t, 128> GetSigningKey(std::span<const uint8_t, 20> secret);

/// False when the two halves of the signing key don't belong together. A router takes such a private key, but
/// all others throw away what it signs, so it reaches nobody. Of other kinds of keys nothing is known: true.
[[nodiscard]] bool CanSign(std::string_view privateKey);

} // namespace private_key
