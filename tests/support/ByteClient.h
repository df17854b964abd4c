#pragma once

#include <cstdint>
#include <span>
#include <string>

#include <wx/socket.h>

#include "support/EventLoop.h"

/// A TCP client that sends and receives plain bytes, written as hexadecimal digits. The other side runs in
/// the given event loop, or in another process.
class ByteClient {
public:
	ByteClient(EventLoop& loop, uint16_t port);

	[[nodiscard]] bool IsConnected() const { return m_connected; }
	/// Blanks between the digits are ignored.
	void Send(const std::string& hex);
	void SendBytes(std::span<const uint8_t> bytes);
	/// The next count bytes, or as many as came before the connection ended or the time was over.
	[[nodiscard]] std::string Receive(std::size_t count);
	/// Waits for it.
	[[nodiscard]] bool IsClosedByPeer();
	void Close() { m_socket.Close(); }

private:
	void ReadWhatIsThere();

	EventLoop& m_loop;
	wxSocketClient m_socket{wxSOCKET_NOWAIT};
	std::string m_received;
	bool m_connected = false;
	bool m_closed = false;
};

[[nodiscard]] std::string ToHex(std::span<const uint8_t> bytes);
[[nodiscard]] std::vector<uint8_t> FromHex(const std::string& hex);
