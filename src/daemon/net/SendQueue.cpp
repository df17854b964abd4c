/*
 * Feeds one stream from two queues. TakeNext moves a packet into m_current, control packets first;
 * Send writes it in pieces as far as the quota goes, and Finish makes room for the next. A short
 * write sets m_busy, and Send does nothing more until SetWritable. GetNeededBytes compares what is
 * left of a file data packet with the time since the last one was finished.
 */
#include "daemon/net/SendQueue.h"

#include <algorithm>

namespace {

using namespace std::chrono_literals;

constexpr CSendQueue::Time TIME_FOR_PACKET = 90s;
constexpr CSendQueue::Time TIME_FOR_URGENT_PACKET = 45s;
constexpr CSendQueue::Time LONGEST_SILENCE = 20s;

/// Also one without payload takes memory.
std::size_t SizeOf(const CPacket& packet)
{
	return sizeof packet + packet.GetPacketSize();
}

} // namespace

void CSendQueue::AddControl(CPacket packet)
{
	// File data that has begun can't be overtaken, so it has to hurry when a control packet comes
	// behind it.
	m_accelerate = m_accelerate || (m_current && !m_current->isControl);
	m_waitingControl += SizeOf(packet);
	m_controlQueue.push_back(std::move(packet));
}

void CSendQueue::AddStandard(CPacket packet, uint32_t payload, Time now)
{
	if (!HasStandard()) {
		// The time starts with this packet, or the silence before it would count as delay.
		m_lastFinishedStandard = now;
		m_accelerate = true;
	}
	m_standardQueue.push_back({.packet = std::move(packet), .payload = payload});
	m_waitingPayload += payload;
}

void CSendQueue::ClearStandardQueue()
{
	m_standardQueue.clear();
	// The packet that has begun stays in the sum, since Finish subtracts its payload. For a
	// control packet that is 0.
	m_waitingPayload = m_current ? m_current->payload : 0;
}

bool CSendQueue::HasControl() const
{
	return !m_controlQueue.empty() || (m_current && m_current->isControl);
}

bool CSendQueue::HasStandard() const
{
	return !m_standardQueue.empty() || (m_current && !m_current->isControl);
}

SendResult CSendQueue::Send(
    CStream& stream, uint32_t maxBytes, uint32_t minFragSize, bool onlyControl, Time now)
{
	SendResult result;
	if (m_busy) {
		return result;
	}
	m_lastCalledSend = now;
	// Rounds up to whole fragments: 3000 bytes with fragments of 1300 become 3 of them, 3900
	// bytes. minFragSize must not be 0.
	const uint64_t fragments = (uint64_t{maxBytes} + minFragSize - 1) / minFragSize;
	const Quota quota{
	    .maxBytes = fragments * minFragSize, .minFragSize = minFragSize, .onlyControl = onlyControl};

	while (!m_busy) {
		const uint64_t allowance = GetAllowance(quota, uint64_t{result.standardBytes} + result.controlBytes);
		if (allowance == 0) {
			break;
		}
		if (!m_current) {
			// There is a packet to take: the allowance is 0 when both queues are empty and none
			// has begun.
			TakeNext(stream);
		}
		const std::span rest = std::span<const uint8_t>(m_current->bytes).subspan(m_current->sent);
		const std::span bytes = rest.first(std::min<std::size_t>(rest.size(), allowance));
		const uint32_t written = stream.Write(bytes);
		m_busy = written < bytes.size();
		Count(written, result);
		if (m_current->sent == m_current->bytes.size()) {
			Finish(now);
		}
	}
	// While the stream is busy, another call would send nothing, so none is asked for.
	result.hasMoreControl = !m_busy && HasControl();
	return result;
}

uint64_t CSendQueue::GetAllowance(const Quota& quota, uint64_t sent) const
{
	if (sent >= quota.maxBytes || !(HasControl() || HasStandard())) {
		return 0;
	}
	const bool isControlNext = m_current ? m_current->isControl : !m_controlQueue.empty();
	const bool isInTheWay = m_current && !m_controlQueue.empty() && m_standardQueue.empty();
	if (isControlNext || isInTheWay || !quota.onlyControl) {
		return quota.maxBytes - sent;
	}
	// With fragments of 1300 and 3000 bytes sent, 400 of the third are used, and 900 of file data
	// may fill it up. At 2600 nothing is open, and file data has to wait.
	const uint64_t begun = sent % quota.minFragSize;
	return begun == 0 ? 0 : quota.minFragSize - begun;
}

void CSendQueue::TakeNext(CStream& stream)
{
	const bool isControl = !m_controlQueue.empty();
	CPacket& packet = isControl ? m_controlQueue.front() : m_standardQueue.front().packet;
	// Must be the size that AddControl has added, so it is taken before the packet gives its bytes
	// away.
	m_waitingControl -= isControl ? SizeOf(packet) : 0;
	m_current = Current{.bytes = packet.DetachPacket(),
	    .sent = 0,
	    .isControl = isControl,
	    .isFromPartFile = packet.IsFromPartFile(),
	    .payload = isControl ? 0 : m_standardQueue.front().payload};
	// Not done when the packet is added: until now a control packet could still have overtaken it,
	// and the stream needs its own order.
	stream.CryptPrepareSendData(m_current->bytes);
	if (isControl) {
		m_controlQueue.pop_front();
	} else {
		m_standardQueue.pop_front();
	}
}

void CSendQueue::Count(uint32_t written, SendResult& result)
{
	m_current->sent += written;
	if (m_current->isControl) {
		result.controlBytes += written;
	} else {
		result.standardBytes += written;
		(m_current->isFromPartFile ? m_sentBytes.partFiles : m_sentBytes.completeFiles) += written;
	}
}

void CSendQueue::Finish(Time now)
{
	if (!m_current->isControl) {
		m_waitingPayload -= m_current->payload;
		m_lastFinishedStandard = now;
		m_accelerate = false;
	}
	m_current.reset();
}

uint32_t CSendQueue::GetNeededBytes(Time now) const
{
	if (!HasStandard()) {
		return 0;
	}
	const bool hasBegun = m_current && !m_current->isControl;
	const int64_t size = hasBegun
	                         ? static_cast<int64_t>(m_current->bytes.size())
	                         : int64_t{m_standardQueue.front().packet.GetPacketSize()} + CPacket::HEADER_SIZE;
	const int64_t left = hasBegun ? size - static_cast<int64_t>(m_current->sent) : size;
	const int64_t time = (m_accelerate ? TIME_FOR_URGENT_PACKET : TIME_FOR_PACKET).count();
	const int64_t timeLeft = time - (now - m_lastFinishedStandard).count();
	if (timeLeft <= 0) {
		return static_cast<uint32_t>(left);
	}
	if (timeLeft * size >= time * left) { // on time
		// Even on time, a silence of more than 20 seconds asks for one byte.
		return now - m_lastCalledSend > LONGEST_SILENCE ? 1 : 0;
	}
	// The unsent part should shrink evenly with the time. Of 9000 bytes, 30 of 90 seconds after
	// the start, 6000 may be left; if none is sent yet, 3001 are needed. When ahead is 0, all that
	// is left is due, and one more would be too many.
	const int64_t ahead = timeLeft * size / time; // what may still be unsent by now
	return static_cast<uint32_t>(left - ahead + (ahead == 0 ? 0 : 1));
}
