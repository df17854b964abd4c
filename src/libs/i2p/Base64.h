#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

/// The base-64 of I2P's texts, in which "-" and "~" stand where others have "+" and "/".
namespace i2p_base64 {

/// @param bytes whole groups of three: there is no padding
[[nodiscard]] std::string Encode(std::span<const uint8_t> bytes);

/// Padding is skipped wherever it stands, and what doesn't fit is dropped; bytes that the text doesn't reach
/// stay as they are. False on a character that has no value.
[[nodiscard]] bool Decode(std::string_view text, std::span<uint8_t> bytes);

} // namespace i2p_base64
