#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include <wx/socket.h>

#include "support/EventLoop.h"
#include "support/Hex.h"

/// A TCP client that sends and receives plain bytes. The other side runs in the given event loop, or in
/// another process.
class ByteClient {
public:
	ByteClient(EventLoop& loop, uint16_t port);

	[[nodiscard]] bool IsConnected() const { return m_connected; }
	void Send(std::span<const uint8_t> bytes);
	/// The same, as hexadecimal digits.
	void Send(std::string_view hex) { Send(FromHex(hex)); }
	/// The next count bytes, or as many as came before the connection ended. Throws std::runtime_error when
	/// PATIENCE is over.
	[[nodiscard]] std::vector<uint8_t> Receive(std::size_t count);
	/// Waits for it.
	[[nodiscard]] bool IsClosedByPeer();
	void Close() { m_socket.Close(); }

private:
	void ReadWhatIsThere();

	EventLoop& m_loop;
	wxSocketClient m_socket{wxSOCKET_NOWAIT};
	std::vector<uint8_t> m_received;
	bool m_connected = false;
	bool m_closed = false;
};
