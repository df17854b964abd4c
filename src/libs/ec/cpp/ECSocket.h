#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "libs/ec/cpp/ECPacket.h"
#include "libs/ec/cpp/ECPacketBuffer.h"

/// Turns packets into frames on a byte stream and back. A frame is two big-endian words, the flags and the
/// length of the body, and the body.
///
/// A subclass supplies the stream. With events, packets arrive through OnPacketReceived; without, each
/// request waits for its reply in SendRecvPacket. Used by one thread.
class CECSocket {
public:
	explicit CECSocket(bool useEvents) : m_useEvents(useEvents) {}
	virtual ~CECSocket() = default;
	CECSocket(const CECSocket&) = delete;
	CECSocket& operator=(const CECSocket&) = delete;

	/// @param ip first number of the dotted form in the lowest byte
	/// @return with events: false also while the connection is still being made; OnConnect tells
	bool ConnectTo(uint32_t ip, uint16_t port);

	/// Queues the packet and sends what the stream takes.
	/// @return false, and nothing queued, when the connection is broken or no peer would take the packet
	bool SendPacket(const CECPacket& packet);
	/// Without events only: the reply to a request, or nothing when the connection fails.
	[[nodiscard]] std::optional<CECPacket> SendRecvPacket(const CECPacket& request);
	[[nodiscard]] bool HasQueuedOutput() const { return !m_sendQueue.empty(); }

	/// What the peer can read: EC_FLAG_COMPRESSED, EC_FLAG_NUMBERS_UTF8.
	void AcceptFlags(uint32_t flags) { m_acceptedFlags |= flags; }

	/// Ends the connection from our side. OnLost follows, as when the peer had ended it.
	void CloseConnection();

	/// Reads no further packet until ReleaseInput.
	void HoldInput() { m_isInputHeld = true; }
	[[nodiscard]] bool IsInputHeld() const { return m_isInputHeld; }
	void ReleaseInput();

	// for the stream's events
	void OnInput();
	void OnOutput();
	void OnConnectionLost();
	virtual void OnConnect() {}

	/// When the last bytes came, by the clock that never jumps.
	[[nodiscard]] std::chrono::milliseconds GetLastInput() const { return m_lastInput; }
	/// Whether any have come over this connection.
	[[nodiscard]] bool HasInput() const { return m_hasInput; }

	[[nodiscard]] bool HasFatalSocketError();
	[[nodiscard]] virtual std::string GetLastErrorMsg();

	// The stream, supplied by the subclass. It is non-blocking with events. Without, a write moves
	// everything, and a read waits for the first byte.
	virtual bool ConnectSocket(uint32_t ip, uint16_t port, bool wait) = 0;
	[[nodiscard]] virtual std::size_t InternalLastCount() = 0; ///< bytes that the last read or write moved
	virtual bool InternalWaitOnConnect(long seconds, long milliseconds) = 0;
	virtual bool InternalWaitForWrite(long seconds, long milliseconds) = 0;
	virtual bool InternalWaitForRead(long seconds, long milliseconds) = 0;
	[[nodiscard]] virtual int InternalGetLastError() = 0; ///< 0 for none, 7 for "would block"
	virtual void InternalClose() = 0;
	[[nodiscard]] virtual bool InternalError() = 0;
	virtual void InternalRead(void* buffer, std::size_t length) = 0;
	virtual void InternalWrite(const void* buffer, std::size_t length) = 0;
	[[nodiscard]] virtual bool InternalIsConnected() = 0;
	/// The object goes away when the current event has been handled.
	virtual void InternalDestroy() = 0;

protected:
	/// @return the reply, if there is one
	virtual std::optional<CECPacket> OnPacketReceived(const CECPacket& packet, uint32_t frameLength);
	/// The reply is on its way, or was refused. What it tells counts as delivered only from here on.
	virtual void OnReplied(const CECPacket& /*reply*/, bool /*isQueued*/) {}
	/// @param work time of this thread that the packet has taken, with the reply to it
	virtual void OnHandled(std::chrono::microseconds /*work*/) {}
	/// The stream has failed. With events it may be the last that is heard of it.
	virtual void OnError() {}
	/// Once, however the connection ended. Only with events.
	virtual void OnLost() {}
	/// Only for a reply that comes later; the others are returned.
	void SendReply(const CECPacket& reply);
	/// Everything queued has been sent.
	virtual void OnOutputDone() = 0;
	/// Whether the peer has shown who he is. Until then he may send short frames only.
	[[nodiscard]] virtual bool IsAuthorized() { return true; }

	/// For the input of one event: one busy peer must not keep the others waiting. What is left brings the
	/// next event.
	std::chrono::milliseconds m_longestTurn{20};

private:
	[[nodiscard]] std::vector<uint8_t> WriteFrame(const CECPacket& packet) const;
	void AppendToSendQueue(std::vector<uint8_t> frame);
	void SendQueued();

	void ExpectHeader();
	[[nodiscard]] bool ReadHeader();
	void OnFrame();
	[[nodiscard]] std::optional<CECPacket> ReadPacket();
	[[nodiscard]] bool ReceiveAll();

	std::deque<CECPacketBuffer> m_sendQueue; // one for each frame
	std::size_t m_queuedBytes = 0;
	uint32_t m_acceptedFlags = EC_FLAG_MARKER;

	CECPacketBuffer m_received; // header or body, as far as it has come
	std::size_t m_bytesNeeded = 8;
	uint32_t m_flags = 0;
	uint32_t m_frameLength = 0;
	bool m_inHeader = true;
	std::chrono::milliseconds m_lastInput{0};
	bool m_hasInput = false;

	bool m_readingPaused = false;
	bool m_isInputHeld = false;
	bool m_useEvents;
	bool m_lost = false;
};
