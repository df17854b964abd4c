#include "daemon/net/UploadBandwidthThrottler.h"

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "daemon/net/ThrottledSocket.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"

namespace {

using std::chrono::milliseconds;

constexpr uint32_t SLOW_LIMIT = 6'144; // bytes per second
constexpr uint32_t SMALL_FRAGMENT = 536;
constexpr uint32_t FRAGMENT = 1'300;
constexpr int64_t CARRIED_PER_SLOT = 512;
/// Without a limit the sockets end a turn when they are full. This keeps one from lasting long.
constexpr int64_t UNLIMITED_BUDGET = 1'000'000;

constexpr milliseconds LONGEST_PAUSE{1'000};
constexpr milliseconds LATE{2'000};
constexpr milliseconds STARVING{1'000};

/// For so many bytes of file data, one of control data goes first.
constexpr int64_t FILE_DATA_PER_CONTROL = 3;
constexpr int64_t MAX_CONTROL_CREDIT = 10'000;

void Move(std::deque<ThrottledControlSocket*>& from, std::deque<ThrottledControlSocket*>& to)
{
	to.insert(to.end(), from.begin(), from.end());
	from.clear();
}

} // namespace

/// What may be sent in one turn, and what has been.
struct UploadBandwidthThrottler::Turn {
	milliseconds now;
	int64_t budget;
	uint32_t minFragSize;
	uint32_t evenShare;
	int64_t sent = 0;
	int64_t fileData = 0; ///< of that

	[[nodiscard]] bool HasBudget() const { return sent < budget; }
	[[nodiscard]] uint32_t GetRest() const { return static_cast<uint32_t>(budget - sent); }

	void Add(const SendResult& result)
	{
		sent += int64_t{result.standardBytes} + result.controlBytes;
		fileData += result.standardBytes;
	}
};

void UploadBandwidthThrottler::StartThread()
{
	if (m_thread.IsRunning()) {
		return;
	}
	const std::error_code error = m_thread.Start([this](const std::stop_token& stop) { Run(stop); });
	if (!std::exchange(m_hasFailed, static_cast<bool>(error)) && error) {
		AddLogLine(CFormat(_("Nothing can be sent: %s")) % ErrorText(error), LOG_CRITICAL);
	}
}

void UploadBandwidthThrottler::EndThread()
{
	m_thread.Stop();
}

void UploadBandwidthThrottler::Run(const std::stop_token& stop)
{
	while (!stop.stop_requested()) {
		const milliseconds pause = SendNow(platform::MonotonicNow());
		std::unique_lock lock(m_tempQueueLocker);
		m_wakeUp.wait_for(lock, stop, pause, [this] { return m_isAwake; });
		m_isAwake = false;
	}
}

void UploadBandwidthThrottler::ControlQueues::Erase(ThrottledControlSocket& socket)
{
	std::erase(forOne, &socket);
	std::erase(forMany, &socket);
}

void UploadBandwidthThrottler::QueueControlSocket(ThrottledControlSocket& socket, bool isForMany)
{
	if (!socket.m_isQueued.exchange(true)) {
		{
			const std::scoped_lock lock(m_tempQueueLocker);
			(isForMany ? m_newControl.forMany : m_newControl.forOne).push_back(&socket);
		}
		WakeUp();
	}
}

void UploadBandwidthThrottler::WakeUp()
{
	{
		const std::scoped_lock lock(m_tempQueueLocker);
		m_isAwake = true;
	}
	m_wakeUp.notify_one();
}

void UploadBandwidthThrottler::AddToStandardList(std::size_t index, ThrottledFileSocket& socket)
{
	{
		const std::scoped_lock lock(m_sendLocker);
		std::erase(m_standardList, &socket);
		const std::size_t slot = std::min(index, m_standardList.size());
		m_standardList.insert(m_standardList.begin() + static_cast<std::ptrdiff_t>(slot), &socket);
	}
	WakeUp();
}

bool UploadBandwidthThrottler::RemoveFromStandardList(const ThrottledFileSocket& socket)
{
	const std::scoped_lock lock(m_sendLocker);
	return std::erase(m_standardList, &socket) != 0;
}

void UploadBandwidthThrottler::RemoveFromAllQueues(ThrottledControlSocket& socket)
{
	const std::scoped_lock lock(m_sendLocker, m_tempQueueLocker);
	m_control.Erase(socket);
	m_newControl.Erase(socket);
	socket.m_isQueued = false;
}

void UploadBandwidthThrottler::RemoveSocket(ThrottledFileSocket& socket)
{
	RemoveFromStandardList(socket);
	RemoveFromAllQueues(socket);
}

milliseconds UploadBandwidthThrottler::SendNow(milliseconds now)
{
	const std::scoped_lock lock(m_sendLocker);
	const uint32_t limit = m_limit;
	Earn(now, limit);

	const bool isSlow = limit != 0 && limit < SLOW_LIMIT;
	Turn turn{.now = now,
	    .budget = limit == 0 ? UNLIMITED_BUDGET : static_cast<int64_t>(m_budget),
	    .minFragSize = isSlow ? SMALL_FRAGMENT : FRAGMENT,
	    .evenShare = isSlow ? SMALL_FRAGMENT : 2 * FRAGMENT};
	if (turn.HasBudget()) {
		TakeNewcomers();
		SendControlData(turn, m_controlCredit);
		m_controlCredit -= turn.sent;
		SendTrickle(turn);
		SendEvenShares(turn);
		SendControlData(turn, turn.budget); // what file data leaves over
		m_controlCredit =
		    std::min(m_controlCredit + turn.fileData / FILE_DATA_PER_CONTROL, MAX_CONTROL_CREDIT);
		CarryOver(turn);
		m_sentBytes += static_cast<uint64_t>(turn.fileData);
		m_idlePause = turn.sent == 0 ? std::min(5 * m_idlePause, LONGEST_PAUSE) : milliseconds(1);
	}
	m_pause = m_idlePause;
	if (limit != 0 && m_budget < 1) {
		const double untilPositive = (1 - m_budget) * 1'000 / limit;
		m_pause = std::max(m_pause, milliseconds(static_cast<int64_t>(untilPositive) + 2));
	}
	return m_pause;
}

void UploadBandwidthThrottler::Earn(milliseconds now, uint32_t limit)
{
	milliseconds elapsed = now - m_lastTurn.value_or(now);
	m_lastTurn = now;
	const milliseconds longest = m_pause + LATE;
	if (elapsed > longest) {
		LOG_DEBUG(LogCategory::General,
		    CFormat("UploadBandwidthThrottler: Time since last loop too long. time: %ims wanted: %ims Max: "
		            "%ims") %
		        elapsed.count() % m_pause.count() % longest.count());
		elapsed = longest;
	}
	m_budget = limit == 0 ? 0 : m_budget + limit / 1'000.0 * static_cast<double>(elapsed.count());
}

/// Few of the unused bytes are kept, so that no burst follows a silence; and no long silence follows a burst.
void UploadBandwidthThrottler::CarryOver(const Turn& turn)
{
	const auto slots = static_cast<int64_t>(m_standardList.size());
	m_budget = std::clamp(m_budget - static_cast<double>(turn.sent),
	    static_cast<double>(-(slots + 1) * turn.minFragSize),
	    static_cast<double>(slots * CARRIED_PER_SLOT + 1));
}

void UploadBandwidthThrottler::TakeNewcomers()
{
	const std::scoped_lock lock(m_tempQueueLocker);
	Move(m_newControl.forOne, m_control.forOne);
	Move(m_newControl.forMany, m_control.forMany);
}

/// A little for each socket, again and again: a long answer holds up nobody.
void UploadBandwidthThrottler::SendControlData(Turn& turn, int64_t maxBytes)
{
	const int64_t end = turn.sent + maxBytes;
	ControlQueues unfinished;
	while (turn.HasBudget() && turn.sent < end && !m_control.IsEmpty()) {
		m_isTurnOfMany = m_control.forOne.empty() || (!m_isTurnOfMany && !m_control.forMany.empty());
		ControlQueue& queue = m_isTurnOfMany ? m_control.forMany : m_control.forOne;
		ThrottledControlSocket* const socket = queue.front();
		queue.pop_front();
		socket->m_isQueued = false; // before the call: data that comes during it is announced anew
		const SendResult result =
		    socket->SendControlData(std::min(turn.GetRest(), turn.evenShare), turn.minFragSize, turn.now);
		turn.Add(result);
		if (result.hasMoreControl && !socket->m_isQueued.exchange(true)) {
			const bool hasSent = result.standardBytes + result.controlBytes > 0;
			ControlQueues& next = hasSent ? m_control : unfinished;
			(m_isTurnOfMany ? next.forMany : next.forOne).push_back(socket);
		}
	}
	Move(unfinished.forOne, m_control.forOne);
	Move(unfinished.forMany, m_control.forMany);
}

/// Nobody waits for longer than a second, whatever the others need.
void UploadBandwidthThrottler::SendTrickle(Turn& turn)
{
	for (ThrottledFileSocket* socket : m_standardList) {
		if (turn.now - socket->GetLastCalledSend() > STARVING) {
			if (const uint32_t needed = socket->GetNeededBytes(turn.now); needed != 0) {
				turn.Add(socket->SendFileAndControlData(needed, turn.minFragSize, turn.now));
			}
		}
	}
}

/// A little for each slot, as often as it has weight, and what is left for whoever can use it. The next turn
/// goes on from there.
void UploadBandwidthThrottler::SendEvenShares(Turn& turn)
{
	const std::size_t slots = m_standardList.size();
	for (std::size_t call = 0; call < 2 * slots && turn.HasBudget(); ++call) {
		const bool isFirstRound = call + 1 < slots;
		m_nextSlot = m_nextSlot < slots ? m_nextSlot : 0;
		ThrottledFileSocket* const socket = m_standardList[m_nextSlot];
		const int64_t before = turn.sent;
		turn.Add(socket->SendFileAndControlData(
		    isFirstRound ? turn.evenShare : turn.GetRest(), turn.evenShare, turn.now));
		const bool canMore = turn.sent - before >= turn.evenShare;
		if (!canMore || ++m_sharesInARow >= socket->m_weight) {
			m_sharesInARow = 0;
			++m_nextSlot;
		}
	}
}
