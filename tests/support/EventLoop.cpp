#include "support/EventLoop.h"

#include <algorithm>

#include <wx/app.h>
#include <wx/apptrait.h>
#include <wx/evtloop.h>
#include <wx/socket.h>

EventLoop::EventLoop()
    : m_loop(wxTheApp->GetTraits()->CreateEventLoop()),
      m_activator(std::make_unique<wxEventLoopActivator>(m_loop.get()))
{
	wxSocketBase::Initialize();
}

EventLoop::~EventLoop()
{
	RunPending(); // objects that wait for their deletion
	wxSocketBase::Shutdown();
}

bool EventLoop::RunUntil(const std::function<bool()>& condition, std::chrono::milliseconds limit)
{
	const auto end = std::chrono::steady_clock::now() + limit;
	while (!condition()) {
		const auto left =
		    std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
		if (left.count() <= 0) {
			return false;
		}
		wxTheApp->CheckSignal(); // ended child processes
		DoWork();
		if (condition()) {
			return true;
		}
		// Short, because a condition may also change on another thread, which wakes nobody.
		const auto wait = std::min(left, std::chrono::milliseconds(10));
		m_loop->DispatchTimeout(static_cast<unsigned long>(wait.count()));
	}
	return true;
}

void EventLoop::RunFor(std::chrono::milliseconds time)
{
	(void)RunUntil([] { return false; }, time);
}

void EventLoop::RunPending()
{
	do {
		DoWork();
	} while (m_loop->DispatchTimeout(0) == 1);
	DoWork();
}

/// Objects that wait for their deletion go only when no event waits, as in a running program.
void EventLoop::DoWork()
{
	wxTheApp->ProcessPendingEvents();
	if (!m_loop->Pending()) {
		m_loop->ProcessIdle();
	}
}
