#pragma once

#include <cstdint>
#include <span>
#include <vector>

class CECSocket;

/// Bytes on their way from or to a socket.
class CECPacketBuffer {
public:
	CECPacketBuffer() = default;
	/// Bytes to be sent.
	explicit CECPacketBuffer(std::vector<uint8_t> data) : m_data(std::move(data)), m_written(m_data.size()) {}

	[[nodiscard]] std::size_t GetUnreadDataLength() const { return m_written - m_read; }
	[[nodiscard]] std::span<const uint8_t> GetData() const { return {m_data.data(), m_written}; }
	/// Forgets the content, and gives memory back that the next one doesn't need.
	void Clear(std::size_t nextLength);

	/// Takes up to length bytes from the socket. Memory grows with what has come, not with what is promised.
	/// @return bytes taken
	std::size_t ReadFromSocket(CECSocket& socket, std::size_t length);
	/// Waits for all of them, up to ten seconds for each piece.
	std::size_t ReadFromSocketAll(CECSocket& socket, std::size_t length);
	/// Hands over as much as the socket takes.
	/// @return bytes handed over
	std::size_t WriteToSocket(CECSocket& socket);

private:
	std::vector<uint8_t> m_data;
	std::size_t m_read = 0;
	std::size_t m_written = 0;
};
