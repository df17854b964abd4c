#include "support/ByteClient.h"

#include <array>
#include <cctype>
#include <charconv>

ByteClient::ByteClient(EventLoop& loop, uint16_t port) : m_loop(loop)
{
	wxIPV4address address;
	address.Hostname("127.0.0.1");
	address.Service(port);
	m_connected = m_socket.Connect(address, true);
}

void ByteClient::Send(const std::string& hex)
{
	SendBytes(FromHex(hex));
}

void ByteClient::SendBytes(std::span<const uint8_t> bytes)
{
	static_cast<void>(m_loop.RunUntil([&] {
		m_socket.Write(bytes.data(), static_cast<wxUint32>(bytes.size()));
		bytes = bytes.subspan(m_socket.LastWriteCount());
		return bytes.empty() || (m_socket.Error() && m_socket.LastError() != wxSOCKET_WOULDBLOCK);
	}));
}

void ByteClient::ReadWhatIsThere()
{
	std::array<char, 65536> buffer{};
	m_socket.Read(buffer.data(), buffer.size());
	m_closed = m_closed || (m_socket.Error() && m_socket.LastError() != wxSOCKET_WOULDBLOCK);
	m_received.append(buffer.data(), m_socket.LastReadCount());
}

std::string ByteClient::Receive(std::size_t count)
{
	static_cast<void>(m_loop.RunUntil([&] {
		ReadWhatIsThere();
		return m_received.size() >= count || m_closed;
	}));
	const std::string bytes = m_received.substr(0, count);
	m_received.erase(0, count);
	return ToHex({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

bool ByteClient::IsClosedByPeer()
{
	return m_loop.RunUntil([&] {
		ReadWhatIsThere();
		return m_closed;
	});
}

std::string ToHex(std::span<const uint8_t> bytes)
{
	static constexpr char DIGITS[] = "0123456789abcdef";
	std::string text;
	for (const uint8_t byte : bytes) {
		text += DIGITS[byte >> 4];
		text += DIGITS[byte & 15];
	}
	return text;
}

std::vector<uint8_t> FromHex(const std::string& hex)
{
	std::string digits;
	for (const char character : hex) {
		if (std::isxdigit(static_cast<unsigned char>(character)) != 0) {
			digits += character;
		}
	}
	std::vector<uint8_t> bytes(digits.size() / 2);
	for (std::size_t i = 0; i < bytes.size(); ++i) {
		std::from_chars(digits.data() + 2 * i, digits.data() + 2 * i + 2, bytes[i], 16);
	}
	return bytes;
}
