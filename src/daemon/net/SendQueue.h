#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "daemon/net/ThrottledSocket.h"
#include "data/Packet.h"

/// What was sent of file data.
struct SentBytes {
	uint64_t completeFiles = 0; ///< whole packets, headers included
	uint64_t partFiles = 0;     ///< the same
};

/// The packets that wait for one stream, control packets first. Once a packet has begun, it is finished
/// before the next. Knows no clock and no thread.
class CSendQueue {
public:
	using Time = std::chrono::milliseconds;

	/// The stream.
	class CStream {
	public:
		virtual ~CStream() = default;
		/// Called once for each packet, in the order of the stream.
		virtual void CryptPrepareSendData(std::vector<uint8_t>& packet) = 0;
		/// Takes fewer bytes when the stream doesn't keep up.
		virtual uint32_t Write(std::span<const uint8_t> bytes) = 0;
	};

	explicit CSendQueue(Time now) : m_lastCalledSend(now) {}

	void AddControl(CPacket packet);
	/// @param payload bytes of files in it
	void AddStandard(CPacket packet, uint32_t payload, Time now);
	/// Drops the file data that waits, but not what has begun.
	void ClearStandardQueue();

	/// @param onlyControl of file data only what fills up a fragment, or the last packet when control data
	/// waits behind it
	SendResult Send(CStream& stream, uint32_t maxBytes, uint32_t minFragSize, bool onlyControl, Time now);
	/// The stream is ready for more.
	void SetWritable() { m_busy = false; }
	[[nodiscard]] bool HasControl() const;
	[[nodiscard]] bool HasStandard() const;
	/// Memory that control packets take which have not begun.
	[[nodiscard]] std::size_t GetWaitingControl() const { return m_waitingControl; }
	/// Bytes of files in packets that are not sent to their end.
	[[nodiscard]] std::size_t GetWaitingPayload() const { return m_waitingPayload; }

	[[nodiscard]] Time GetLastCalledSend() const { return m_lastCalledSend; }
	/// How much has to be sent now, so that each packet of file data takes no longer than 90 seconds.
	[[nodiscard]] uint32_t GetNeededBytes(Time now) const;
	[[nodiscard]] SentBytes TakeSentBytes() { return std::exchange(m_sentBytes, {}); }

private:
	struct StandardQueueEntry {
		CPacket packet;
		uint32_t payload;
	};
	/// A packet that has begun.
	struct Current {
		std::vector<uint8_t> bytes;
		std::size_t sent;
		bool isControl;
		bool isFromPartFile;
		uint32_t payload;
	};
	/// What one call may send.
	struct Quota {
		uint64_t maxBytes;
		uint32_t minFragSize;
		bool onlyControl;
	};

	/// How much of the next bytes may follow those that the call has sent already.
	[[nodiscard]] uint64_t GetAllowance(const Quota& quota, uint64_t sent) const;
	void TakeNext(CStream& stream);
	void Count(uint32_t written, SendResult& result);
	void Finish(Time now);

	std::deque<CPacket> m_controlQueue;
	std::size_t m_waitingControl = 0; ///< bytes in it
	std::deque<StandardQueueEntry> m_standardQueue;
	std::size_t m_waitingPayload = 0; ///< bytes of files in it, and in the packet that has begun
	std::optional<Current> m_current;
	bool m_busy = false;       ///< the stream doesn't keep up
	bool m_accelerate = false; ///< the file data must be sent sooner: others wait for it
	SentBytes m_sentBytes;
	Time m_lastCalledSend;
	Time m_lastFinishedStandard{0}; ///< or when the first packet came after a silence
};
