#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "libs/platform/Descriptor.h"
#include "router/ByteQueue.h"

/// How fast, and in what pieces, bytes leave for a client.
struct Pace {
	std::size_t pieceSize = 0;   ///< 0: as they come
	uint64_t bytesPerSecond = 0; ///< 0: no limit
};

/// The socket of one client. It never waits: what cannot leave yet is kept.
class Connection {
public:
	Connection(platform::Descriptor socket, const Pace& pace) : m_socket(std::move(socket)), m_pace(pace) {}

	void Write(std::string_view bytes);
	/// Keeps the bytes until the next Write, and sends both at once.
	void WriteWithNext(std::string_view bytes) { m_held += bytes; }
	/// No Write follows: the client is told so once everything has left.
	void EndWriting();
	/// Sends what may leave by now.
	void Flush();
	[[nodiscard]] std::size_t GetUnsent() const { return m_output.Size(); }
	/// After Flush: only the pace keeps the rest back, until GetPauseEnd.
	[[nodiscard]] bool IsHeldBack() const { return m_canWrite && !m_output.IsEmpty(); }
	[[nodiscard]] std::chrono::milliseconds GetPauseEnd() const { return m_pauseEnd; }

	/// The next bytes of the client, in the given buffer; none when there are none yet, or at the end.
	[[nodiscard]] std::string_view Read(std::span<char> buffer);
	[[nodiscard]] bool CanRead() const { return m_canRead && !m_inputEnded && !m_failed; }
	[[nodiscard]] bool HasInputEnded() const { return m_inputEnded; }

	void OnSocketEvent(bool canRead, bool canWrite);
	/// Nothing more can come or go.
	[[nodiscard]] bool IsOver() const { return m_failed || (m_inputEnded && m_outputEnded); }
	[[nodiscard]] const platform::Descriptor& GetSocket() const { return m_socket; }
	void Close() { m_socket.Close(); }

private:
	std::size_t SendOnce(std::string_view bytes);

	platform::Descriptor m_socket;
	const Pace& m_pace;
	ByteQueue m_output;
	std::string m_held;
	std::chrono::milliseconds m_pauseEnd{};
	bool m_canRead = false;
	bool m_canWrite = true;
	bool m_inputEnded = false;
	bool m_outputEnds = false;
	bool m_outputEnded = false;
	bool m_failed = false;
};
