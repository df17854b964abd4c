#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "libs/platform/Descriptor.h"

/// A plain client of a SAM bridge, to check the bridge or to play the other end of a conversation. Each call
/// throws std::system_error when PATIENCE is over.
class SamClient {
public:
	explicit SamClient(uint16_t port);

	void Send(std::string_view bytes);
	/// Less than `size` only when the bridge ends the connection first.
	[[nodiscard]] std::string Read(std::size_t size);
	/// Without its line feed; "" at the end of the connection.
	std::string ReadLine();
	/// What one read finds, to see how the bytes were cut.
	[[nodiscard]] std::string ReadOnce();
	/// Sends the line and returns the answer.
	std::string Ask(const std::string& line);
	/// No more bytes follow; the other end may still send.
	void EndSending();
	[[nodiscard]] const platform::Descriptor& GetSocket() const { return m_socket; }

private:
	platform::Descriptor m_socket;
	std::string m_waiting;
};

/// An open session with a destination of its own.
struct SamSession {
	SamSession(uint16_t port, const std::string& style, const std::string& id,
	    const std::string& privateKey = "TRANSIENT");

	/// A connection that has asked for the stream: its STREAM STATUS is the next line.
	[[nodiscard]] SamClient Connect(const std::string& peer) const;
	[[nodiscard]] SamClient Accept() const;
	/// By the way on which a real router loses only the first one to each peer.
	void SendDatagram(const std::string& to, const std::string& payload) const;

	uint16_t port;
	std::string id;
	SamClient control;
	std::string privateKey;
	std::string destination;
};
