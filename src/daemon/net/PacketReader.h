#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "data/Packet.h"

/// Cuts the bytes of a stream into packets. Asks for no byte behind the packet, and takes memory only for
/// what has arrived.
class CPacketReader {
public:
	static constexpr uint32_t MAX_PAYLOAD = 2'000'000;

	/// Where the next bytes of the stream belong: room for at least one. Void after any other call.
	[[nodiscard]] std::span<uint8_t> GetRoom();
	/// So many bytes have been put there. False when no packet has such a header; it is of no use to go on
	/// then.
	[[nodiscard]] bool Add(std::size_t count);
	/// The packet, once it is complete.
	[[nodiscard]] std::optional<CPacket> TakePacket();

private:
	[[nodiscard]] bool HasHeader() const { return m_headerLen == m_header.size(); }
	[[nodiscard]] std::size_t GetMissing() const;

	std::array<uint8_t, CPacket::HEADER_SIZE> m_header{};
	std::size_t m_headerLen = 0;
	std::vector<uint8_t> m_body;
	std::size_t m_bodyLen = 0; ///< bytes of m_body that have arrived
};
