#include "daemon/transfers/uploads/SharedFileList.h"

#include "daemon/files/KnownFile.h"

CSharedFileList::CSharedFileList(CTransfers& transfers) : m_transfers(transfers) {}

CSharedFileList::~CSharedFileList() = default;

CKnownFile* CSharedFileList::GetFileByID(const CMD4Hash& hash) const
{
	const auto found = m_files.find(hash);
	return found == m_files.end() ? nullptr : found->second;
}

void CSharedFileList::ClearED2KPublishInfo()
{
	for (const auto& [hash, file] : m_files) {
		file->SetPublishedToServer(false);
	}
}

std::vector<CKnownFile*> CSharedFileList::CopyFileList() const
{
	std::vector<CKnownFile*> files;
	files.reserve(m_files.size());
	for (const auto& [hash, file] : m_files) {
		files.push_back(file);
	}
	return files;
}
