#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <vector>

#include "app/VarkThread.h"

class ThrottledControlSocket;
class ThrottledFileSocket;

/// Paces everything that we send. A thread of its own makes the send calls of all sockets, turn by turn:
/// file data of those that have an upload slot, and control data of all. While there is enough of both,
/// control data gets a quarter of the line: it has whatever strangers ask for. Every second turn of that is
/// for datagrams, the others are for all streams alike.
///
/// Any thread. A socket must be removed before it is deleted.
class UploadBandwidthThrottler {
public:
	UploadBandwidthThrottler() = default;
	~UploadBandwidthThrottler() { EndThread(); }
	UploadBandwidthThrottler(const UploadBandwidthThrottler&) = delete;
	UploadBandwidthThrottler& operator=(const UploadBandwidthThrottler&) = delete;

	/// Until then nothing is sent. To be called now and then: the system may have had no thread before.
	void StartThread();
	/// No socket is called afterwards.
	void EndThread();

	/// In bytes per second; 0 for none: then each socket sends what it can.
	void SetLimit(uint32_t bytesPerSecond) { m_limit = bytesPerSecond; }

	/// The socket has control data. It stands in the queue only once.
	/// @param isForMany it has that for many peers, and not for one
	void QueueControlSocket(ThrottledControlSocket& socket, bool isForMany = false);
	/// A socket with an upload slot has new file data, or can send again.
	void WakeUp();

	/// Gives the socket this upload slot, or the last one when there are fewer.
	void AddToStandardList(std::size_t index, ThrottledFileSocket& socket);
	/// Its upload slot has ended; file data that still waits in the socket has to be cleared. False when it
	/// had none.
	bool RemoveFromStandardList(const ThrottledFileSocket& socket);
	void RemoveFromAllQueues(ThrottledControlSocket& socket);
	/// From the queues and the list.
	void RemoveSocket(ThrottledFileSocket& socket);

	/// The file data that was sent since the last call. Other packets are overhead, and counted by whoever
	/// makes them.
	[[nodiscard]] uint64_t TakeSentBytes() { return m_sentBytes.exchange(0); }

	/// One turn of the thread's work, and how long to wait for the next.
	/// @param now a time that never jumps
	std::chrono::milliseconds SendNow(std::chrono::milliseconds now);

private:
	struct Turn;
	using ControlQueue = std::deque<ThrottledControlSocket*>;
	struct ControlQueues {
		ControlQueue forOne;
		ControlQueue forMany;

		[[nodiscard]] bool IsEmpty() const { return forOne.empty() && forMany.empty(); }
		void Erase(ThrottledControlSocket& socket);
	};

	void Run(const std::stop_token& stop);
	void Earn(std::chrono::milliseconds now, uint32_t limit);
	void CarryOver(const Turn& turn);
	void TakeNewcomers();
	void SendControlData(Turn& turn, int64_t maxBytes);
	void SendTrickle(Turn& turn);
	void SendEvenShares(Turn& turn);

	bool m_hasFailed = false; ///< to start it; this is told once
	CVarkThread m_thread;
	std::atomic<uint32_t> m_limit = 0;
	std::atomic<uint64_t> m_sentBytes = 0;

	/// Held for a whole turn. Guards all down to the next lock, which comes after it.
	std::mutex m_sendLocker;
	ControlQueues m_control;
	bool m_isTurnOfMany = false;
	std::vector<ThrottledFileSocket*> m_standardList; ///< the upload slots
	std::size_t m_nextSlot = 0;                       ///< that gets file data
	unsigned m_sharesInARow = 0;                      ///< that it has had
	double m_budget = 0;         ///< bytes that may be sent; negative after more than that
	int64_t m_controlCredit = 0; ///< bytes of control data that may go before file data
	std::optional<std::chrono::milliseconds> m_lastTurn;
	std::chrono::milliseconds m_pause{0};     ///< that should lie between the last turn and the next
	std::chrono::milliseconds m_idlePause{1}; ///< grows while nothing is sent

	std::mutex m_tempQueueLocker;
	ControlQueues m_newControl; ///< newcomers: sockets get here also while a turn is under way
	bool m_isAwake = false;     ///< the next turn is to come at once
	std::condition_variable_any m_wakeUp;
};
