/*
 * Holds a message in one buffer, where m_start tells whether the payload begins at once or behind
 * six bytes of room for the stream header. Packets built for sending have that room; received and
 * unpacked ones don't. GetPacket and DetachPacket make the room if it is missing and write the
 * header only then, so packing may still change size and protocol before. A receiver takes the
 * payload length from SizeFromHeader, builds the packet from header and payload, and unpacks it if
 * it came compressed.
 */
#include "data/Packet.h"

#include <algorithm>
#include <utility>

#include <wx/debug.h>
#include <zlib.h>

#include "data/MD4Hash.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Log.h"
#include "libs/i2p/DatagramSize.h"

namespace {

constexpr uint32_t PAYLOAD_LIMIT = 0x7FFFFFEF;

/// How far a stranger's packet may swell.
constexpr std::size_t MaxUnpackedSize(std::size_t packedSize)
{
	// 100 packed bytes may become 1300; the constant part leaves room for tiny packets.
	return packedSize * 10 + 300;
}

} // namespace

CPacket::CPacket(uint8_t opcode, uint32_t size, uint8_t protocol, bool fromPartFile)
    : m_buffer(size + HEADER_SIZE), m_start(HEADER_SIZE), m_opcode(opcode), m_protocol(protocol),
      m_fromPartFile(fromPartFile)
{
}

CPacket::CPacket(const CMemFile& data, uint8_t protocol, uint8_t opcode)
    : CPacket(opcode, static_cast<uint32_t>(data.GetLength()), protocol)
{
	CopyToDataBuffer(0, data.GetData());
}

CPacket::CPacket(std::span<const uint8_t, HEADER_SIZE> header, std::vector<uint8_t> payload)
    : m_buffer(std::move(payload)), m_opcode(header[5]), m_protocol(header[0])
{
}

std::array<uint8_t, CPacket::HEADER_SIZE> CPacket::GetHeader() const
{
	std::array<uint8_t, HEADER_SIZE> header{m_protocol, 0, 0, 0, 0, m_opcode};
	// The length on the wire counts the opcode too: a payload of 10 bytes is announced as 11.
	// SizeFromHeader takes that one off again.
	StoreLittleEndian(&header[1], GetPacketSize() + 1);
	return header;
}

std::array<uint8_t, CPacket::UDP_HEADER_SIZE> CPacket::GetUDPHeader() const
{
	return {m_protocol, m_opcode};
}

std::span<const uint8_t> CPacket::GetPacket()
{
	WriteHeader();
	return m_buffer;
}

std::vector<uint8_t> CPacket::DetachPacket()
{
	WriteHeader();
	// The emptied buffer has no room for a header, and 0 makes a later WriteHeader insert it anew.
	m_start = 0;
	return std::exchange(m_buffer, {});
}

void CPacket::WriteHeader()
{
	if (m_start == 0) {
		m_buffer.insert(m_buffer.begin(), HEADER_SIZE, 0);
		m_start = HEADER_SIZE;
	}
	std::ranges::copy(GetHeader(), m_buffer.begin());
}

void CPacket::CopyToDataBuffer(std::size_t offset, std::span<const uint8_t> data)
{
	const std::size_t size = GetPayload().size();
	// Subtracting after the first comparison can't wrap, whereas offset plus data size could.
	wxCHECK_RET(offset <= size && data.size() <= size - offset, "Bad range in CopyToDataBuffer.");
	std::ranges::copy(data, m_buffer.data() + m_start + offset);
}

void CPacket::CopyUInt32ToDataBuffer(uint32_t value, std::size_t offset)
{
	const std::size_t size = GetPayload().size();
	wxCHECK_RET(offset <= size && sizeof(value) <= size - offset, "Bad offset in CopyUInt32ToDataBuffer.");
	StoreLittleEndian(m_buffer.data() + m_start + offset, value);
}

void CPacket::CopyHashToDataBuffer(const CMD4Hash& hash)
{
	CopyToDataBuffer(0, {hash.GetHash(), MD4HASH_LENGTH});
}

void CPacket::PackPacket()
{
	const std::span<const uint8_t> payload = GetPayload();
	std::vector<uint8_t> packed(payload.size());
	uLongf length = packed.size();
	const int result = compress2(packed.data(), &length, payload.data(), payload.size(), Z_BEST_COMPRESSION);
	// The output buffer is just as long as the payload, so data that would grow makes compress2
	// fail, and the packet stays as it was.
	if (result != Z_OK || length >= payload.size()) {
		return;
	}
	// The result is shorter than the payload and fits in its place; the room for the header is
	// kept.
	std::copy_n(packed.begin(), length, m_buffer.begin() + static_cast<std::ptrdiff_t>(m_start));
	m_buffer.resize(m_start + length);
	m_protocol = m_protocol == OP_KADEMLIAHEADER ? OP_KADEMLIAPACKEDPROT : OP_PACKEDPROT;
}

bool CPacket::UnPackPacket(uint32_t maxSize, bool trustedRatio)
{
	wxASSERT(m_protocol == OP_PACKEDPROT || m_protocol == OP_ED2KV2PACKEDPROT);
	if (m_protocol == OP_ED2KV2PACKEDPROT) {
		LOG_DEBUG(LogCategory::PacketErrors, "Received OP_ED2KV2PACKEDPROT.");
	}
	const std::span<const uint8_t> payload = GetPayload();
	uLongf length = maxSize;
	if (!trustedRatio) {
		// With 1000 packed bytes the limit is 10300, even if maxSize is 50000. uncompress fails
		// when the output needs more.
		length = std::min<uLongf>(length, MaxUnpackedSize(payload.size()));
	}
	std::vector<uint8_t> unpacked(length);
	// Unpacks into a separate buffer, so that a failure leaves payload and protocol untouched.
	if (uncompress(unpacked.data(), &length, payload.data(), payload.size()) != Z_OK) {
		return false;
	}
	unpacked.resize(length);
	m_buffer = std::move(unpacked);
	m_start = 0;
	m_protocol = OP_PELDAPROT;
	return true;
}

uint32_t CPacket::GetPacketSize() const
{
	return static_cast<uint32_t>(GetPayload().size());
}

std::span<const uint8_t> CPacket::GetPayload() const
{
	// A packet that was moved from keeps its m_start but has lost its buffer; min then yields an
	// empty payload instead of a range outside it.
	return std::span(m_buffer).subspan(std::min(m_start, m_buffer.size()));
}

uint32_t CPacket::SizeFromHeader(std::span<const uint8_t, HEADER_SIZE> header)
{
	// An announced length of 0 wraps to 0xFFFFFFFF, which the limit turns into 0. A length of 1
	// means an opcode without payload and gives 0 as well.
	const uint32_t size = LoadLittleEndian<uint32_t>(&header[1]) - 1;
	return size < PAYLOAD_LIMIT ? size : 0;
}

uint32_t CPacket::GetMaxUDPDataSize()
{
	return MAX_DATAGRAM_SENT - UDP_HEADER_SIZE - MAX_UDP_CRYPT_HEADER;
}
