#include "daemon/net/PacketReader.h"

#include <algorithm>
#include <utility>

#include "libs/common/ByteOrder.h"

namespace {

constexpr std::size_t PIECE = 65'536;

/// The opcode counts as well.
uint32_t ReadSizeField(std::span<const uint8_t, CPacket::HEADER_SIZE> header)
{
	return LoadLittleEndian<uint32_t>(&header[1]);
}

} // namespace

std::span<uint8_t> CPacketReader::GetRoom()
{
	if (!HasHeader()) {
		return std::span(m_header).subspan(m_headerLen);
	}
	const std::size_t size = std::min(GetMissing(), PIECE);
	m_body.resize(m_bodyLen + size);
	return std::span(m_body).last(size);
}

bool CPacketReader::Add(std::size_t count)
{
	if (HasHeader()) {
		m_bodyLen += count;
		return true;
	}
	m_headerLen += count;
	const uint32_t size = ReadSizeField(m_header);
	return !HasHeader() || (size >= 1 && size <= MAX_PAYLOAD + 1);
}

std::optional<CPacket> CPacketReader::TakePacket()
{
	if (!HasHeader() || GetMissing() > 0) {
		return std::nullopt;
	}
	m_headerLen = 0;
	m_bodyLen = 0;
	return CPacket(m_header, std::exchange(m_body, {}));
}

std::size_t CPacketReader::GetMissing() const
{
	return ReadSizeField(m_header) - 1 - m_bodyLen;
}
