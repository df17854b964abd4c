/*
 * Runs a body on its own thread; m_running is set before the thread exists, so that a quick body's
 * false isn't overwritten.
 */
#include "app/VarkThread.h"

#include <utility>

#include "app/Guard.h"

std::error_code CVarkThread::Start(Body body)
{
	Stop();
	m_running = true;
	try {
		m_thread = std::jthread([this, run = std::move(body)](const std::stop_token& stop) {
			RunGuarded("Thread", [&] { run(stop); });
			m_running = false;
		});
	} catch (const std::system_error& e) {
		m_running = false;
		return e.code();
	}
	return {};
}

void CVarkThread::Stop()
{
	if (m_thread.joinable()) {
		m_thread.request_stop();
		m_thread.join();
	}
}
