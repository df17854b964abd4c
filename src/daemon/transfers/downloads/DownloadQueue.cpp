#include "daemon/transfers/downloads/DownloadQueue.h"

#include <algorithm>

#include "daemon/transfers/downloads/PartFile.h"

CDownloadQueue::CDownloadQueue(CTransfers& transfers) : m_transfers(transfers) {}

CDownloadQueue::~CDownloadQueue() = default;

CPartFile* CDownloadQueue::GetFileByID(const CMD4Hash& /*hash*/) const
{
	return nullptr;
}
