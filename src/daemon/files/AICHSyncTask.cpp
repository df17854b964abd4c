#include "daemon/files/AICHSyncTask.h"

#include <wx/app.h>

#include "daemon/files/AICHStore.h"
#include "daemon/files/TaskEvents.h"

void CAICHSyncTask::Entry()
{
	if (m_store.Open()) {
		wxQueueEvent(wxTheApp, new wxThreadEvent(TASK_EVT_AICH_SYNCHRONISED));
	}
}
