#include "daemon/transfers/uploads/SharedFilesReload.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <iterator>
#include <set>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/AICHStore.h"
#include "daemon/files/AICHSyncTask.h"
#include "daemon/files/DiskTask.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/SharedFileHashing.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/SharedFileIndex.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/SharedFileScan.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

namespace {

constexpr unsigned FILES_AT_ONCE = 500; ///< then others get their turn on the main thread
constexpr std::chrono::milliseconds PAUSE{1};
constexpr int64_t LATELY = 60; ///< seconds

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
void TellLeft(const wxString& directory, unsigned files)
{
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

} // namespace

/// The files that were found on the disk, on their way into the list.
struct CSharedFilesReload::Look {
	std::vector<FoundDirectory> found; ///< the list takes the files away, from the last one on
	std::size_t directory = 0;         ///< from which it takes the next one
	std::set<CMD4Hash> gone;           ///< somebody has looked for these known ones: they don't come
	unsigned unknown = 0;
	bool isOutdated = false; ///< something has changed since it began
};

CSharedFilesReload::CSharedFilesReload(CTransfers& transfers, CSharedFileList& list, CSharedFileIndex& files)
    : m_transfers(transfers), m_list(list), m_files(files), m_directories(transfers.preferences),
      m_withHidden(CPreferences::ShareHiddenFiles), m_news(std::make_shared<CShareNews>())
{
}

CSharedFilesReload::~CSharedFilesReload() = default;

void CSharedFilesReload::Process(std::chrono::milliseconds now)
{
	if (m_directories.HaveChanged()) {
		if (m_look) {
			TakeDirectories();
		}
		Reload();
	}
	if (!m_look && m_withHidden != CPreferences::ShareHiddenFiles) {
		Reload();
	}
	if (!m_look && m_nextLook && now >= *m_nextLook) {
		LookAgain();
	}
}

bool CSharedFilesReload::IsOld(const CKnownFile& file) const
{
	return m_look && !m_files.IsFromThisLook(file);
}

bool CSharedFilesReload::MayFind(const CMD4Hash& hash) const
{
	return m_look && !m_look->gone.contains(hash);
}

void CSharedFilesReload::OnGone(const CMD4Hash& hash)
{
	if (m_look) {
		m_look->gone.insert(hash);
	}
	ShareCopy(hash);
}

/// The one that was shared has gone, or has changed.
void CSharedFilesReload::ShareCopy(const CMD4Hash& hash)
{
	if (m_files.Find(hash) == nullptr && m_copied.erase(hash) != 0) {
		Reload();
	}
}

void CSharedFilesReload::Reload()
{
	if (m_look) {
		m_look->isOutdated = true;
	} else {
		BeginLook(true);
	}
}

/// @param isForAll also for files that were being written a moment ago
void CSharedFilesReload::BeginLook(bool isForAll)
{
	m_written.BeginLook(m_transfers.Now(), isForAll);
	LOG_DEBUG(LogCategory::KnownFiles, "Reload shared files");
	m_news->BeginLook(isForAll);
	m_look = std::make_unique<Look>();
	m_withHidden = CPreferences::ShareHiddenFiles;
	TakeDirectories();
	std::vector<CPath> directories(m_directories.GetAll().begin(), m_directories.GetAll().end());
	m_files.BeginLook();
	m_copied.clear();
	for (CPartFile* download : m_transfers.downloadqueue->CopyFileList()) {
		if (download->IsShareable()) {
			// What is printed may end in the system's log, where others read it: it names no download.
			AddLogLine(CFormat(_("Adding file %s to shares")) % download->GetPartMetPath().GetPrintable(),
			    LOG_CONSOLE);
			m_list.AddFile(*download, download->GetFilePath());
		}
	}
	PutStoreInOrder();
	const auto onEnd = [this](std::vector<FoundDirectory> found) { OnScanned(std::move(found)); };
	if (!CThreadScheduler::AddTask(std::make_unique<CSharedFileScan>(m_transfers.configDir,
	        std::move(directories), m_withHidden, m_news, m_lateResults.Guard(onEnd)))) {
		m_look.reset(); // the program ends
	}
}

/// What the user no longer shares goes at once: a look waits for all disks, and one of them may hang.
void CSharedFilesReload::TakeDirectories()
{
	const std::set<wxString> before = m_directories.GetAll();
	m_directories.Update(
	    [this](const CPath& directory) { return !IsForbiddenShareDir(directory, m_transfers, *m_news); });
	for (const wxString& directory : m_directories.GetLeft()) {
		m_left.try_emplace(directory);
	}
	if (m_directories.GetAll() != before) {
		m_unshared.Begin();
	}
}

void CSharedFilesReload::RemoveIfUnshared(const CKnownFile& file)
{
	if (!file.IsPartFile() && !m_directories.GetAll().contains(file.GetFilePath().GetRaw())) {
		LetGo(file);
	}
}

void CSharedFilesReload::LetGo(const CKnownFile& file)
{
	if (const auto left = m_left.find(file.GetFilePath().GetRaw()); left != m_left.end()) {
		left->second.insert(file.GetFileHash());
	}
	m_list.RemoveKeywords(file);
	m_files.Remove(file.GetFileHash());
}

void CSharedFilesReload::OnScanned(std::vector<FoundDirectory> found)
{
	m_look->found = std::move(found);
	AddSomeFoundFiles();
}

void CSharedFilesReload::AddSomeFoundFiles()
{
	Look& look = *m_look;
	for (unsigned i = 0; i < FILES_AT_ONCE && look.directory < look.found.size(); ++i) {
		FoundDirectory& directory = look.found[look.directory];
		if (directory.files.empty()) {
			++look.directory;
		} else {
			AddFoundFile(directory.path, directory.files.back());
			directory.files.pop_back(); // to free all of them at the end would take long
		}
	}
	if (look.directory < look.found.size()) {
		m_nextFiles.CallAfter(PAUSE);
	} else {
		m_old.Begin();
	}
}

void CSharedFilesReload::AddFoundFile(const CPath& directory, const FoundFile& found)
{
	if (!m_directories.GetAll().contains(directory.GetRaw())) {
		return; // the user has changed his mind since the look began
	}
	auto [known, isSure] = m_transfers.knownfiles->FindOnDisk(found);
	// Records of older versions tell too little to end a download for it.
	isSure &= known == nullptr || known->GetOrigin().IsKnown() || !IsBeingDownloaded(*known);
	if (!isSure) {
		m_look->unknown += HashFoundFile(directory, found, known);
	}
	if (known == nullptr) {
		return;
	}
	if (isSure) {
		EndDownloadOf(*known);
	}
	const bool isFirst = !m_files.IsFromThisLook(*known);
	if (isFirst && m_list.AddFile(*known, directory)) {
		if (isSure) {
			known->SetOrigin(found.origin);
		}
		LOG_DEBUG(
		    LogCategory::KnownFiles, CFormat("Added known file '%s' to shares") % found.name.GetPrintable());
	} else {
		m_copied.insert(known->GetFileHash());
		LOG_DEBUG(LogCategory::KnownFiles,
		    CFormat("File already shared, skipping: %s") % found.name.GetPrintable());
	}
}

void CSharedFilesReload::HashAgain(CKnownFile& file)
{
	if (m_hashedAgain.insert(file.GetFileHash()).second) {
		const FoundFile found{
		    .name = file.GetFileName(), .size = file.GetFileSize(), .origin = file.GetOrigin()};
		(void)HashFoundFile(file.GetFilePath(), found, &file);
	}
}

/// False when it has time, or is being hashed already.
/// @param old what it was before, or null
bool CSharedFilesReload::HashFoundFile(const CPath& directory, const FoundFile& found, CKnownFile* old)
{
	const auto path =
	    std::make_shared<const CPath>(directory.JoinPaths(found.name)); // many wait for their turn
	if (m_written.HasTime(*path)) {
		return false;
	}
	LOG_DEBUG(
	    LogCategory::KnownFiles, CFormat("Hashing new unknown shared file '%s'") % found.name.GetPrintable());
	const auto onBusy = [this, path] {
		m_written.Add(*path, m_transfers.Now());
		LookAgainLater();
	};
	const auto onKnown = [this, directory, path, onBusy, old](CKnownFile& file) {
		if (old != nullptr && old != &file) {
			m_list.RemoveFile(*old);
			ShareCopy(old->GetFileHash());
		}
		if (std::time(nullptr) - int64_t{file.GetFileDate()} < LATELY) { // the copy may only have paused
			onBusy();
		} else {
			m_written.Remove(*path);
		}
		if (m_directories.GetAll().contains(directory.GetRaw())) { // still shared
			EndDownloadOf(file);
			if (!file.GetFilePath().IsOk()) { // the record is of an earlier run
				file.SetFilePath(directory);
			}
			m_list.SafeAddKnownFile(file);
			if (m_files.Find(file.GetFileHash()) != &file) {
				m_copied.insert(file.GetFileHash());
			}
		}
	};
	return HashSharedFile(directory, found, *m_transfers.knownfiles, *m_transfers.aichstore,
	    m_lateResults.Guard(onKnown), m_lateResults.Guard(onBusy));
}

/// A small file that consists of a download's part hashes has its hash, too, but another size.
bool CSharedFilesReload::IsBeingDownloaded(const CKnownFile& file) const
{
	const CPartFile* download = m_transfers.downloadqueue->FindUnfinished(file.GetFileHash());
	return download != nullptr && download->GetFileSize() == file.GetFileSize();
}

/// The user has it already. Its own data may be what was found, under a name that only downloads have.
void CSharedFilesReload::EndDownloadOf(const CKnownFile& file)
{
	if (IsBeingDownloaded(file) && file.GetFileName().GetExt() != "part") {
		(void)m_transfers.downloadqueue->FindUnfinished(file.GetFileHash())->EndAsShared();
	}
}

/// It was not found any more.
void CSharedFilesReload::RemoveIfOld(const CKnownFile& file)
{
	if (IsOld(file)) {
		LetGo(file);
	}
}

void CSharedFilesReload::EndLook()
{
	const std::unique_ptr<Look> look = std::move(m_look);
	m_bare.clear();
	for (const FoundDirectory& directory : look->found) {
		if (directory.isBare) {
			m_bare.push_back(directory.path);
		}
	}
	LookAgainLater();
	const std::size_t known = m_files.GetCount();
	AddLogLine(look->unknown == 0
	               ? CFormat(wxPLURAL("Found %i known shared file", "Found %i known shared files",
	                     static_cast<unsigned>(known))) %
	                     known
	               : CFormat(wxPLURAL("Found %i known shared file, %i unknown",
	                     "Found %i known shared files, %i unknown", static_cast<unsigned>(known))) %
	                     known % look->unknown);
	if (look->isOutdated) {
		Reload();
	} else {
		for (auto& [directory, files] : std::exchange(m_left, {})) {
			std::erase_if(files, [this](const CMD4Hash& file) { return m_files.Find(file) != nullptr; });
			TellLeft(directory, static_cast<unsigned>(files.size()));
		}
		if (m_isStoreInOrder) {
			m_missingTrees.Begin();
		}
	}
	AnswerEarlyRequests(m_transfers);
}

void CSharedFilesReload::LookAgainLater()
{
	constexpr std::chrono::minutes BETWEEN_LOOKS{1};
	m_nextLook = m_written.GetNextLook();
	if (!m_bare.empty()) {
		const std::chrono::milliseconds next = m_transfers.Now() + BETWEEN_LOOKS;
		m_nextLook = std::min(m_nextLook.value_or(next), next);
	}
}

void CSharedFilesReload::LookAgain()
{
	m_nextLook.reset();
	if (const auto next = m_written.GetNextLook(); next && *next <= m_transfers.Now()) {
		BeginLook(false);
		return;
	}
	const auto hasMore = [bare = m_bare] { return !std::ranges::all_of(bare, IsBare); };
	const auto onEnd = [this](bool isMore) { isMore ? Reload() : LookAgainLater(); };
	AskInBackground("Empty shared directories", m_transfers.configDir, hasMore, m_lateResults.Guard(onEnd));
}

/// No request of a peer is to wait until the store is read.
void CSharedFilesReload::PutStoreInOrder()
{
	if (m_isStoreInOrder) {
		return;
	}
	const auto onEnd = [this](bool isInOrder) {
		m_isStoreInOrder = isInOrder;
		if (isInOrder && !m_look) {
			m_missingTrees.Begin();
		}
	};
	CThreadScheduler::AddTask(
	    std::make_unique<CAICHSyncTask>(*m_transfers.aichstore, m_lateResults.Guard(onEnd)));
}

void CSharedFilesReload::FindMissingTree(CKnownFile& file)
{
	const CAICHHashSet& hashes = std::as_const(file).GetAICHHashSet();
	if (!file.IsPartFile() && (hashes.GetStatus() != AICHSET_COMPLETE ||
	                              !m_transfers.aichstore->Contains(hashes.GetMasterHash()))) {
		HashMissingTree(file, *m_transfers.knownfiles, *m_transfers.aichstore);
	}
}
