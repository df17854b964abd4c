/*
 * Carries whole packets over one stream in both directions. Outgoing packets go into m_queue under
 * m_sendMutex; the throttler is told of them and calls back into Send from its own thread.
 * Incoming bytes pass from OnReceive through ReadSome and CutIntoPackets to Deliver, and one
 * packet that has to wait, m_next, holds up all reading behind it. The state moves from idle to
 * connected to closed and never back. Errors end in Fail, which closes the socket first and calls
 * OnClosed afterwards.
 */
#include "daemon/net/ZQSocket.h"

#include <algorithm>
#include <array>
#include <utility>

#include "app/Guard.h"
#include "daemon/net/Accounts.h"
#include "daemon/net/Network.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "libs/platform/Clock.h"

namespace {

constexpr std::size_t PIECE = 65'536;       // bytes that are read at once
// NeedsFileData asks for more below this mark, and Send posts OnFileDataSent when the waiting data
// falls through it.
constexpr std::size_t READ_AHEAD = 102'400; // bytes of files that should wait

bool IsStreamProtocol(uint8_t protocol)
{
	switch (protocol) {
	case OP_EDONKEYPROT:
	case OP_PACKEDPROT:
	case OP_PELDAPROT:
	case OP_ED2KV2PROT:
	case OP_ED2KV2PACKEDPROT:
		return true;
	default:
		return false;
	}
}

} // namespace

// m_queue is built from m_lastActivity, which works because the header declares m_lastActivity
// first. Keep that order.
CZQSocket::CZQSocket(Network& network)
    : CEncryptedStreamSocket(network.own), m_network(network), m_lastActivity(platform::MonotonicNow()),
      m_queue(m_lastActivity)
{
	Bind(wxEVT_I2P_SOCKET, [this](CI2PSocketEvent& event) { OnSocketEvent(event); });
	SetEventHandler(*this);
	SetNotify(wxSOCKET_INPUT_FLAG | wxSOCKET_OUTPUT_FLAG | wxSOCKET_CONNECTION_FLAG | wxSOCKET_LOST_FLAG);
	Notify(true);
}

CZQSocket::~CZQSocket()
{
	// Takes the socket away from the throttler while the members that its thread uses still exist.
	// After an earlier Close this does nothing.
	CZQSocket::Close();
}

bool CZQSocket::Close()
{
	{
		const std::scoped_lock lock(m_sendMutex);
		// The state changes before anything else, so a Send that gets the mutex later finds
		// ZQS_CLOSED and leaves the stream alone. The exchange also makes a second Close harmless.
		if (std::exchange(m_connState, ZQS_CLOSED) == ZQS_CLOSED) {
			return true;
		}
	}
	m_network.throttler->RemoveSocket(*this);
	return CEncryptedStreamSocket::Close();
}

bool CZQSocket::IsConnected() const
{
	const std::scoped_lock lock(m_sendMutex);
	return m_connState == ZQS_CONNECTED;
}

void CZQSocket::OnSocketEvent(const CI2PSocketEvent& event)
{
	switch (event.GetSocketEvent()) {
	case wxSOCKET_CONNECTION:
		// Has to come before OnConnect, because this call is what sets ZQS_CONNECTED. On a closed
		// socket it changes nothing, and the test below then fails.
		OnWritable();
		if (IsConnected()) { // it may have been closed while the event waited
			OnConnect();
		}
		break;
	case wxSOCKET_INPUT:
		OnReceive();
		break;
	case wxSOCKET_OUTPUT:
		OnWritable();
		break;
	case wxSOCKET_LOST:
		OnEnd();
		break;
	}
}

/// What has come before is still handled, unless that takes long: then the other side wanted an answer.
void CZQSocket::OnEnd()
{
	constexpr std::chrono::milliseconds SOON = std::chrono::seconds(1);
	m_hasEnded = true;
	// A pause of 800 ms is waited out, one of 1500 ms ends the connection now. No timer is started
	// here: m_next stays set only after MustWait has started m_pause, and GoOn then comes back to
	// this method.
	if (!m_next || GetPauseBefore(*m_next) > SOON) {
		Fail(ZQS_LOST);
	}
}

void CZQSocket::Fail(StreamError reason)
{
	{
		const std::scoped_lock lock(m_sendMutex);
		// Close doesn't say whether it had anything to do, so this is asked first. It keeps
		// OnClosed from being called twice, or after somebody has closed the socket himself.
		if (m_connState == ZQS_CLOSED) {
			return;
		}
	}
	Close();
	OnClosed(reason);
}

void CZQSocket::SendPacket(CPacket packet, uint32_t payload)
{
	m_lastActivity = platform::MonotonicNow();
	if (payload == 0) {
		m_network.accounts->OnSent(GetPeer(), packet.GetPacketSize());
	}
	bool isFirst = false;
	{
		const std::scoped_lock lock(m_sendMutex);
		if (m_connState == ZQS_CLOSED) {
			return;
		}
		if (payload == 0) {
			// Asked before the packet is added; afterwards the answer would always be no.
			isFirst = !m_queue.HasControl();
			m_queue.AddControl(std::move(packet));
		} else {
			isFirst = !m_queue.HasStandard();
			m_queue.AddStandard(std::move(packet), payload, m_lastActivity);
		}
	}
	if (isFirst) { // the throttler knows of the others
		AnnounceWaitingPackets();
	}
}

/// A socket that can't send is not asked again. So the throttler is told as soon as it can.
void CZQSocket::AnnounceWaitingPackets()
{
	std::unique_lock lock(m_sendMutex);
	// Nothing is lost by returning: OnWritable and ReadSome call this again when the socket
	// connects or becomes ready.
	if (m_connState != ZQS_CONNECTED || !IsReady()) {
		return;
	}
	const bool hasControl = m_queue.HasControl();
	const bool hasStandard = m_queue.HasStandard();
	// Both answers are copied under the mutex, so that the throttler is called without holding it.
	lock.unlock();
	if (hasControl) {
		m_network.throttler->QueueControlSocket(*this);
	} else if (hasStandard) {
		m_network.throttler->WakeUp();
	}
}

void CZQSocket::ClearStandardQueue()
{
	const std::scoped_lock lock(m_sendMutex);
	m_queue.ClearStandardQueue();
}

SentBytes CZQSocket::TakeSentBytes()
{
	const std::scoped_lock lock(m_sendMutex);
	return m_queue.TakeSentBytes();
}

bool CZQSocket::NeedsFileData() const
{
	return GetWaitingFileData() < READ_AHEAD;
}

std::size_t CZQSocket::GetWaitingFileData() const
{
	const std::scoped_lock lock(m_sendMutex);
	return m_queue.GetWaitingPayload();
}

bool CZQSocket::HasControl() const
{
	const std::scoped_lock lock(m_sendMutex);
	return m_queue.HasControl();
}

std::size_t CZQSocket::GetWaitingControl() const
{
	const std::scoped_lock lock(m_sendMutex);
	return m_queue.GetWaitingControl();
}

void CZQSocket::OnWritable()
{
	{
		const std::scoped_lock lock(m_sendMutex);
		if (m_connState == ZQS_CLOSED) {
			return;
		}
		// An output event proves the connection as well as a connection event does, so either may
		// come first.
		m_connState = ZQS_CONNECTED;
		OnSend();
		m_queue.SetWritable();
	}
	AnnounceWaitingPackets();
}

SendResult CZQSocket::SendControlData(uint32_t maxBytes, uint32_t minFragSize, std::chrono::milliseconds now)
{
	return Send(maxBytes, minFragSize, true, now);
}

SendResult CZQSocket::SendFileAndControlData(
    uint32_t maxBytes, uint32_t minFragSize, std::chrono::milliseconds now)
{
	return Send(maxBytes, minFragSize, false, now);
}

SendResult CZQSocket::Send(
    uint32_t maxBytes, uint32_t minFragSize, bool onlyControl, std::chrono::milliseconds now)
{
	const std::scoped_lock lock(m_sendMutex);
	if (m_connState != ZQS_CONNECTED || !IsReady()) {
		// Only a closed socket reports failure. One that is idle or not ready yet reports success
		// and keeps its packets.
		return {.success = m_connState != ZQS_CLOSED};
	}
	const bool hadEnough = m_queue.GetWaitingPayload() >= READ_AHEAD;
	const SendResult result = m_queue.Send(*this, maxBytes, minFragSize, onlyControl, now);
	// Tells only of the fall through the mark. If 110000 bytes wait and 20000 go out, 90000 are
	// left and the call is posted; the next Send starts below the mark and posts nothing.
	// CallAfter takes it from the throttler's thread to the main thread.
	if (hadEnough && m_queue.GetWaitingPayload() < READ_AHEAD) {
		CallAfter([this] { OnFileDataSent(); });
	}
	if (result.standardBytes + result.controlBytes > 0) {
		m_lastActivity = now;
	}
	return result;
}

std::chrono::milliseconds CZQSocket::GetLastCalledSend() const
{
	const std::scoped_lock lock(m_sendMutex);
	return m_queue.GetLastCalledSend();
}

uint32_t CZQSocket::GetNeededBytes(std::chrono::milliseconds now) const
{
	const std::scoped_lock lock(m_sendMutex);
	return m_connState == ZQS_CLOSED ? 0 : m_queue.GetNeededBytes(now);
}

void CZQSocket::SetDownloadLimit(uint32_t bytes)
{
	// Replaces what was left and doesn't add to it. With 0, m_receivePending stays as it is, so a
	// later limit above 0 takes up the reading that was stopped.
	m_downloadLimit = bytes;
	if (bytes > 0) {
		ReadLater();
	}
}

void CZQSocket::DisableDownloadLimit()
{
	m_downloadLimit.reset();
	ReadLater();
}

/// Not at once: the caller may be the handler of a packet, whose objects the next packet could delete.
void CZQSocket::ReadLater()
{
	// Posts a read only if OnReceive has been held up since the last one. Otherwise the next input
	// event does the work.
	if (std::exchange(m_receivePending, false)) {
		CallAfter([this] { OnReceive(); });
	}
}

void CZQSocket::OnReceive()
{
	if (m_connState == ZQS_CLOSED || m_network.isEnding) {
		return;
	}
	// Reading on would make CutIntoPackets overwrite m_behind, and the bytes kept there would be
	// lost. GoOn resumes the reading.
	if (m_next) {
		m_receivePending = true;
		return;
	}
	m_lastActivity = platform::MonotonicNow();
	std::array<uint8_t, PIECE> buffer;
	std::span<uint8_t> room = buffer;
	if (m_downloadLimit) {
		// With 1000 bytes left the room is 1000, not PIECE; if 600 of them arrive, 400 stay for
		// the next read.
		room = room.first(std::min<std::size_t>(room.size(), *m_downloadLimit));
		if (room.empty()) {
			m_receivePending = true;
			return;
		}
	}
	const ReadResult read = ReadSome(room);
	if (read.error != ZQS_OK) {
		Fail(read.error);
		return;
	}
	if (m_downloadLimit) {
		*m_downloadLimit -= static_cast<uint32_t>(read.count);
	}
	CutIntoPackets(room.first(read.count));
}

void CZQSocket::CutIntoPackets(std::span<const uint8_t> bytes)
{
	try {
		// A packet that has waited must be delivered even when no bytes follow it, hence the test
		// of m_next. The state is asked each time because handling a packet may close the socket.
		while ((m_next || !bytes.empty()) && m_connState != ZQS_CLOSED) {
			if (!m_next) {
				m_next = m_reader.Take(bytes, GetMaxPayload());
			}
			if (MustWait()) {
				// Copied because the span points into a buffer that is gone once the caller
				// returns.
				m_behind.assign(bytes.begin(), bytes.end());
				return;
			}
			if (const std::optional<CPacket> packet = std::exchange(m_next, {})) {
				Deliver(*packet);
			}
		}
	} catch (const CInvalidPacket&) {
		Fail(ZQS_ERR_TOO_BIG);
	}
}

bool CZQSocket::MustWait()
{
	constexpr std::chrono::milliseconds LONGEST = std::chrono::minutes(1); // then we look again
	const std::chrono::milliseconds pause = m_next ? GetPauseBefore(*m_next) : std::chrono::milliseconds(0);
	if (pause.count() == 0) {
		return false;
	}
	// A pause of 90 seconds sets the timer to 60. GoOn then asks GetPauseBefore again, and the
	// packet is delivered only when that answers 0.
	m_pause.CallAfter(std::min(pause, LONGEST));
	return true;
}

void CZQSocket::GoOn()
{
	if (m_connState == ZQS_CLOSED || m_network.isEnding) { // whom it belonged to may be gone
		return;
	}
	// The old bytes live in a temporary until the call returns, so CutIntoPackets can fill
	// m_behind again while it still reads them.
	CutIntoPackets(std::exchange(m_behind, {}));
	if (m_hasEnded) {
		OnEnd();
	} else if (!m_next) {
		ReadLater();
	}
}

CZQSocket::ReadResult CZQSocket::ReadSome(std::span<uint8_t> room)
{
	std::unique_lock lock(m_sendMutex);
	const bool wasReady = IsReady();
	const ReadResult result = Read(room);
	// Reading can be what makes the socket ready. Packets queued before that were not announced,
	// so it is made up for here, after the mutex is released.
	const bool hasBecomeReady = !wasReady && IsReady();
	lock.unlock();
	if (hasBecomeReady) {
		AnnounceWaitingPackets();
	}
	return result;
}

void CZQSocket::Deliver(const CPacket& packet)
{
	static const wxString work("Reading a packet"); // made once, not for each
	if (!IsStreamProtocol(packet.GetProtocol())) {
		// A foreign protocol byte ends the connection before PacketReceived sees the packet.
		Fail(ZQS_ERR_BAD_PROTOCOL);
	} else if (!RunGuarded(work, [&] { PacketReceived(packet); })) {
		Fail(ZQS_ERR_PACKET);
	}
}
