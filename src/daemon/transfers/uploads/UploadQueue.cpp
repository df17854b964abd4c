#include "daemon/transfers/uploads/UploadQueue.h"

void CUploadQueue::AddUpNextClient() {}

void CUploadQueue::SuspendUpload(const CMD4Hash& file)
{
	m_suspendedlist.insert(file);
}

void CUploadQueue::ResumeUpload(const CMD4Hash& file)
{
	m_suspendedlist.erase(file);
}
