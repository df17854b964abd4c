/*
 * Holds the shared files and passes on what happens to them: to the index, the publishers for the
 * server and for Kad, the known files and the peers who want a file. AddFile and RemoveFile are
 * the ways in and out. Searching and renaming on the disk are handed over as tasks that work on
 * copies; their ends find the file again by its hash, because it may have gone or been replaced
 * meanwhile. Peers are kept for each file object, not for each hash.
 */
#include "daemon/transfers/uploads/SharedFileList.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <utility>

#include "daemon/files/DiskTask.h"
#include "daemon/files/FileOffer.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/KadPublisher.h"
#include "daemon/transfers/uploads/RequestedFile.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "libs/common/PathText.h"
#include "libs/platform/Disk.h"

namespace {

/// An answer to a peer never has more files.
constexpr std::size_t MAX_OFFERED = CSharedFileList::MAX_OFFER / MIN_OFFERED_SIZE;

/// As files have it.
CPath Plain(const CPath& directory)
{
	// The index compares paths as text, so "/music/" and "/music" have to become the same before
	// they are stored or looked up.
	return CPath(StripSeparators(directory.GetRaw(), wxString::trailing));
}

} // namespace

CSharedFileList::CSharedFileList(CTransfers& transfers)
    : m_transfers(transfers), m_kad(std::make_unique<CKadPublisher>(transfers))
{
}

CSharedFileList::~CSharedFileList() = default;

CKnownFile* CSharedFileList::GetFileByID(const CMD4Hash& hash) const
{
	return m_files.Find(hash);
}

CKnownFile* CSharedFileList::GetFileAfter(const CMD4Hash& hash) const
{
	const std::vector<CKnownFile*> next = m_files.GetFilesAfter(hash, 1);
	return next.empty() ? nullptr : next.front();
}

std::vector<CKnownFile*> CSharedFileList::GetFilesAfter(const CMD4Hash& hash, std::size_t count) const
{
	std::vector<CKnownFile*> files = m_files.GetFilesAfter(hash, count);
	// Goes round to the start when the end is reached. With 10 files, two of them after the hash,
	// and a count of 5, three more are taken; with a count of 20 it is eight, so no file comes
	// twice. The first part is never longer than the count or the whole list, so the subtraction
	// can't fall below zero.
	const std::vector<CKnownFile*> first =
	    m_files.GetFilesAfter({}, std::min(count, GetCount()) - files.size());
	files.insert(files.end(), first.begin(), first.end());
	return files;
}

std::vector<CKnownFile*> CSharedFileList::CopyFileList() const
{
	// The pointers are copied, so the caller may change the index while he goes through them.
	return m_files.GetFilesAfter({}, GetCount());
}

void CSharedFileList::OnNewId(CKnownFile& file)
{
	// Another object may be shared under this hash, and Put would displace it.
	if (GetFileByID(file.GetFileHash()) == &file) {
		m_files.Put(file);
	}
}

std::vector<CKnownFile*> CSharedFileList::GetSharedFilesByDirectory(const CPath& directory) const
{
	return m_files.GetFilesIn(Plain(directory).GetRaw(), MAX_OFFERED);
}

void CSharedFileList::Process(std::chrono::milliseconds now)
{
	m_reload.Process(now);
	m_kad->Publish(static_cast<uint32_t>(std::time(nullptr)));
	m_server.Publish(now);
}

void CSharedFileList::SafeAddKnownFile(CKnownFile& file)
{
	(void)AddFile(file, file.GetFilePath());
	if (!file.IsPartFile()) {
		m_kad->OnNews(file);
	}
	m_transfers.servers.searchlist->results.UpdateSearchFileByHash(file.GetFileHash());
}

// The object that is shared under this hash decides. If there is none, or it is this one, the file
// is entered. If it is another, either that one stays and the answer is false, or this file takes
// its place.
bool CSharedFileList::AddFile(CKnownFile& file, const CPath& directory)
{
	CKnownFile* const shared = GetFileByID(file.GetFileHash());
	if (shared != nullptr && shared != &file && !m_reload.IsOld(*shared) &&
	    !shared->ArePartHashesOf(file.GetFileSize())) {
		m_transfers.knownfiles->MakeCurrent(*shared); // hashing may have put the other one in its place
		return false;
	}
	if (shared != nullptr && shared != &file) { // renamed on the disk, or this copy is left
		// The former name comes from the object that is about to be displaced.
		m_kad->OnRenamed(file, shared->GetFileName());
		m_transfers.knownfiles->Save();
	}
	if (!file.IsPartFile()) {
		m_transfers.knownfiles->MakeCurrent(file);
		// Must be set before Put, which files it under this directory.
		file.SetFilePath(Plain(directory));
	}
	m_files.Put(file);
	// When a look at the disk finds the same object again, Put renews its entry, but nobody has to
	// hear of it anew.
	if (shared != &file) {
		m_server.OnNews(file);
		m_kad->OnShared(file, static_cast<uint32_t>(std::time(nullptr)));
	}
	return true;
}

void CSharedFileList::RemoveFile(CKnownFile& file)
{
	RemoveKeywords(file);
	// If another object has taken the place under this hash, that one stays shared.
	if (GetFileByID(file.GetFileHash()) == &file) {
		m_files.Remove(file.GetFileHash());
	}
	if (!file.IsPartFile()) {
		return; // known files stay
	}
	// A copy, because the set belongs to m_uploadingClients and may shrink or vanish when clients
	// leave the file during the loop.
	const std::set<CClientRef> clients = GetUploadingClients(file);
	for (const CClientRef& client : clients) {
		m_transfers.uploadqueue->TakeSlotAway(*client);
		client->Upload().SetUploadFileID(nullptr);
	}
}

CKnownFile* CSharedFileList::FindOwnFile(const CMD4Hash& hash) const
{
	CKnownFile* const shared = GetFileByID(hash);
	// The known files are asked only when nothing is shared under the hash and the reload may
	// still find it.
	return shared == nullptr && m_reload.MayFind(hash) ? m_transfers.knownfiles->FindKnownFileByID(hash)
	                                                   : shared;
}

void CSharedFileList::LookFor(const CKnownFile& file, const std::function<void()>& onGone)
{
	std::vector<CPath> places;
	// A shared file has one place where it must be. For another, each shared directory is tried
	// with its name; if there are no directories, it counts as gone.
	if (GetFileByID(file.GetFileHash()) != nullptr) {
		places.push_back(file.GetFilePath().JoinPaths(file.GetFileName()));
	} else {
		for (const wxString& directory : GetDirectories().GetAll()) {
			places.push_back(CPath(directory).JoinPaths(file.GetFileName()));
		}
	}
	// Takes copies of the places and the size, so that the task doesn't need the file object. A
	// file of another size at the place doesn't count as this one.
	const auto isThere = [places, size = file.GetFileSize()] {
		return std::ranges::any_of(places, [size](const CPath& place) {
			std::error_code error;
			// The error is read after the call has set it; on failure the returned size means
			// nothing.
			return std::filesystem::file_size(place.GetNative(), error) == size && !error;
		});
	};
	const auto onEnd = [this, hash = file.GetFileHash(), name = file.GetFileName(), onGone](
	                       bool isStillThere) {
		const CKnownFile* const shared = GetFileByID(hash);
		const bool isRenamed = // since then, so that it isn't in the place that was looked at
		    m_renaming.contains(hash) || (shared != nullptr && shared->GetFileName() != name);
		// A search under the old name proves nothing once a rename has begun or is done.
		if (!isStillThere && !isRenamed) {
			// The list is brought up to date first, so that onGone already finds the file removed.
			OnGone(hash);
			onGone();
		}
	};
	const wxString disk = places.size() == 1 ? file.GetFilePath().GetPrintable() : wxString("all");
	AskInBackground(
	    "Looking for files in " + disk, file.GetFileHash().Encode(), isThere, m_lateResults.Guard(onEnd));
}

void CSharedFileList::OnGone(const CMD4Hash& hash)
{
	if (CKnownFile* const shared = GetFileByID(hash)) {
		RemoveFile(*shared);
	}
	// The reload is told even when the file wasn't shared.
	m_reload.OnGone(hash);
}

bool CSharedFileList::RenameFile(CKnownFile& file, const CPath& newName)
{
	if (!IsFileName(newName.GetRaw())) {
		return false;
	}
	// For a complete file the one on the disk is renamed too; a download just gets its new name
	// here, unless it is being completed.
	if (!file.IsPartFile()) {
		return RenameOnDisk(file, newName);
	}
	const CPartFile* download = AsDownload(file);
	if (download != nullptr && download->GetStatus() == PartFileStatus::Completing) {
		return false;
	}
	file.SetFileName(newName);
	return true;
}

bool CSharedFileList::RenameOnDisk(CKnownFile& file, const CPath& newName)
{
	if (!file.GetFilePath().IsOk()) {
		return false; // it isn't shared, and nobody knows where it lies
	}
	// The hash stays in the set until onEnd takes it out, so there is one rename at a time for
	// each file. onEnd has to run after a failure too, or later wishes would be refused.
	if (!m_renaming.insert(file.GetFileHash()).second) {
		return false; // a slow disk has the last wish before it
	}
	const CPath oldName = file.GetFileName();
	const CPath& directory = file.GetFilePath();
	// Although directory is a reference, both lambdas capture a copy of the path, and so don't
	// depend on the file living on.
	const auto findOrigin = [directory](const CPath& path) {
		const auto status = platform::GetFileStatus(path.GetNative());
		return status ? MakeFileOrigin(directory, status->changed) : FileOrigin();
	};
	const auto rename = [=, hashed = file.GetOrigin()]() -> std::optional<FileOrigin> {
		const CPath oldPath = directory.JoinPaths(oldName);
		const CPath newPath = directory.JoinPaths(newName);
		// Must be asked before the rename, after which nothing is left at the old path.
		const bool isAsHashed = findOrigin(oldPath) == hashed;
		if (!CPath::RenameFile(oldPath, newPath)) {
			return std::nullopt;
		}
		// Renaming may alter the change time. Say the file was hashed at 100: if it still has 100
		// and the rename makes it 200, the new origin has 200. If it had 150 before, it was
		// changed after hashing, and 100 is kept.
		return isAsHashed ? findOrigin(newPath) : hashed; // by which the next look sees the change
	};
	const auto onEnd = [this, hash = file.GetFileHash(), newName](const std::optional<FileOrigin>& origin) {
		m_renaming.erase(hash);
		CKnownFile* const renamed = GetFileByID(hash); // it may be gone by now
		if (origin && renamed != nullptr) {
			OnRenamed(*renamed, newName, *origin);
		}
	};
	// There are three outcomes. No answer yet means that onEnd comes later and the wish counts as
	// accepted; an answer without an origin means that the rename failed; one with an origin is
	// carried out at once.
	const auto answer = AskBriefly<std::optional<FileOrigin>>("Renaming in " + directory.GetPrintable(),
	    oldName.GetPrintable(), rename, m_lateResults.Guard(onEnd));
	if (answer) {
		onEnd(*answer);
	}
	return !answer || answer->has_value(); // a slow disk does it later
}

void CSharedFileList::OnRenamed(CKnownFile& file, const CPath& newName, const FileOrigin& origin)
{
	// Copied before SetFileName, because Kad is told of the old name at the end.
	const CPath oldName = file.GetFileName();
	file.SetFileName(newName);
	file.SetOrigin(origin);
	// Saved after both the name and the origin are set, so that they are stored together.
	m_transfers.knownfiles->Save();
	RepublishFile(file);
	m_kad->OnRenamed(file, oldName);
}

void CSharedFileList::AddUploadingClient(const CKnownFile& file, CUpDownClient& client)
{
	m_uploadingClients[&file].insert(client.GetRef());
}

void CSharedFileList::RemoveUploadingClient(const CKnownFile& file, CUpDownClient& client)
{
	const auto clients = m_uploadingClients.find(&file);
	// The entry goes with its last client, so no address of a file stays behind as a key without
	// clients.
	if (clients != m_uploadingClients.end() && clients->second.erase(client.GetRef()) != 0 &&
	    clients->second.empty()) {
		m_uploadingClients.erase(clients);
	}
}

const std::set<CClientRef>& CSharedFileList::GetUploadingClients(const CKnownFile& file) const
{
	// Gives callers something to refer to when nobody wants the file, without making an entry for
	// it.
	static const std::set<CClientRef> nobody;
	const auto clients = m_uploadingClients.find(&file);
	return clients == m_uploadingClients.end() ? nobody : clients->second;
}

void CSharedFileList::UpdateCopies(CKnownFile& file) const
{
	// Whole seconds, rounded down: 2500 ms give 2.
	const auto now = static_cast<uint32_t>(m_transfers.Now() / std::chrono::seconds(1));
	if (!file.IsEstimateDue(now)) {
		return; // thousands may want the file, and one datagram may speak for all of them
	}
	std::vector<uint16_t> reported;
	for (const CClientRef& client : GetUploadingClients(file)) {
		// Clients whose part status is empty have no say in the estimate.
		if (client->Upload().GetUpPartStatus().size() > 0) {
			reported.push_back(client->Upload().GetUpCompleteSourcesCount());
		}
	}
	file.UpdatePartsInfo(std::move(reported), now);
}

void CSharedFileList::UpdateAutoUploadPriority(CKnownFile& file) const
{
	constexpr std::size_t MANY = 20;
	constexpr std::size_t FEW = 2;
	if (!file.IsAutoUpPriority()) {
		return;
	}
	const std::size_t clients = GetUploadingClients(file).size();
	// 0 or 1 client gives PRIORITY_HIGH, 2 to 20 give PRIORITY_NORMAL, and 21 or more
	// PRIORITY_LOW.
	file.SetUploadPriority(clients > MANY ? PRIORITY_LOW : clients < FEW ? PRIORITY_HIGH : PRIORITY_NORMAL);
}

// --- Publishing

void CSharedFileList::ClearED2KPublishInfo()
{
	m_server.OnServerChanged();
}

void CSharedFileList::RepublishFile(CKnownFile& file)
{
	const CServer* server = m_transfers.servers.serverconnect->GetCurrentServer();
	// For a server without this flag the file keeps its mark, and is offered anew with the next
	// connection, whose number differs.
	if (server != nullptr && (server->tcpFlags & CServer::TCP_COMPRESSION) != 0) { // it takes new offers
		m_server.OnNews(file);
	}
	file.ForgetKadSourcePublish();
}

void CSharedFileList::AddKeywords(const CKnownFile& file)
{
	m_kad->AddKeywords(file);
}

void CSharedFileList::RemoveKeywords(const CKnownFile& file)
{
	m_kad->RemoveKeywords(file);
}
