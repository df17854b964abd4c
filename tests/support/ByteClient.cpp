/*
 * Exchanges bytes without blocking: whatever has to wait does so in the event loop, where a peer
 * in the same process gets its turn between two attempts. Receive and IsClosedByPeer both collect
 * what has come in m_received and remember the end in m_closed. So bytes that arrive while waiting
 * for the end are still there for a later Receive.
 */
#include "support/ByteClient.h"

#include <algorithm>
#include <array>
#include <stdexcept>
#include <string>

ByteClient::ByteClient(EventLoop& loop, uint16_t port) : m_loop(loop)
{
	wxIPV4address address;
	address.Hostname("127.0.0.1");
	address.Service(port);
	m_connected = m_socket.Connect(address, true);
}

void ByteClient::Send(std::span<const uint8_t> bytes)
{
	const bool isOver = m_loop.RunUntil([&] {
		m_socket.Write(bytes.data(), static_cast<wxUint32>(bytes.size()));
		// A write may take only a part: when 300 of 1000 bytes went out, the next attempt begins
		// at byte 300.
		bytes = bytes.subspan(m_socket.LastWriteCount());
		return bytes.empty() || (m_socket.Error() && m_socket.LastError() != wxSOCKET_WOULDBLOCK);
	});
	if (!isOver) {
		throw std::runtime_error(
		    "the peer doesn't read: " + std::to_string(bytes.size()) + " bytes are left");
	}
}

void ByteClient::ReadWhatIsThere()
{
	std::array<uint8_t, 65536> buffer{};
	m_socket.Read(buffer.data(), buffer.size());
	m_closed = m_closed || (m_socket.Error() && m_socket.LastError() != wxSOCKET_WOULDBLOCK);
	m_received.insert(m_received.end(), buffer.data(), buffer.data() + m_socket.LastReadCount());
}

std::vector<uint8_t> ByteClient::Receive(std::size_t count)
{
	const bool isOver = m_loop.RunUntil([&] {
		ReadWhatIsThere();
		return m_received.size() >= count || m_closed;
	});
	if (!isOver) {
		throw std::runtime_error(
		    std::to_string(m_received.size()) + " bytes came instead of " + std::to_string(count));
	}
	const auto end = m_received.begin() + static_cast<std::ptrdiff_t>(std::min(count, m_received.size()));
	std::vector<uint8_t> bytes(m_received.begin(), end);
	m_received.erase(m_received.begin(), end);
	return bytes;
}

bool ByteClient::IsClosedByPeer()
{
	return m_loop.RunUntil([&] {
		ReadWhatIsThere();
		return m_closed;
	});
}
