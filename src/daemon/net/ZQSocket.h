#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "daemon/net/EncryptedStreamSocket.h"
#include "daemon/net/PacketReader.h"
#include "daemon/net/SendQueue.h"
#include "daemon/net/StreamError.h"
#include "daemon/net/ThrottledSocket.h"
#include "libs/common/LoopTimer.h"

class CI2PSocketEvent;
struct Network;

/// Whole packets over one I2P stream, to a peer or a server. It hears its own events; the throttler's thread
/// sends.
///
/// Main thread. End it with Destroy, also from inside one of its hooks.
class CZQSocket : public CEncryptedStreamSocket, public ThrottledFileSocket {
public:
	explicit CZQSocket(Network& network);
	~CZQSocket() override;

	/// A closed socket drops the packet. One that isn't connected yet sends it later.
	/// @param payload bytes of file data in it; 0 for a control packet, which goes first
	virtual void SendPacket(CPacket packet, uint32_t payload = 0);
	/// So little file data waits that there should be more. OnFileDataSent tells when it comes to that.
	[[nodiscard]] bool NeedsFileData() const;
	/// Bytes of files in packets that are not sent to their end.
	[[nodiscard]] std::size_t GetWaitingFileData() const;
	/// Drops the file data that waits. The packet that has begun is still finished.
	void ClearStandardQueue();
	/// What was sent since the last call.
	[[nodiscard]] SentBytes TakeSentBytes();
	/// Something that isn't file data waits for the other side, or is on its way there.
	[[nodiscard]] bool HasControl() const;
	/// Bytes of control packets that wait: somebody who asks for much and takes nothing makes them grow.
	[[nodiscard]] std::size_t GetWaitingControl() const;

	/// So many bytes may be read until the next call. Neither function reads before it returns.
	void SetDownloadLimit(uint32_t bytes);
	void DisableDownloadLimit();
	/// What is left of it; nothing without a limit.
	[[nodiscard]] std::optional<uint32_t> GetDownloadLimit() const { return m_downloadLimit; }

	/// The stream stands and has not ended.
	[[nodiscard]] bool IsConnected() const;
	/// When a packet was queued, or bytes came or went.
	[[nodiscard]] std::chrono::milliseconds GetLastActivity() const { return m_lastActivity; }

	/// Packets that wait are dropped. OnClosed is not called.
	bool Close() override;

protected:
	/// The stream that we have asked for stands.
	virtual void OnConnect() {}
	/// Bytes have come.
	virtual void OnReceive();
	/// Most of the file data has gone out.
	virtual void OnFileDataSent() {}
	/// How long the next packet may be: the part of it that has come takes memory until the rest does.
	[[nodiscard]] virtual uint32_t GetMaxPayload() const { return CPacketReader::MAX_PAYLOAD; }
	/// How long a packet that has come must wait before it is handled, and all behind it.
	[[nodiscard]] virtual std::chrono::milliseconds GetPauseBefore(const CPacket& /*packet*/) { return {}; }
	/// What it throws is logged and ends the connection.
	virtual void PacketReceived(const CPacket& packet) = 0;
	/// The stream has ended, or was never opened; the socket is closed. GetErrorCode tells what the router
	/// said.
	virtual void OnClosed(StreamError reason) = 0;

private:
	// What the throttler calls.
	SendResult SendControlData(
	    uint32_t maxBytes, uint32_t minFragSize, std::chrono::milliseconds now) override;
	SendResult SendFileAndControlData(
	    uint32_t maxBytes, uint32_t minFragSize, std::chrono::milliseconds now) override;
	[[nodiscard]] std::chrono::milliseconds GetLastCalledSend() const override;
	[[nodiscard]] uint32_t GetNeededBytes(std::chrono::milliseconds now) const override;

	void OnSocketEvent(const CI2PSocketEvent& event);
	void OnWritable();
	void OnEnd();
	[[nodiscard]] ReadResult ReadSome(std::span<uint8_t> room);
	void ReadLater();
	void AnnounceWaitingPackets();
	void CutIntoPackets(std::span<const uint8_t> bytes);
	[[nodiscard]] bool MustWait();
	void GoOn();
	void Deliver(const CPacket& packet);
	void Fail(StreamError reason);
	SendResult Send(uint32_t maxBytes, uint32_t minFragSize, bool onlyControl, std::chrono::milliseconds now);

	enum ConnectionState : uint8_t { ZQS_IDLE, ZQS_CONNECTED, ZQS_CLOSED };

	Network& m_network;
	std::atomic<std::chrono::milliseconds> m_lastActivity;
	CPacketReader m_reader;
	std::optional<uint32_t> m_downloadLimit; ///< bytes that may still be read
	bool m_receivePending = false;           ///< the limit has stopped us, or a packet that waits
	std::optional<CPacket> m_next;           ///< the packet that waits
	std::vector<uint8_t> m_behind;           ///< what has come after it
	CLoopTimer m_pause{[this] { GoOn(); }};  ///< until it is handled
	bool m_hasEnded = false;                 ///< the stream; what has come of it waits

	// With m_sendMutex.
	ConnectionState m_connState = ZQS_IDLE;
	CSendQueue m_queue;
};
