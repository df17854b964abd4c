#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "libs/ec/cpp/ECPacket.h"

// The body of a frame: one packet as bytes.

/// The longest body that travels, compressed or not.
inline constexpr std::size_t MAX_FRAME_BODY = 0x1000000;
/// The longest body that a compressed one may unfold to.
inline constexpr std::size_t MAX_INFLATED_BODY = 4 * MAX_FRAME_BODY;

/// Throws CInvalidParamsEx for a packet that a peer would refuse: too many children, too deep or too long.
[[nodiscard]] std::vector<uint8_t> WritePacket(const CECPacket& packet, bool utf8Numbers);
/// Throws CInvalidPacket when the body ends early or is no packet. Bytes behind the packet are ignored.
[[nodiscard]] CECPacket ReadPacket(std::span<const uint8_t> body, bool utf8Numbers);

/// One tag as it stands in a body with numbers in full width.
[[nodiscard]] std::vector<uint8_t> WriteTag(const CECTag& tag);

/// Empty when zlib fails.
[[nodiscard]] std::vector<uint8_t> DeflateBody(std::span<const uint8_t> body);
/// Throws CInvalidPacket when the data is damaged, ends early or unfolds to more bytes than the limit.
[[nodiscard]] std::vector<uint8_t> InflateBody(std::span<const uint8_t> data, std::size_t limit);
