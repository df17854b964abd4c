#include "daemon/transfers/uploads/SharedFileList.h"

#include <algorithm>

#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/uploads/KadPublisher.h"
#include "daemon/transfers/uploads/SharedFileScan.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "libs/common/PathText.h"

namespace {

/// A remote control names it: it must stay in its directory.
bool IsFileName(const CPath& name)
{
	const wxString& text = name.GetRaw();
	return !text.empty() && text != "." && text != ".." &&
	       std::ranges::none_of(text, [](wxUniChar c) { return c == '/' || c < 0x20 || c == 0x7F; });
}

} // namespace

CSharedFileList::CSharedFileList(CTransfers& transfers)
    : m_transfers(transfers), m_directories(transfers.preferences),
      m_kad(std::make_unique<CKadPublisher>(transfers)), m_self(std::make_shared<CSharedFileList*>(this))
{
}

CSharedFileList::~CSharedFileList() = default;

CKnownFile* CSharedFileList::GetFileByID(const CMD4Hash& hash) const
{
	const auto found = m_files->find(hash);
	return found == m_files->end() ? nullptr : found->second;
}

CKnownFile* CSharedFileList::GetFileAfter(const CMD4Hash& hash) const
{
	const auto found = m_files->upper_bound(hash);
	return found == m_files->end() ? nullptr : found->second;
}

std::vector<CKnownFile*> CSharedFileList::CopyFileList() const
{
	std::vector<CKnownFile*> files;
	files.reserve(m_files->size());
	for (const auto& [hash, file] : *m_files) {
		files.push_back(file);
	}
	return files;
}

std::vector<CKnownFile*> CSharedFileList::GetSharedFilesByDirectory(const CPath& directory) const
{
	const wxString path = StripSeparators(directory.GetRaw(), wxString::trailing);
	std::vector<CKnownFile*> files = CopyFileList();
	std::erase_if(files, [&](const CKnownFile* file) { return file->GetFilePath().GetRaw() != path; });
	return files;
}

void CSharedFileList::SafeAddKnownFile(CKnownFile& file)
{
	if (AddFile(file)) {
		m_serverOfferPending = true;
	}
}

void CSharedFileList::RemoveFile(CKnownFile& file)
{
	RemoveKeywords(file);
	const auto found = m_files->find(file.GetFileHash());
	if (found != m_files->end() && found->second == &file) {
		m_transfers.network.statistics.RemoveSharedFile(file.GetFileSize());
		m_files.Change().erase(found);
	}
	if (!file.IsPartFile()) {
		return; // known files stay
	}
	const std::map<uint32_t, CClientRef> clients = m_transfers.clientlist->GetClientMap();
	for (const auto& [id, client] : clients) {
		if (client->Upload().GetUploadFile() == &file) {
			m_transfers.uploadqueue->RemoveFromUploadQueue(*client);
			client->Upload().SetUploadFileID(nullptr);
		}
	}
}

bool CSharedFileList::RenameFile(CKnownFile& file, const CPath& newName)
{
	if (!IsFileName(newName)) {
		return false;
	}
	if (!file.IsPartFile()) {
		return RenameOnDisk(file, newName);
	}
	const auto* download = dynamic_cast<const CPartFile*>(&file);
	if (download != nullptr && download->GetStatus() == PartFileStatus::Completing) {
		return false;
	}
	file.SetFileName(newName);
	return true;
}

bool CSharedFileList::RenameOnDisk(CKnownFile& file, const CPath& newName)
{
	const CPath oldName = file.GetFileName();
	const CPath& directory = file.GetFilePath();
	if (!CPath::RenameFile(directory.JoinPaths(oldName), directory.JoinPaths(newName))) {
		return false;
	}
	file.SetFileName(newName);
	m_transfers.knownfiles->Save();
	RepublishFile(file);
	m_kad->OnRenamed(file, oldName);
	return true;
}

void CSharedFileList::UpdateAutoUploadPriority(CKnownFile& file) const
{
	constexpr auto MANY = 20;
	constexpr auto FEW = 2;
	if (!file.IsAutoUpPriority()) {
		return;
	}
	const auto clients = std::ranges::count_if(m_transfers.clientlist->GetClientMap(),
	    [&](const auto& entry) { return entry.second->Upload().GetUploadFile() == &file; });
	file.SetUploadPriority(clients > MANY ? PRIORITY_LOW : clients < FEW ? PRIORITY_HIGH : PRIORITY_NORMAL);
}
