#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "data/Packet.h"

/// Cuts the bytes of a stream into packets. Takes memory only for what has arrived.
class CPacketReader {
public:
	static constexpr uint32_t MAX_PAYLOAD = 2'000'000;

	/// Takes bytes away from the front: a packet that they complete, or all of them.
	/// Throws CInvalidPacket for a size that no packet has, or none that he may send; it is of no use to go
	/// on then.
	[[nodiscard]] std::optional<CPacket> Take(
	    std::span<const uint8_t>& bytes, uint32_t maxPayload = MAX_PAYLOAD);

private:
	[[nodiscard]] uint32_t GetPayloadSize(uint32_t maxPayload) const;

	std::array<uint8_t, CPacket::HEADER_SIZE> m_header{};
	std::size_t m_headerLen = 0;
	std::vector<uint8_t> m_body;
};
