#include "daemon/transfers/downloads/DownloadQueue.h"

#include <algorithm>

#include "daemon/transfers/downloads/PartFile.h"

CDownloadQueue::CDownloadQueue(CTransfers& transfers) : m_transfers(transfers) {}

CDownloadQueue::~CDownloadQueue() = default;

std::vector<CPartFile*> CDownloadQueue::CopyFileList(bool withCompleted) const
{
	std::vector<CPartFile*> files;
	for (const auto& file : m_files) {
		files.push_back(file.get());
	}
	if (withCompleted) {
		files.insert(files.end(), m_completedFiles.begin(), m_completedFiles.end());
	}
	return files;
}

CPartFile* CDownloadQueue::GetFileByID(const CMD4Hash& /*hash*/) const
{
	return nullptr;
}
