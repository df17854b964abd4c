#include "daemon/transfers/uploads/SharedFileList.h"

#include <algorithm>
#include <iterator>

#include "daemon/files/KnownFile.h"
#include "daemon/transfers/Transfers.h"

CSharedFileList::CSharedFileList(CTransfers& transfers)
    : m_transfers(transfers), m_directories(transfers.preferences)
{
}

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

std::vector<CKnownFile*> CSharedFileList::GetSharedFilesByDirectory(const CPath& directory) const
{
	std::vector<CKnownFile*> files = CopyFileList();
	std::erase_if(files, [&](const CKnownFile* file) { return !file->GetFilePath().IsSameDir(directory); });
	return files;
}

void CSharedFileList::SafeAddKnownFile(CKnownFile& file)
{
	m_files.emplace(file.GetFileHash(), &file);
}

void CSharedFileList::RemoveFile(CKnownFile& file)
{
	if (GetFileByID(file.GetFileHash()) == &file) {
		m_files.erase(file.GetFileHash());
	}
}

void CSharedFileList::RemoveKeywords(const CKnownFile& /*file*/) {}

void CSharedFileList::RepublishFile(CKnownFile& /*file*/) {}
