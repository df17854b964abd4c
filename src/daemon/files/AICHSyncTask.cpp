/*
 * Entry keeps the result of opening the store until OnExit passes it on.
 */
#include "daemon/files/AICHSyncTask.h"

#include "app/MainThread.h"
#include "daemon/files/AICHStore.h"

void CAICHSyncTask::Entry()
{
	m_isInOrder = m_store.Open();
}

void CAICHSyncTask::OnExit()
{
	RunOnMainThread([onEnd = m_onEnd, isInOrder = m_isInOrder] { onEnd(isInOrder); });
}
