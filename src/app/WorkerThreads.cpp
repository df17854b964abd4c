#include "app/WorkerThreads.h"

#include <utility>

bool CWorkerThreads::Run(CVarkThread::Body job)
{
	m_threads.remove_if([](const CVarkThread& thread) { return !thread.IsRunning(); });
	return !m_threads.emplace_back().Start(std::move(job));
}

void CWorkerThreads::StopAll()
{
	for (CVarkThread& thread : m_threads) {
		thread.RequestStop(); // all at once, so that the waits don't add up
	}
	m_threads.clear();
}
