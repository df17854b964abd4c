/*
 * Posts timer events from a separate thread to the event loop of the owner. The thread gets copies
 * of period and mode, and sleeps until each due time of its schedule. When the system has no
 * thread to give, m_nextTry calls StartThread again until that works or Stop is called.
 */
#include "daemon/runtime/Timer.h"

#include <condition_variable>
#include <memory>
#include <mutex>

#include "daemon/runtime/TickSchedule.h"

wxDEFINE_EVENT(EVT_VARK_TIMER, CTimerEvent);

namespace {

/// False when the thread was asked to end before that time.
bool SleepUntil(CTickSchedule::Clock::time_point time, const std::stop_token& stop)
{
	std::mutex mutex;
	std::condition_variable_any never;
	std::unique_lock lock(mutex);
	// The predicate is never true, so a spurious wakeup doesn't end the wait; the time or a stop
	// request does.
	never.wait_until(lock, stop, time, [] { return false; });
	return !stop.stop_requested();
}

} // namespace

CTimerEvent::CTimerEvent(int id) : wxEvent(id, EVT_VARK_TIMER) {}

CTimer::CTimer(wxEvtHandler* owner, int id) : m_owner(owner), m_id(id)
{
	wxASSERT_MSG(owner != nullptr, "owner");
}

bool CTimer::Start(std::chrono::milliseconds period, bool oneShot)
{
	wxCHECK_MSG(m_id != wxID_ANY, false, "Invalid target-ID for timer-events.");
	wxCHECK_MSG(period.count() > 0, false, "A timer needs a period.");
	Stop();
	m_period = period;
	m_isOneShot = oneShot;
	// Set before the thread exists, as a one-shot tick clears it from there.
	m_isRunning = true;
	return StartThread();
}

bool CTimer::StartThread()
{
	constexpr std::chrono::seconds PAUSE{1};
	const auto run = [this, period = m_period, oneShot = m_isOneShot](const std::stop_token& stop) {
		CTickSchedule schedule(CTickSchedule::Clock::now(), period);
		while (SleepUntil(schedule.Next(CTickSchedule::Clock::now()), stop)) {
			m_isRunning = !oneShot; // before the tick is handled
			m_owner->QueueEvent(std::make_unique<CTimerEvent>(m_id).release());
			if (oneShot) {
				return;
			}
		}
	};
	const bool isStarted = !m_thread.Start(run);
	if (!isStarted) {
		m_nextTry.CallAfter(PAUSE);
	}
	return isStarted;
}

void CTimer::Stop()
{
	m_nextTry.Stop();
	m_thread.Stop();
	// Comes last, as a thread that still runs may set it to true.
	m_isRunning = false;
}
