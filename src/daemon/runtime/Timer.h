#pragma once

#include <atomic>
#include <chrono>

#include <wx/event.h>

#include "app/VarkThread.h"
#include "libs/common/LoopTimer.h"

/// One tick. Its id is that of the timer.
class CTimerEvent : public wxEvent {
public:
	explicit CTimerEvent(int id);
	[[nodiscard]] wxEvent* Clone() const override { return new CTimerEvent(*this); }
};

wxDECLARE_EVENT(EVT_VARK_TIMER, CTimerEvent);

/// Sends its owner an event at a fixed pace, which doesn't drift and doesn't follow the wall clock. After a
/// stall the missed ticks come at once, but at most 100 of them. Only for the thread that owns it.
class CTimer {
public:
	CTimer(wxEvtHandler* owner, int id);
	~CTimer() { Stop(); }
	CTimer(const CTimer&) = delete;
	CTimer& operator=(const CTimer&) = delete;

	/// Begins anew when the timer is running. False when it begins only later: a very busy system may have no
	/// thread for it, and is asked again each second.
	bool Start(std::chrono::milliseconds period, bool oneShot = false);
	/// No tick is posted afterwards; one that waits in the event loop still arrives.
	void Stop();
	/// False from the tick of a one-shot timer on, also while that is handled.
	[[nodiscard]] bool IsRunning() const { return m_isRunning; }

private:
	bool StartThread();

	wxEvtHandler* m_owner;
	int m_id;
	std::chrono::milliseconds m_period{0};
	bool m_isOneShot = false;
	std::atomic<bool> m_isRunning{false};
	CLoopTimer m_nextTry{[this] { StartThread(); }};
	CVarkThread m_thread;
};
