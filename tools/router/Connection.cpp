#include "router/Connection.h"

#include <algorithm>

#include "libs/platform/Clock.h"
#include "libs/platform/Socket.h"

using std::chrono::milliseconds;

namespace {

/// The most that may leave at once.
std::size_t PieceOf(const Pace& pace, std::size_t size)
{
	if (pace.pieceSize != 0) {
		size = std::min(size, pace.pieceSize);
	}
	if (pace.bytesPerSecond != 0) {
		size = std::min<std::size_t>(size, std::max<uint64_t>(1, pace.bytesPerSecond / 100));
	}
	return size;
}

milliseconds PauseAfter(const Pace& pace, std::size_t sent)
{
	const uint64_t atRate = pace.bytesPerSecond == 0 ? 0 : sent * 1000 / pace.bytesPerSecond;
	return std::max(milliseconds(atRate), milliseconds(pace.pieceSize == 0 ? 0 : 1));
}

} // namespace

void Connection::Write(std::string_view bytes)
{
	if (!m_held.empty()) {
		m_output.Add(m_held);
		m_held.clear();
	} else if (m_output.IsEmpty() && PieceOf(m_pace, bytes.size()) == bytes.size()) {
		bytes.remove_prefix(SendOnce(bytes)); // most bytes never need to be copied
	}
	m_output.Add(bytes);
	Flush();
}

void Connection::EndWriting()
{
	m_outputEnds = true;
	Write("");
}

void Connection::Flush()
{
	while (!m_output.IsEmpty() && m_canWrite && platform::MonotonicNow() >= m_pauseEnd) {
		const std::string_view waiting = m_output.View();
		m_output.Drop(SendOnce(waiting.substr(0, PieceOf(m_pace, waiting.size()))));
	}
	if (m_outputEnds && !m_outputEnded && m_output.IsEmpty()) {
		platform::EndSending(m_socket);
		m_outputEnded = true;
	}
}

std::size_t Connection::SendOnce(std::string_view bytes)
{
	std::size_t sent = 0;
	if (!bytes.empty() && m_canWrite && platform::MonotonicNow() >= m_pauseEnd) {
		const std::error_code error = platform::Send(m_socket, bytes.data(), bytes.size(), sent);
		m_canWrite = !error;
		m_failed = m_failed || (error && error != std::errc::operation_would_block);
		m_pauseEnd = platform::MonotonicNow() + PauseAfter(m_pace, sent);
	}
	return sent;
}

std::string_view Connection::Read(std::span<char> buffer)
{
	std::size_t count = 0;
	const std::error_code error = platform::Receive(m_socket, buffer.data(), buffer.size(), count);
	m_canRead = !error;
	m_inputEnded = !error && count == 0;
	m_failed = m_failed || (error && error != std::errc::operation_would_block);
	return {buffer.data(), count};
}

void Connection::OnSocketEvent(bool canRead, bool canWrite)
{
	m_canRead = m_canRead || canRead;
	m_canWrite = m_canWrite || canWrite;
}
