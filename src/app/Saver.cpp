#include "app/Saver.h"

#include <utility>

#include "app/Guard.h"

void CSaver::Start(Work work)
{
	{
		const std::scoped_lock lock(m_mutex);
		m_next = std::move(work);
		if (std::exchange(m_isRunning, true)) {
			return;
		}
	}
	if (m_thread.Start([this](const std::stop_token&) { Run(); })) {
		Run(); // the system has no thread to give
	}
}

bool CSaver::Wait()
{
	std::unique_lock lock(m_mutex);
	return !m_end.wait_for(lock, patience, [this] { return !m_isRunning; }) || !m_hasFailed;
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

void CSaver::Run()
{
	std::unique_lock lock(m_mutex);
	while (const Work work = std::exchange(m_next, nullptr)) {
		lock.unlock();
		bool isSaved = false;
		RunGuarded("Saving", [&] { isSaved = work(); });
		lock.lock();
		m_hasFailed = !isSaved;
	}
	m_isRunning = false;
	m_end.notify_all();
}
