/*
 * Measures the free space on the task's own thread and hands the result to the main thread.
 */
#include "daemon/files/FreeSpaceTask.h"

#include <utility>

#include "app/MainThread.h"

CFreeSpaceTask::CFreeSpaceTask(const CPath& folder, std::function<void(int64_t)> onEnd)
    : CThreadTask("Free space in " + folder.GetPrintable(), "", 0), m_folder(folder),
      m_onEnd(std::move(onEnd))
{
}

void CFreeSpaceTask::OnExit()
{
	// Captures copies, so the call doesn't need the task any more.
	RunOnMainThread([onEnd = m_onEnd, result = m_result] { onEnd(result); });
}
