#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

class CMD4Hash;
class CMemFile;

/// One message of the peer, server and Kademlia protocols: protocol byte, opcode and payload.
class CPacket {
public:
	static constexpr std::size_t HEADER_SIZE = 6;     ///< on a stream
	static constexpr std::size_t UDP_HEADER_SIZE = 2; ///< in a datagram
	/// How much longer a datagram may become when it is hidden.
	static constexpr std::size_t MAX_UDP_CRYPT_HEADER = 16;

	/// A payload of zero bytes, to be filled in place.
	CPacket(uint8_t opcode, uint32_t size, uint8_t protocol, bool fromPartFile = false);
	/// The payload is the whole content of the buffer.
	CPacket(const CMemFile& data, uint8_t protocol, uint8_t opcode);
	/// A received packet. Its size is that of the payload, whatever the header says.
	CPacket(std::span<const uint8_t, HEADER_SIZE> header, std::vector<uint8_t> payload);
	explicit CPacket(uint8_t protocol) : CPacket(0, 0, protocol) {}

	[[nodiscard]] std::array<uint8_t, HEADER_SIZE> GetHeader() const;
	[[nodiscard]] std::array<uint8_t, UDP_HEADER_SIZE> GetUDPHeader() const;
	/// Stream header and payload in one piece, valid as long as the packet is neither changed nor gone.
	[[nodiscard]] std::span<const uint8_t> GetPacket();
	/// The same bytes, which now belong to the caller; the packet is empty afterwards.
	[[nodiscard]] std::vector<uint8_t> DetachPacket();

	void CopyToDataBuffer(std::size_t offset, std::span<const uint8_t> data);
	void CopyUInt32ToDataBuffer(uint32_t value, std::size_t offset = 0);
	void CopyHashToDataBuffer(const CMD4Hash& hash);

	/// Compresses the payload when that makes it smaller.
	void PackPacket();
	/// False, and nothing changed, for damaged data or more than maxSize bytes.
	/// @param trustedRatio accept any compression ratio, not only ten to one
	[[nodiscard]] bool UnPackPacket(uint32_t maxSize, bool trustedRatio = false);

	[[nodiscard]] uint32_t GetPacketSize() const;
	[[nodiscard]] std::span<const uint8_t> GetPayload() const;
	[[nodiscard]] uint8_t GetOpCode() const { return m_opcode; }
	[[nodiscard]] uint8_t GetProtocol() const { return m_protocol; }
	[[nodiscard]] bool IsFromPartFile() const { return m_fromPartFile; }

	/// The payload length that a received stream header announces; 0 when it makes no sense.
	[[nodiscard]] static uint32_t SizeFromHeader(std::span<const uint8_t, HEADER_SIZE> header);
	/// The largest payload of a datagram that arrives, hidden or not.
	[[nodiscard]] static uint32_t GetMaxUDPDataSize();

private:
	void WriteHeader();

	std::vector<uint8_t> m_buffer;
	std::size_t m_start = 0; ///< where the payload begins: behind room for the stream header, if there is any
	uint8_t m_opcode = 0;
	uint8_t m_protocol = 0;
	bool m_fromPartFile = false;
};
