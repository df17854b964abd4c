/*
 * Puts packets together from pieces of any length. What has arrived of header and body is kept
 * between calls, so a packet may be split anywhere; Take gives back one packet at a time and
 * leaves the rest in the caller's span.
 */
#include "daemon/net/PacketReader.h"

#include <algorithm>
#include <utility>

#include "libs/common/ByteOrder.h"
#include "libs/common/Exceptions.h"

namespace {

std::span<const uint8_t> TakeFront(std::span<const uint8_t>& bytes, std::size_t wanted)
{
	const std::span<const uint8_t> front = bytes.first(std::min(wanted, bytes.size()));
	bytes = bytes.subspan(front.size());
	return front;
}

} // namespace

std::optional<CPacket> CPacketReader::Take(std::span<const uint8_t>& bytes, uint32_t maxPayload)
{
	// Takes nothing when an earlier call has completed the header.
	const std::span<const uint8_t> header = TakeFront(bytes, m_header.size() - m_headerLen);
	std::ranges::copy(header, m_header.begin() + static_cast<std::ptrdiff_t>(m_headerLen));
	m_headerLen += header.size();
	if (m_headerLen < m_header.size()) {
		return std::nullopt;
	}
	const uint32_t size = GetPayloadSize(maxPayload);
	const std::span<const uint8_t> payload = TakeFront(bytes, size - m_body.size());
	m_body.insert(m_body.end(), payload.begin(), payload.end());
	if (m_body.size() < size) {
		return std::nullopt;
	}
	m_headerLen = 0;
	// Leaves m_body empty, as the next packet needs it.
	return CPacket(m_header, std::exchange(m_body, {}));
}

uint32_t CPacketReader::GetPayloadSize(uint32_t maxPayload) const
{
	const auto sizeField = LoadLittleEndian<uint32_t>(&m_header[1]); // the opcode counts as well
	// A field of 1 means no payload, and 0 can't be. Checked before the subtraction, which would
	// wrap around at 0.
	if (sizeField < 1 || sizeField > maxPayload + 1) {
		throw CInvalidPacket("Impossible packet size");
	}
	return sizeField - 1;
}
