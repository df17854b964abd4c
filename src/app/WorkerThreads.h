#pragma once

#include <list>

#include "app/VarkThread.h"

/// Threads that do one job each and report by events, so that whoever started one needn't keep it.
/// Main thread only.
class CWorkerThreads {
public:
	/// False when the system gives no thread.
	[[nodiscard]] bool Run(CVarkThread::Body job);
	/// Asks all jobs to end and waits until they have.
	void StopAll();

private:
	std::list<CVarkThread> m_threads;
};
