// How the list of shared files follows what lies on the disk.

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <iterator>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/AICHStore.h"
#include "daemon/files/AICHSyncTask.h"
#include "daemon/files/DiskTask.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/SharedFileHashing.h"
#include "daemon/net/Network.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/KadPublisher.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/SharedFileScan.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "prefs/Preferences.h"

namespace {

constexpr unsigned FILES_AT_ONCE = 500; ///< then others get their turn on the main thread
constexpr std::chrono::milliseconds PAUSE{1};
constexpr int64_t LATELY = 60; ///< seconds

CPath Plain(const CPath& directory)
{
	return CPath(StripSeparators(directory.GetRaw(), wxString::trailing));
}

bool IsForbiddenShareDir(const CPath& directory, const CTransfers& transfers, CShareNews& news)
{
	std::vector<CPath> forbidden = GetPrivateDirectories(transfers.configDir);
	forbidden.push_back(CPreferences::TempDir);
	std::ranges::copy(transfers.downloadqueue->folders.GetAll(), std::back_inserter(forbidden));
	const auto found =
	    std::ranges::find_if(forbidden, [&](const CPath& other) { return other.IsSameDir(directory); });
	if (found != forbidden.end()) {
		news.Tell(CFormat(_("ERROR: Attempted to share %s")) % found->GetRaw());
	}
	return found != forbidden.end();
}

/// Whoever removes a category, or gives it another folder, hardly thinks of what is in the old one.
void TellLeft(const SharedFilesRebuild& rebuild)
{
	for (const auto& [directory, files] : rebuild.left) {
		if (files > 0) {
			AddLogLine(CFormat(wxPLURAL("%u file in '%s' isn't shared any more, as downloads don't go there "
			                            "now. To share it again, mark that folder in the preferences, on the "
			                            "page \"Directories\".",
			               "%u files in '%s' aren't shared any more, as downloads don't go there now. To "
			               "share them again, mark that folder in the preferences, on the page "
			               "\"Directories\".",
			               files)) %
			               files % directory,
			    LOG_CRITICAL);
		}
	}
}

} // namespace

void CSharedFileList::Reload()
{
	if (m_rebuild) {
		m_rebuild->isOutdated = true;
	} else {
		Look(true);
	}
}

/// @param isForAll also for files that were being written a moment ago
void CSharedFileList::Look(bool isForAll)
{
	m_written.BeginLook(m_transfers.Now(), isForAll);
	LOG_DEBUG(LogCategory::KnownFiles, "Reload shared files");
	m_news->BeginLook(isForAll);
	m_directories.Update(
	    [this](const CPath& directory) { return !IsForbiddenShareDir(directory, m_transfers, *m_news); });
	std::vector<CPath> directories(m_directories.GetAll().begin(), m_directories.GetAll().end());
	m_rebuild = std::make_unique<SharedFilesRebuild>();
	for (const wxString& directory : m_directories.GetLeft()) {
		m_rebuild->left.emplace(directory, 0);
	}
	++m_look;
	for (CPartFile* download : m_transfers.downloadqueue->CopyFileList()) {
		if (download->IsShareable()) {
			AddLogLine(
			    CFormat(_("Adding file %s to shares")) % download->GetFileName().GetPrintable(), LOG_CONSOLE);
			AddFile(*download, download->GetFilePath());
		}
	}
	PutStoreInOrder();
	const auto onEnd = [this](std::vector<FoundDirectory> found) { OnScanned(std::move(found)); };
	if (!CThreadScheduler::AddTask(std::make_unique<CSharedFileScan>(m_transfers.configDir,
	        std::move(directories), CPreferences::ShareHiddenFiles, m_news, m_lateResults.Guard(onEnd)))) {
		m_rebuild.reset(); // the program ends
	}
}

void CSharedFileList::OnScanned(std::vector<FoundDirectory> found)
{
	m_rebuild->found = std::move(found);
	AddSomeFoundFiles();
}

void CSharedFileList::AddSomeFoundFiles()
{
	SharedFilesRebuild& rebuild = *m_rebuild;
	for (unsigned i = 0; i < FILES_AT_ONCE && rebuild.directory < rebuild.found.size(); ++i) {
		FoundDirectory& directory = rebuild.found[rebuild.directory];
		if (directory.files.empty()) {
			++rebuild.directory;
		} else {
			AddFoundFile(directory.path, directory.files.back());
			directory.files.pop_back(); // to free all of them at the end would take long
		}
	}
	if (rebuild.directory < rebuild.found.size() || !RemoveSomeOldFiles()) {
		m_nextFiles.CallAfter(PAUSE);
	} else {
		FinishRebuild();
	}
}

void CSharedFileList::AddFoundFile(const CPath& directory, const FoundFile& found)
{
	auto [known, isSure] = m_transfers.knownfiles->FindOnDisk(found);
	// Records of older versions tell too little to end a download for it.
	isSure &= known == nullptr || known->GetOrigin().IsKnown() || !IsBeingDownloaded(*known);
	if (!isSure) {
		HashFoundFile(directory, found.name, known);
	}
	if (known == nullptr) {
		return;
	}
	if (isSure) {
		EndDownloadOf(*known);
	}
	const bool isFirst = !m_files.IsFrom(*known, m_look);
	if (isFirst && AddFile(*known, directory)) {
		if (isSure) {
			known->SetOrigin(found.origin);
		}
		LOG_DEBUG(
		    LogCategory::KnownFiles, CFormat("Added known file '%s' to shares") % found.name.GetPrintable());
	} else {
		LOG_DEBUG(LogCategory::KnownFiles,
		    CFormat("File already shared, skipping: %s") % found.name.GetPrintable());
	}
}

/// @param old what it was before, or null
void CSharedFileList::HashFoundFile(const CPath& directory, const CPath& name, CKnownFile* old)
{
	const CPath path = directory.JoinPaths(name);
	if (m_written.HasTime(path)) {
		return;
	}
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("Hashing new unknown shared file '%s'") % name.GetPrintable());
	const auto onBusy = [this, path] {
		m_written.Add(path, m_transfers.Now());
		LookAgainLater();
	};
	const auto onKnown = [this, directory, path, onBusy, old](CKnownFile& file) {
		if (old != nullptr && old != &file) {
			RemoveFile(*old);
		}
		if (std::time(nullptr) - int64_t{file.GetFileDate()} < LATELY) { // the copy may only have paused
			onBusy();
		} else {
			m_written.Remove(path);
		}
		if (m_directories.GetAll().contains(directory.GetRaw())) { // still shared
			EndDownloadOf(file);
			SafeAddKnownFile(file);
		}
	};
	m_rebuild->unknown += HashSharedFile(directory, name, *m_transfers.knownfiles, *m_transfers.aichstore,
	    m_lateResults.Guard(onKnown), m_lateResults.Guard(onBusy));
}

bool CSharedFileList::IsBeingDownloaded(const CKnownFile& file) const
{
	const CPartFile* download = m_transfers.downloadqueue->GetFileByID(file.GetFileHash());
	return download != nullptr && download->IsPartFile();
}

/// The user has it already. Its own data may be what was found, under a name that only downloads have.
void CSharedFileList::EndDownloadOf(const CKnownFile& file)
{
	if (IsBeingDownloaded(file) && file.GetFileName().GetExt() != "part") {
		(void)m_transfers.downloadqueue->GetFileByID(file.GetFileHash())->EndAsShared();
	}
}

CKnownFile* CSharedFileList::FindOwnFile(const CMD4Hash& hash) const
{
	CKnownFile* const shared = GetFileByID(hash);
	const bool mayCome = shared == nullptr && m_rebuild && !m_rebuild->gone.contains(hash);
	return mayCome ? m_transfers.knownfiles->FindKnownFileByID(hash) : shared;
}

void CSharedFileList::LookFor(const CKnownFile& file, const std::function<void()>& onGone)
{
	std::vector<CPath> places;
	if (GetFileByID(file.GetFileHash()) != nullptr) {
		places.push_back(file.GetFilePath().JoinPaths(file.GetFileName()));
	} else {
		for (const wxString& directory : m_directories.GetAll()) {
			places.push_back(CPath(directory).JoinPaths(file.GetFileName()));
		}
	}
	const auto isThere = [places, size = file.GetFileSize()] {
		return std::ranges::any_of(places, [size](const CPath& place) {
			std::error_code error;
			return std::filesystem::file_size(place.GetNative(), error) == size && !error;
		});
	};
	const auto onEnd = [this, hash = file.GetFileHash(), onGone](bool isStillThere) {
		if (!isStillThere) {
			OnGone(hash);
			onGone();
		}
	};
	const wxString disk = places.size() == 1 ? file.GetFilePath().GetPrintable() : wxString("all");
	(void)CThreadScheduler::AddTask(std::make_unique<CDiskTask<bool>>(
	    "Looking for files in " + disk, file.GetFileHash().Encode(), isThere, m_lateResults.Guard(onEnd)));
}

void CSharedFileList::OnGone(const CMD4Hash& hash)
{
	if (CKnownFile* const shared = GetFileByID(hash)) {
		RemoveFile(*shared);
	}
	if (m_rebuild) {
		m_rebuild->gone.insert(hash);
	}
}

bool CSharedFileList::AddFile(CKnownFile& file, const CPath& directory)
{
	CKnownFile* const shared = GetFileByID(file.GetFileHash());
	const bool isOld = shared != nullptr && m_rebuild && !m_files.IsFrom(*shared, m_look);
	if (shared != nullptr && shared != &file && !isOld) {
		return false;
	}
	if (shared != nullptr && shared != &file) { // somebody has renamed it on the disk
		m_kad->OnRenamed(file, shared->GetFileName());
	}
	if (!file.IsPartFile()) {
		file.SetFilePath(Plain(directory)); // as it is compared
	}
	m_files.Put(file, m_look);
	if (shared != &file) {
		m_server.OnNews(file);
		m_kad->OnShared(file, static_cast<uint32_t>(std::time(nullptr)));
	}
	return true;
}

/// Those that were not found any more. True when none is left.
bool CSharedFileList::RemoveSomeOldFiles()
{
	const std::vector<CKnownFile*> next = m_files.GetFilesAfter(m_rebuild->last, FILES_AT_ONCE);
	for (const CKnownFile* const file : next) {
		m_rebuild->last = file->GetFileHash();
		if (!m_files.IsFrom(*file, m_look)) {
			if (const auto left = m_rebuild->left.find(file->GetFilePath().GetRaw());
			    left != m_rebuild->left.end()) {
				++left->second;
			}
			RemoveKeywords(*file);
			m_files.Remove(file->GetFileHash());
		}
	}
	return next.size() < FILES_AT_ONCE;
}

void CSharedFileList::FinishRebuild()
{
	const std::unique_ptr<SharedFilesRebuild> rebuild = std::move(m_rebuild);
	TellLeft(*rebuild);
	m_bare.clear();
	for (const FoundDirectory& directory : rebuild->found) {
		if (directory.isBare) {
			m_bare.push_back(directory.path);
		}
	}
	LookAgainLater();
	const std::size_t known = GetCount();
	AddLogLine(rebuild->unknown == 0
	               ? CFormat(wxPLURAL("Found %i known shared file", "Found %i known shared files",
	                     static_cast<unsigned>(known))) %
	                     known
	               : CFormat(wxPLURAL("Found %i known shared file, %i unknown",
	                     "Found %i known shared files, %i unknown", static_cast<unsigned>(known))) %
	                     known % rebuild->unknown);
	if (rebuild->isOutdated) {
		Reload();
	} else if (m_isStoreInOrder) {
		m_lastTree.Clear();
		FindMissingTrees();
	}
}

void CSharedFileList::LookAgainLater()
{
	constexpr std::chrono::minutes BETWEEN_LOOKS{1};
	m_nextLook = m_written.GetNextLook();
	if (!m_bare.empty()) {
		const std::chrono::milliseconds next = m_transfers.Now() + BETWEEN_LOOKS;
		m_nextLook = std::min(m_nextLook.value_or(next), next);
	}
}

void CSharedFileList::LookAgain()
{
	m_nextLook.reset();
	if (const auto next = m_written.GetNextLook(); next && *next <= m_transfers.Now()) {
		Look(false);
		return;
	}
	const auto hasMore = [bare = m_bare] { return !std::ranges::all_of(bare, IsBare); };
	const auto onEnd = [this](bool isMore) { isMore ? Reload() : LookAgainLater(); };
	(void)CThreadScheduler::AddTask(std::make_unique<CDiskTask<bool>>(
	    "Empty shared directories", m_transfers.configDir, hasMore, m_lateResults.Guard(onEnd)));
}

/// No request of a peer is to wait until the store is read.
void CSharedFileList::PutStoreInOrder()
{
	if (m_isStoreInOrder) {
		return;
	}
	const auto onEnd = [this](bool isInOrder) {
		m_isStoreInOrder = isInOrder;
		if (isInOrder && !m_rebuild) {
			FindMissingTrees();
		}
	};
	CThreadScheduler::AddTask(
	    std::make_unique<CAICHSyncTask>(*m_transfers.aichstore, m_lateResults.Guard(onEnd)));
}

void CSharedFileList::FindMissingTrees()
{
	const std::vector<CKnownFile*> next = m_files.GetFilesAfter(m_lastTree, FILES_AT_ONCE);
	for (CKnownFile* const file : next) {
		m_lastTree = file->GetFileHash();
		const CAICHHashSet& hashes = std::as_const(*file).GetAICHHashSet();
		if (!file->IsPartFile() && (hashes.GetStatus() != AICHSET_COMPLETE ||
		                               !m_transfers.aichstore->Contains(hashes.GetMasterHash()))) {
			HashMissingTree(*file, *m_transfers.aichstore);
		}
	}
	if (next.size() == FILES_AT_ONCE) {
		m_nextTrees.CallAfter(PAUSE);
	}
}
