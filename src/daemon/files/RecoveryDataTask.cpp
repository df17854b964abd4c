#include "daemon/files/RecoveryDataTask.h"

#include <utility>

#include "app/MainThread.h"
#include "libs/platform/Clock.h"

CRecoveryDataTask::CRecoveryDataTask(uint32_t client, const CAICHHashSet& file, uint64_t partStart,
    CAICHStore& store, std::function<void(const RecoveryData&)> onEnd)
    : CThreadTask("AICH Recovery Data", wxString() << client, 0), m_masterHash(file.GetMasterHash()),
      m_fileSize(file.GetRoot().GetDataSize()), m_partStart(partStart), m_store(store),
      m_onEnd(std::move(onEnd))
{
}

void CRecoveryDataTask::Entry()
{
	const std::chrono::microseconds start = platform::ThreadTime();
	m_result = CreateRecoveryData(m_masterHash, m_fileSize, m_partStart, m_store);
	m_result.work = platform::ThreadTime() - start;
}

void CRecoveryDataTask::OnExit()
{
	RunOnMainThread([onEnd = m_onEnd, result = std::move(m_result)] { onEnd(result); });
}
