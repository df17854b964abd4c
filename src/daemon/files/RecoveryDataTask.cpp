/*
 * Wraps CreateRecoveryData in a disk task and notes in the result how much thread time it took.
 */
#include "daemon/files/RecoveryDataTask.h"

#include <utility>

#include "libs/platform/Clock.h"

// The hash and the size are copied out of the file's hash set, so the work never touches that
// again. The store is held by reference and must outlive the task.
CRecoveryDataTask::CRecoveryDataTask(uint32_t client, const CAICHHashSet& file, uint64_t partStart,
    CAICHStore& store, std::function<void(const RecoveryData&)> onEnd)
    : CDiskTask("AICH Recovery Data", wxString() << client,
          [&store, masterHash = file.GetMasterHash(), size = file.GetRoot().GetDataSize(), partStart] {
	          const std::chrono::microseconds start = platform::ThreadTime();
	          RecoveryData data = CreateRecoveryData(masterHash, size, partStart, store);
	          data.work = platform::ThreadTime() - start;
	          return data;
          },
          std::move(onEnd), {.result = CAICHStore::LoadResult::Failed, .bytes = {}})
{
}
