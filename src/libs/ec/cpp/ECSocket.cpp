/*
 * Runs the frame protocol over the stream of a subclass. SendPacket builds a whole frame, queues
 * it and pushes the queue out; OnOutput goes on when the stream has room again. OnInput gathers a
 * header and then the body it announces, and OnFrame parses that and sends what OnPacketReceived
 * returns. m_inHeader and m_bytesNeeded keep the place between two events, and ExpectHeader sets
 * them for the next frame. Without events, SendRecvPacket takes the same steps in a row and
 * blocks.
 */
#include "libs/ec/cpp/ECSocket.h"

#include <array>
#include <chrono>

#include "libs/common/ByteOrder.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/ec/cpp/ECBody.h"
#include "libs/platform/Clock.h"

namespace {

constexpr std::size_t HEADER_SIZE = 8;
/// Both limits for a peer that hasn't logged in.
constexpr uint32_t MAX_STRANGER_BODY = 2048;
constexpr std::size_t MAX_STRANGER_INFLATED_BODY = 16384;

constexpr std::size_t COMPRESS_ABOVE = 1024;
/// While more waits to be sent, no further request is read: the peer asks, but doesn't listen.
constexpr std::size_t MAX_QUEUED_OUTPUT = 8U << 20;

constexpr int NO_ERROR = 0;
constexpr int WOULD_BLOCK = 7;

void LogProblem(const wxString& text)
{
	LOG_DEBUG(LogCategory::ExternalConnect, text);
}

} // namespace

bool CECSocket::ConnectTo(uint32_t ip, uint16_t port)
{
	// What an earlier connection left has to go first: the rest of a half-sent frame would garble
	// the start of the new stream.
	m_sendQueue.clear();
	m_queuedBytes = 0;
	m_readingPaused = false;
	m_lost = false;
	m_hasInput = false;
	ExpectHeader();
	const bool connected = ConnectSocket(ip, port, !m_useEvents);
	return connected && !(InternalError() && InternalGetLastError() != NO_ERROR);
}

void CECSocket::CloseConnection()
{
	InternalClose();
	OnConnectionLost();
}

void CECSocket::OnConnectionLost()
{
	// The mark is set before the call, so that closing again from within OnLost doesn't report the
	// loss twice.
	if (m_useEvents && !m_lost) {
		m_lost = true;
		OnLost();
	}
}

bool CECSocket::HasFatalSocketError()
{
	// "Would block" is everyday business for a non-blocking stream and ends nothing.
	return InternalError() && InternalGetLastError() != NO_ERROR && InternalGetLastError() != WOULD_BLOCK;
}

std::string CECSocket::GetLastErrorMsg()
{
	static constexpr std::array TEXTS = {
	    "No error happened",
	    "Invalid operation",
	    "Input/Output error",
	    "Invalid address passed to wxSocket",
	    "Invalid socket (uninitialized)",
	    "No corresponding host",
	    "Invalid port",
	    "The socket is non-blocking and the operation would block",
	    "The timeout for this operation expired",
	    "Memory exhausted",
	};
	// A negative code becomes a huge one here, and so gets the text for unknown codes.
	const auto code = static_cast<std::size_t>(InternalGetLastError());
	return code < TEXTS.size() ? TEXTS[code] : "Error code " + std::to_string(code) + " unknown.";
}

std::optional<CECPacket> CECSocket::OnPacketReceived(const CECPacket&, uint32_t)
{
	return std::nullopt;
}

// sending

bool CECSocket::SendPacket(const CECPacket& packet)
{
	if (m_lost || HasFatalSocketError()) {
		OnError();
		return false;
	}
	try {
		AppendToSendQueue(WriteFrame(packet));
	} catch (const CInvalidParamsEx& problem) {
		AddLogLine(LogCategory::ExternalConnect,
		    CFormat("Packet 0x%02x is beyond what the remote-control protocol can carry: %s") %
		        packet.GetOpCode() % problem.what(),
		    LOG_CRITICAL);
		return false;
	}
	// The stream may fail only now; the result is still true, and OnError tells of the failure.
	SendQueued();
	return true;
}

/// Header and body. Small packets save bytes with short numbers, large ones with zlib.
std::vector<uint8_t> CECSocket::WriteFrame(const CECPacket& packet) const
{
	uint32_t flags = m_acceptedFlags & (EC_FLAG_MARKER | EC_FLAG_NUMBERS_UTF8);
	std::vector<uint8_t> body;
	if ((m_acceptedFlags & EC_FLAG_COMPRESSED) != 0 && packet.GetTagLen() > COMPRESS_ABOVE) {
		// A compressed body has its numbers in full width, so the flags are replaced and the one
		// for short numbers is dropped. When zlib fails, the body is empty and the packet goes out
		// uncompressed below.
		body = DeflateBody(WritePacket(packet, false));
		if (!body.empty()) {
			flags = EC_FLAG_MARKER | EC_FLAG_COMPRESSED;
		}
	}
	if (body.empty()) {
		body = WritePacket(packet, (flags & EC_FLAG_NUMBERS_UTF8) != 0);
	}
	// Checked after compression: a packet of 20 MB can still travel if it shrinks to 16 MB, the
	// most that ReadHeader takes on the other side.
	if (body.size() > MAX_FRAME_BODY) {
		throw CInvalidParamsEx(CFormat("%u bytes") % body.size());
	}
	std::array<uint8_t, HEADER_SIZE> header{};
	StoreBigEndian(std::span(header).first(4), flags);
	StoreBigEndian(std::span(header).last(4), body.size());
	body.insert(body.begin(), header.begin(), header.end());
	return body;
}

void CECSocket::AppendToSendQueue(std::vector<uint8_t> frame)
{
	m_queuedBytes += frame.size();
	m_sendQueue.emplace_back(std::move(frame));
}

void CECSocket::OnOutput()
{
	SendQueued();
	// Input that was left unread during the pause may bring no event of its own, so reading is
	// taken up from here.
	if (m_readingPaused && m_queuedBytes <= MAX_QUEUED_OUTPUT) {
		OnInput();
	}
}

void CECSocket::SendQueued()
{
	while (!m_lost && !m_sendQueue.empty()) {
		CECPacketBuffer& frame = m_sendQueue.front();
		const std::size_t count = frame.WriteToSocket(*this);
		m_queuedBytes -= count;
		// A frame sent in part stays in front and remembers its position, so the next call goes on
		// in its middle.
		if (frame.GetUnreadDataLength() == 0) {
			m_sendQueue.pop_front();
		}
		if (HasFatalSocketError()) {
			LogProblem("OnOutput: socket error");
			OnError();
			return;
		}
		if (count == 0) {
			if (m_useEvents) {
				return; // until the stream reports room
			}
			if (!InternalWaitForWrite(10, 0)) {
				LogProblem("OnOutput: socket error in sync wait");
				OnError();
				break;
			}
		}
	}
	if (!m_lost) {
		OnOutputDone();
	}
}

// receiving

void CECSocket::ExpectHeader()
{
	m_inHeader = true;
	m_bytesNeeded = HEADER_SIZE;
	m_received.Clear(HEADER_SIZE);
}

void CECSocket::OnInput()
{
	const std::chrono::milliseconds end = platform::MonotonicNow() + m_longestTurn;
	do { // on a busy machine the time may be over at once: without any reading no further event would come
		if (m_lost || m_isInputHeld) {
			return;
		}
		m_readingPaused = m_queuedBytes > MAX_QUEUED_OUTPUT;
		if (m_readingPaused) {
			SendQueued(); // fails when the peer has gone, which we'd learn from reading otherwise
			return;
		}
		// Asks for the missing bytes of this header or body only; whatever follows belongs to the
		// next frame.
		const std::size_t count = m_received.ReadFromSocket(*this, m_bytesNeeded);
		if (HasFatalSocketError()) {
			LogProblem("OnInput: socket error");
			OnError();
			return;
		}
		if (count == 0) {
			return;
		}
		m_lastInput = platform::MonotonicNow();
		m_hasInput = true;
		m_bytesNeeded -= count;
		if (m_bytesNeeded == 0 && m_inHeader && !ReadHeader()) {
			LogProblem("OnInput: header error");
			// Without a usable length nobody knows where the next frame starts, so the connection
			// can't go on.
			CloseConnection();
			return;
		}
		// Asked again instead of in an else: ReadHeader has set m_bytesNeeded to the length of the
		// body, and a body of 0 bytes is complete at once.
		if (m_bytesNeeded == 0) {
			OnFrame();
		}
	} while (platform::MonotonicNow() < end);
}

/// The header is there: gets ready for the body, unless it is too long.
bool CECSocket::ReadHeader()
{
	const std::span<const uint8_t> header = m_received.GetData();
	m_flags = static_cast<uint32_t>(LoadBigEndian(header.first(4)));
	m_frameLength = static_cast<uint32_t>(LoadBigEndian(header.last(4)));
	if (m_frameLength > MAX_FRAME_BODY) {
		LogProblem(CFormat("ReadHeader: packet too big: %d") % m_frameLength);
		return false;
	}
	if (m_frameLength > MAX_STRANGER_BODY && !IsAuthorized()) {
		LogProblem(CFormat("ReadHeader: resize (%d -> %d) on non autorized socket") % MAX_STRANGER_BODY %
		           m_frameLength);
		return false;
	}
	LOG_DEBUG(LogCategory::ExternalConnect, CFormat("< %d ...") % m_frameLength);
	m_received.Clear(m_frameLength);
	m_bytesNeeded = m_frameLength;
	m_inHeader = false;
	return true;
}

/// The body is there.
void CECSocket::OnFrame()
{
	const std::chrono::microseconds start = platform::ThreadTime();
	const std::optional<CECPacket> packet = ReadPacket();
	// Comes after ReadPacket, which needs the buffer that is emptied here, and before the packet
	// is handled: a handler that calls ReleaseInput gets back into OnInput, which must find itself
	// at the start of a frame.
	ExpectHeader();
	if (!packet) {
		LogProblem("OnInput: no packet");
		CloseConnection();
		return;
	}
	if (const std::optional<CECPacket> reply = OnPacketReceived(*packet, m_frameLength)) {
		SendReply(*reply);
	}
	OnHandled(platform::ThreadTime() - start);
}

void CECSocket::SendReply(const CECPacket& reply)
{
	const bool isQueued = SendPacket(reply);
	OnReplied(reply, isQueued);
	if (!isQueued) {
		// the peer counts the replies: each request must have one
		CECPacket failure(EC_OP_FAILED);
		failure.AddTag(CECTag(EC_TAG_STRING, "The answer is too long."));
		SendPacket(failure);
	}
}

void CECSocket::ReleaseInput()
{
	// Cleared first, as OnInput returns at once while input is held. The call picks up what came
	// in the meantime.
	m_isInputHeld = false;
	OnInput();
}

std::optional<CECPacket> CECSocket::ReadPacket()
{
	// One comparison for two rules: the marker must be set, and no reserved bit may be.
	if ((m_flags & (EC_FLAG_MARKER | EC_FLAG_RESERVED_MASK)) != EC_FLAG_MARKER) {
		LogProblem("ReadPacket: protocol error");
		LogProblem(CFormat("ReadPacket: packet have invalid flags %u") % m_flags);
		return std::nullopt;
	}
	try {
		const bool utf8Numbers = (m_flags & EC_FLAG_NUMBERS_UTF8) != 0;
		if ((m_flags & EC_FLAG_COMPRESSED) == 0) {
			return ::ReadPacket(m_received.GetData(), utf8Numbers);
		}
		const std::size_t limit = IsAuthorized() ? MAX_INFLATED_BODY : MAX_STRANGER_INFLATED_BODY;
		// The unfolded body is a temporary that lives until this statement ends, which covers the
		// whole of the parsing.
		return ::ReadPacket(InflateBody(m_received.GetData(), limit), utf8Numbers);
	} catch (const CInvalidPacket& problem) {
		LogProblem("ReadPacket: error in packet read");
		LogProblem(problem.what());
		return std::nullopt;
	}
}

// without events

std::optional<CECPacket> CECSocket::SendRecvPacket(const CECPacket& request)
{
	ExpectHeader();
	if (!SendPacket(request)) {
		return std::nullopt;
	}
	std::optional<CECPacket> reply;
	// The first ReceiveAll gets the 8 bytes of the header, from which ReadHeader sets
	// m_bytesNeeded for the second one. Each step runs only if the one before it succeeded.
	if (ReceiveAll() && ReadHeader() && ReceiveAll()) {
		reply = ReadPacket();
	}
	if (!reply) {
		// a reply that comes late would pass for the one to the next request
		InternalClose();
		OnError();
		LogProblem("SendRecvPacket: error");
	}
	return reply;
}

/// The missing bytes of the header or the body.
bool CECSocket::ReceiveAll()
{
	// Fewer bytes mean that a wait ran out or the stream failed; either way the frame is
	// incomplete.
	const std::size_t count = m_received.ReadFromSocketAll(*this, m_bytesNeeded);
	return count == m_bytesNeeded && !HasFatalSocketError();
}
