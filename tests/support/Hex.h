#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Bytes for a table of cases: "82 01 FF".
[[nodiscard]] std::string HexOf(std::span<const uint8_t> bytes);
/// Blanks may stand anywhere between two bytes.
[[nodiscard]] std::vector<uint8_t> FromHex(std::string_view text);
