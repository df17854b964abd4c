/*
 * Talks to a SAM bridge on this machine in lines of text, over blocking sockets that have time
 * limits. Read and ReadLine both take their bytes from ReadOnce, which first hands out what an
 * earlier one of them left in m_waiting. A session says HELLO and then SESSION CREATE on its
 * control connection; each stream gets a connection of its own, which says HELLO too and names the
 * session by its ID.
 */
#include "support/SamClient.h"

#include <array>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <system_error>

#include "libs/platform/Socket.h"
#include "support/Patience.h"

namespace {

void ThrowIf(const std::error_code& error)
{
	if (error) {
		throw std::system_error(error, "SAM client");
	}
}

} // namespace

SamClient::SamClient(uint16_t port)
{
	std::error_code error;
	m_socket = platform::ConnectToLoopback(port, error);
	ThrowIf(error);
	// Clears the status flags, O_NONBLOCK among them. Only a blocking socket waits for as long as
	// the two limits below allow.
	fcntl(m_socket.Get(), F_SETFL, 0);
	const timeval longest{PATIENCE.count(), 0};
	setsockopt(m_socket.Get(), SOL_SOCKET, SO_RCVTIMEO, &longest, sizeof(longest));
	setsockopt(m_socket.Get(), SOL_SOCKET, SO_SNDTIMEO, &longest, sizeof(longest));
}

void SamClient::Send(std::string_view bytes)
{
	// One call may take only a part of the bytes, so this goes on with the rest.
	while (!bytes.empty()) {
		std::size_t count = 0;
		ThrowIf(platform::Send(m_socket, bytes.data(), bytes.size(), count));
		bytes.remove_prefix(count);
	}
}

std::string SamClient::ReadOnce()
{
	if (!m_waiting.empty()) {
		// Leaves m_waiting empty, so that the same bytes are not handed out twice.
		return std::exchange(m_waiting, {});
	}
	std::array<char, 65536> buffer{};
	std::size_t count = 0;
	ThrowIf(platform::Receive(m_socket, buffer.data(), buffer.size(), count));
	return {buffer.data(), count};
}

std::string SamClient::Read(std::size_t size)
{
	std::string bytes;
	while (bytes.size() < size) {
		const std::string part = ReadOnce();
		if (part.empty()) {
			return bytes;
		}
		bytes += part;
	}
	// Read(4) that has got "abcdef" keeps "ef" for the next read and returns "abcd".
	m_waiting = bytes.substr(size);
	bytes.resize(size);
	return bytes;
}

std::string SamClient::ReadLine()
{
	std::string line;
	for (std::string part = ReadOnce(); !part.empty(); part = ReadOnce()) {
		const std::size_t end = part.find('\n');
		// Without a line feed `end` is npos, and the whole part belongs to the line.
		line += part.substr(0, end);
		if (end != part.npos) {
			m_waiting = part.substr(end + 1);
			break;
		}
	}
	return line;
}

std::string SamClient::Ask(const std::string& line)
{
	Send(line + "\n");
	return ReadLine();
}

void SamClient::EndSending()
{
	platform::EndSending(m_socket);
}

SamSession::SamSession(
    uint16_t routerPort, const std::string& style, const std::string& name, const std::string& key)
    : port(routerPort), id(name), control(routerPort)
{
	control.Ask("HELLO VERSION MIN=3.0 MAX=3.0");
	const std::string answer =
	    control.Ask("SESSION CREATE STYLE=" + style + " DESTINATION=" + key + " ID=" + id);
	// 12 is the length of "DESTINATION=": the key is all that follows it.
	privateKey = answer.substr(answer.find("DESTINATION=") + 12);
	destination = privateKey.substr(0, 516);
}

SamClient SamSession::Connect(const std::string& peer) const
{
	SamClient client(port);
	client.Ask("HELLO VERSION MIN=3.0 MAX=3.0");
	client.Send("STREAM CONNECT ID=" + id + " DESTINATION=" + peer + "\n");
	return client;
}

SamClient SamSession::Accept() const
{
	SamClient client(port);
	client.Ask("HELLO VERSION MIN=3.0 MAX=3.0");
	client.Send("STREAM ACCEPT ID=" + id + "\n");
	return client;
}

void SamSession::SendDatagram(const std::string& to, const std::string& payload) const
{
	std::error_code error;
	// The bridge takes datagrams one port below its own: 7655 for 7656.
	const auto datagramPort = static_cast<uint16_t>(port - 1);
	const platform::Descriptor socket = platform::SendDatagrams("127.0.0.1", datagramPort, error);
	ThrowIf(error);
	const std::string bytes = "3.0 " + id + " " + to + "\n" + payload;
	std::size_t count = 0;
	// No loop as in SamClient::Send: a datagram goes out as one piece.
	ThrowIf(platform::Send(socket, bytes.data(), bytes.size(), count));
}
