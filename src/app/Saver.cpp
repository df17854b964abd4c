/*
 * Runs works one after another on a background thread, with at most one waiting in m_next. Start
 * puts it there and wakes the thread or begins one; DoAll empties m_next, notes the outcome and
 * wakes whoever is in Wait.
 */
#include "app/Saver.h"

#include <utility>

#include "app/Guard.h"

void CSaver::Start(Work work)
{
	{
		const std::scoped_lock lock(m_mutex);
		m_next = std::move(work);
		m_isRunning = true;
		if (std::exchange(m_hasThread, true)) {
			m_wake.notify_one();
			return;
		}
	}
	// Without a thread the caller does the work itself, and Start returns only when it is done.
	if (m_thread.Start([this](const std::stop_token& stop) { Run(stop); })) {
		std::unique_lock lock(m_mutex);
		m_hasThread = false; // the system has none to give
		DoAll(lock);
	}
}

bool CSaver::Wait(std::chrono::milliseconds longest)
{
	std::unique_lock lock(m_mutex);
	// After one vain wait the next ones take 0 ms, until DoAll clears m_isLate; ENDLESS still
	// waits.
	const auto rest = m_isLate && longest != ENDLESS ? std::chrono::milliseconds(0) : longest;
	m_isLate = !m_end.wait_for(lock, rest, [this] { return !m_isRunning; });
	return m_isLate || !m_hasFailed;
}

bool CSaver::Save(Work work)
{
	Start(std::move(work));
	return Wait();
}

bool CSaver::HasFailed()
{
	const std::scoped_lock lock(m_mutex);
	return m_hasFailed;
}

bool CSaver::IsRunning()
{
	const std::scoped_lock lock(m_mutex);
	return m_isRunning;
}

void CSaver::Run(const std::stop_token& stop)
{
	constexpr std::chrono::seconds PATIENCE{1}; // for the next work: to begin a thread takes long
	std::unique_lock lock(m_mutex);
	do {
		DoAll(lock);
	} while (m_wake.wait_for(lock, stop, PATIENCE, [this] { return m_next != nullptr; }));
	// The mutex is still held since m_next was found empty, so Start can't leave a work to a
	// thread that is ending.
	m_hasThread = false;
}

void CSaver::DoAll(std::unique_lock<std::mutex>& lock)
{
	while (const Work work = std::exchange(m_next, nullptr)) {
		// Unlocked, so that Start can store a newer work meanwhile, which the loop then finds.
		lock.unlock();
		bool isSaved = false;
		RunGuarded("Saving", [&] { isSaved = work(); });
		lock.lock();
		m_hasFailed = !isSaved;
	}
	m_isRunning = m_isLate = false;
	m_end.notify_all();
}
