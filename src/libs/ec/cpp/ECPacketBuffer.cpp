/*
 * Moves bytes between a socket and one block of memory. The size of m_data is the room there is;
 * m_written and m_read mark how far it is filled and sent.
 */
#include "libs/ec/cpp/ECPacketBuffer.h"

#include <algorithm>

#include "libs/common/Log.h"
#include "libs/ec/cpp/ECSocket.h"

namespace {

constexpr std::size_t READ_SIZE = 65536;
constexpr std::size_t KEPT_SPARE = 20480;

} // namespace

void CECPacketBuffer::Clear(std::size_t nextLength)
{
	m_read = 0;
	m_written = 0;
	if (m_data.size() > nextLength + KEPT_SPARE) {
		m_data = {};
	}
}

std::size_t CECPacketBuffer::ReadFromSocket(CECSocket& socket, std::size_t length)
{
	if (m_written == m_data.size()) {
		// Grows only when full, and at most doubles beyond the first steps: 65536, 131072, 262144
		// for a long body.
		m_data.resize(m_written + std::min(length, std::max(READ_SIZE, m_written)));
	}
	// Never asks for more than length, so the bytes of the next frame stay in the socket.
	socket.InternalRead(m_data.data() + m_written, std::min(length, m_data.size() - m_written));
	const std::size_t count = socket.InternalLastCount();
	m_written += count;
	return count;
}

std::size_t CECPacketBuffer::ReadFromSocketAll(CECSocket& socket, std::size_t length)
{
	std::size_t done = 0;
	while (done < length) {
		if (!socket.InternalWaitForRead(10, 0)) {
			LOG_DEBUG(LogCategory::ExternalConnect, "ReadFromSocketAll: socket is blocking");
			break;
		}
		done += ReadFromSocket(socket, length - done);
		if (socket.HasFatalSocketError()) {
			LOG_DEBUG(LogCategory::ExternalConnect, "ReadFromSocketAll: socket error");
			break;
		}
	}
	return done;
}

std::size_t CECPacketBuffer::WriteToSocket(CECSocket& socket)
{
	socket.InternalWrite(m_data.data() + m_read, GetUnreadDataLength());
	const std::size_t count = socket.InternalLastCount();
	m_read += count;
	return count;
}
