#pragma once

#include <chrono>
#include <memory>

#include "daemon/runtime/ThreadTask.h"

/// Runs the background tasks of the whole program, all but the urgent ones on threads of low priority. Tasks
/// of different types don't wait for one another; those of one type run by priority, then in the order in
/// which they came. Any thread may call it.
class CThreadScheduler {
public:
	CThreadScheduler() = delete;

	/// False, and the task deleted, when one of the same type and description waits or runs, or after
	/// Terminate. A task that tells its result counts as ended.
	static bool AddTask(std::unique_ptr<CThreadTask> task);
	/// Tasks wait until this was called.
	static void Start();
	/// Call it now and then: the system may have had no thread for what waits.
	static void TryAgain();
	/// Asks the running tasks to end, waits for them and drops the others. False when some have not ended in
	/// time, as on a disk that hangs: nothing that they use may be deleted then.
	static bool Terminate(std::chrono::milliseconds patience = std::chrono::hours(10'000));
};
