#include "daemon/files/AICHSyncTask.h"

#include "app/PostEvent.h"
#include "daemon/files/AICHStore.h"
#include "daemon/files/TaskEvents.h"

void CAICHSyncTask::Entry()
{
	if (m_store.Open()) {
		PostToApplication<wxThreadEvent>(TASK_EVT_AICH_SYNCHRONISED);
	}
}
