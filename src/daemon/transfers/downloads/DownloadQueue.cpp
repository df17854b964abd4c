/*
 * Owns the downloads and gives them their turns. They enter through Insert, which also makes them
 * known by their hash, and leave m_files through RemoveFile or OnFileCompleted. Process runs the
 * busy ones at every tick and all of them at every tenth, then shares the bandwidth among the
 * senders it has met, and now and then sorts the list and asks the disks for their free space. The
 * other containers hold plain pointers, so whatever ends a download must also take it out of
 * those.
 */
#include "daemon/transfers/downloads/DownloadQueue.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <set>
#include <tuple>
#include <utility>

#include <wx/intl.h>

#include "app/UserEvents.h"
#include "daemon/files/CanceledFileList.h"
#include "daemon/files/DiskTask.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/OwnTags.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/StoredDownloads.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "data/PartSize.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

constexpr unsigned TICKS_OF_FULL_PASS = 10;
constexpr std::chrono::seconds SORT_INTERVAL{10};
constexpr std::chrono::minutes SPACE_INTERVAL{1};

/// With less on the disk of the downloads, none of them runs.
int64_t GetLeastFreeSpace()
{
	// Even when the user keeps nothing free, there has to be room for one whole part.
	return static_cast<int64_t>(std::max(GetSpaceToKeepFree(), PARTSIZE));
}

/// Nothing arrives, and nothing waits for the disk. Of thousands of downloads nearly all are like that.
bool IsIdle(const CPartFile& file)
{
	const CPartData& data = file.GetData();
	return file.Sources().GetSending().empty() &&
	       data.GetMissing().GetGapSize() == data.GetGaps().GetGapSize();
}

} // namespace

// Both thresholds come from the sorted counts: one less than the count a quarter of the way up,
// and one less than that in the middle of the rest, but at least 1. Eight downloads with 3, 5, 8,
// 10, 20, 30, 40 and 60 sources give index 2 and index 2 + 6 / 2 = 5, so 7 and 29.
SourceThresholds FindSourceThresholds(std::vector<std::size_t> counts)
{
	const auto below = [](std::size_t count) { return count == 0 ? 1 : count - 1; };
	std::ranges::sort(counts);
	switch (const std::size_t size = counts.size(); size) {
	// Without downloads the defaults of the struct hold. A single one with 10 sources gets 11 and
	// 12, so it lies below both.
	case 0:
		return {};
	case 1:
		return {counts[0] + 1, counts[0] + 2};
	case 2:
		return counts[1] == 0 ? SourceThresholds{1, 2} : SourceThresholds{counts[1] - 1, counts[1]};
	default:
		return {below(counts[size / 4]), below(counts[size / 4 + (size - size / 4) / 2])};
	}
}

CDownloadQueue::CDownloadQueue(CTransfers& transfers)
    : kadSearches(transfers), linkSources(transfers), promised(CPath(transfers.configDir + "Promised")),
      folders(transfers), disks(transfers.configDir), m_transfers(transfers)
{
}

// It stands here because the header only declares CPartFile, and the unique_ptrs need the whole
// type to delete it.
CDownloadQueue::~CDownloadQueue() = default;

void CDownloadQueue::LoadPartFiles(const CPath& tempDir)
{
	// These must be in the list before the folders are read. Restore then finds them by their hash
	// and joins them with what the disk has, instead of adding them a second time.
	for (const PartMet& met : promised.Load()) {
		auto file = std::make_unique<CPartFile>(m_transfers);
		file->LoadWithoutFiles(met);
		Insert(std::move(file));
	}
	folders.Load(tempDir);
}

void CDownloadQueue::TakeStored(const StoredDownloads& stored)
{
	for (const CPath& rest : stored.rests) {
		GetSaver(rest.GetPath()).RemoveFiles(rest);
	}
	// This has to be found out before Restore, which may itself add the downloads to the shared
	// files.
	const bool isShared = std::ranges::any_of(stored.downloads, [this](const StoredDownload& download) {
		return m_transfers.sharedfiles->GetFileByID(download.met.fileHash) != nullptr;
	});
	std::ranges::for_each(stored.downloads, std::bind_front(&CDownloadQueue::Restore, this));
	if (isShared) { // it ends the downloads of what the user has
		m_transfers.sharedfiles->Reload();
	}
	SortByPriority();
}

void CDownloadQueue::Restore(const StoredDownload& stored)
{
	// A download with that hash may be here already. If it has the same record file, nothing is
	// left to do; otherwise it may take over what the disk has, and if it refuses, the one on the
	// disk is skipped with a warning.
	if (CPartFile* const present = FindUnfinished(stored.met.fileHash)) {
		if (present->GetPartMetPath() == stored.metFile) {
			return; // it has begun on a disk that was just back
		}
		if (!present->TakeStored(stored)) {
			AddLogLine(CFormat(_("WARNING: Duplicate partfile with hash '%s' found, skipping: %s")) %
			               stored.met.fileHash.Encode() % stored.metFile.GetPrintable(),
			    LOG_CRITICAL);
		} else {
			OnLoaded(*present);
		}
		return;
	}
	const bool wasCanceled = WasCanceled(stored); // Insert takes it from that list
	auto file = std::make_unique<CPartFile>(m_transfers);
	file->Load(stored);
	// The object stays where it is when its owner moves into the list, so this reference remains
	// good.
	CPartFile& added = *file;
	Insert(std::move(file));
	RememberPath(added);
	OnLoaded(added);
	if (wasCanceled) {
		added.StopFile();
		AddLogLine(
		    CFormat(_("The download of '%s' was cancelled, but its disk still has it. It is stopped now: "
		              "cancel it again, or resume it.")) %
		        added.GetFileName().GetPrintable(),
		    LOG_CRITICAL);
	}
}

void CDownloadQueue::OnLoaded(CPartFile& file)
{
	if (file.IsShareable()) {
		m_transfers.sharedfiles->SafeAddKnownFile(file);
	}
	if (m_areSeedsWanted) {
		file.LoadSourceSeeds();
	}
}

void CDownloadQueue::BelieveSenders()
{
	for (CPartFile* file : CopyFileList()) {
		file->BelieveSenders();
	}
}

/// Its disk was away or hung then, or the user has taken it back from a backup. Older versions, which don't
/// remember the start, left in that list what was begun again.
bool CDownloadQueue::WasCanceled(const StoredDownload& stored) const
{
	return stored.met.tags.Find(TAG_DOWNLOADSTART).IsInt() &&
	       m_transfers.canceledfiles->IsCanceledFile(stored.met.fileHash);
}

/// A disk may come back in another place.
void CDownloadQueue::RememberPath(CPartFile& file)
{
	// The old path has to be read before the tag is overwritten below. Through OnMovedFrom the
	// folder list learns that nobody needs to miss the old place.
	const CPath old = CPath::FromUniv(file.GetStrTagValue(TAG_PART_PATH));
	if (old != file.GetFilePath()) {
		folders.OnMovedFrom(old);
	}
	file.AddTagUnique(CTagString(TAG_PART_PATH, CPath::ToUniv(file.GetFilePath())));
}

void CDownloadQueue::OnFilesCreated(CPartFile& file)
{
	// The promise goes last: from here on the folder list brings the download back at the next
	// start.
	RememberPath(file);
	folders.Add(file.GetFilePath());
	promised.Forget(file.GetFileHash());
}

std::set<CPath> CDownloadQueue::GetFoldersInUse() const
{
	std::set<CPath> inUse;
	for (const auto& file : m_files) {
		inUse.insert(file->GetFilePath());
	}
	return inUse;
}

// The set holds plain pointers, so it takes only downloads that RemoveFile or OnFileCompleted will
// still take out of it.
void CDownloadQueue::SetBusy(CPartFile& file)
{
	// It may not be in the lists yet, or be gone from them already.
	if (FindUnfinished(file.GetFileHash()) == &file && !file.IsDeletePending()) {
		m_busy.insert(&file);
	}
}

void CDownloadQueue::Process(milliseconds now)
{
	const bool isFullPass = ++m_tick % TICKS_OF_FULL_PASS == 0;
	if (isFullPass) {
		partMetNumbers->LookAgain();
	}
	folders.Process(now);
	std::vector<CClientRef> senders;
	// The loop needs a copy, as ProcessFile changes m_busy, and a download may leave the lists
	// during its turn.
	for (CPartFile* file : isFullPass ? CopyFileList() : std::vector(m_busy.begin(), m_busy.end())) {
		ProcessFile(*file, now, isFullPass);
		std::ranges::copy(file->Sources().GetSending(), std::back_inserter(senders));
	}
	// No sender is left out on the ticks between full passes, as a download with senders isn't
	// idle and so stays busy.
	m_budget.Share(senders, now);
	if (isFullPass) {
		m_thresholds = FindSourceThresholds(CountSources());
	}
	if (!m_lastSort || now - *m_lastSort > SORT_INTERVAL) {
		m_lastSort = now;
		SortByPriority();
	}
	// RemoveFile and OnFileCompleted reset this time, so the check is also due at the next tick
	// after a download has ended, and its folder can be forgotten soon.
	if (!m_lastSpaceCheck || now - *m_lastSpaceCheck >= SPACE_INTERVAL) {
		m_lastSpaceCheck = now;
		AskForSpace();
		folders.ForgetLeft();
		folders.LookForMissing();
	} else if (isFullPass && std::ranges::any_of(m_files, &CPartFile::IsWaitingForSpace)) {
		AskForSpace();
	}
	linkSources.Process(now);
}

void CDownloadQueue::ProcessFile(CPartFile& file, milliseconds now, bool isFullPass)
{
	file.ProcessData(now);
	if (file.IsReadyForData()) {
		file.SetActive(m_transfers.IsConnected());
		file.Process(now, isFullPass);
	} else {
		file.ProcessInactive(now, isFullPass);
	}
	// Only a full pass takes a download out of the busy ones. One that has just been completed
	// isn't put back, since SetBusy looks for it among the unfinished.
	if (isFullPass && IsIdle(file)) {
		m_busy.erase(&file);
	} else {
		SetBusy(file);
	}
}

/// Of each download that runs.
std::vector<std::size_t> CDownloadQueue::CountSources() const
{
	std::vector<std::size_t> counts;
	for (const auto& file : m_files) {
		if (!file->IsPaused()) {
			counts.push_back(file->GetSourceCount());
		}
	}
	return counts;
}

/// Among equals, those with the fewest sources come first.
void CDownloadQueue::SortByPriority()
{
	// The priority is negated so that higher ones come first: 3 becomes -3 and sorts before -1.
	// Full equals keep their order, as the sort is stable.
	const auto rank = [](const std::unique_ptr<CPartFile>& file) {
		return std::tuple(
		    -file->GetDownPriority(), file->Sources().GetCurrentCount(), file->Sources().GetIdleCount());
	};
	std::ranges::stable_sort(m_files, {}, rank);
}

/// Downloads stay where they have begun, maybe on another disk than new ones.
void CDownloadQueue::AskForSpace()
{
	// As a set it asks about each folder once, however many downloads lie there. The folder for
	// new downloads is asked about even when it has none.
	std::set<CPath> inUse = GetFoldersInUse();
	inUse.insert(CPreferences::TempDir);
	for (const CPath& folder : inUse) {
		AskInBackground(
		    "Free space in " + folder.GetPrintable(), "", [folder] { return folder.GetFreeSpace(); },
		    m_lateResults.Guard([this, folder](int64_t space) { OnFreeSpace(folder, space); }));
	}
}

void CDownloadQueue::OnFreeSpace(const CPath& folder, int64_t space)
{
	// A negative answer tells nothing about the space, so it must not stop a download. Otherwise
	// the room is what lies above the reserve: with 70 MB free and 100 MB to keep it is -30 MB,
	// which raises the alarm, though not more than once a minute for all folders together.
	const int64_t room = space < 0 ? INT64_MAX : space - GetLeastFreeSpace();
	for (CPartFile* file : CopyFileList()) {
		if (file->GetFilePath() == folder) {
			file->OnFreeSpace(room);
		}
	}
	const milliseconds now = m_transfers.Now();
	if (room < 0 && (!m_lastSpaceAlarm || now - *m_lastSpaceAlarm >= SPACE_INTERVAL)) {
		m_lastSpaceAlarm = now;
		CUserEvents::ProcessEvent(CUserEvents::OutOfDiskSpace, _("Temporary partition"));
	}
}

CPartFile* CDownloadQueue::GetFileByID(const CMD4Hash& hash) const
{
	const auto found = m_byHash.find(hash);
	return found == m_byHash.end() ? nullptr : found->second;
}

CPartFile* CDownloadQueue::FindUnfinished(const CMD4Hash& hash) const
{
	// A completed download keeps its entry until the user clears it, so the hash alone doesn't
	// tell that it is unfinished.
	CPartFile* const file = GetFileByID(hash);
	return file != nullptr && file->IsPartFile() ? file : nullptr;
}

CPartFile* CDownloadQueue::GetFileByECID(uint32_t id) const
{
	const auto found =
	    std::ranges::find(m_byHash, id, [](const auto& entry) { return entry.second->GetECID(); });
	return found == m_byHash.end() ? nullptr : found->second;
}

// The result is a snapshot that owns nothing. Callers can go through it while downloads are added,
// sorted or removed.
std::vector<CPartFile*> CDownloadQueue::CopyFileList(bool withCompleted) const
{
	std::vector<CPartFile*> files;
	files.reserve(m_files.size() + m_completedFiles.size());
	for (const auto& file : m_files) {
		files.push_back(file.get());
	}
	if (withCompleted) {
		files.insert(files.end(), m_completedFiles.begin(), m_completedFiles.end());
	}
	return files;
}

void CDownloadQueue::Insert(std::unique_ptr<CPartFile> file)
{
	m_transfers.canceledfiles->Remove(file->GetFileHash());     // a kill may have kept it there
	m_byHash.insert_or_assign(file->GetFileHash(), file.get()); // a complete one may be gone from the disk
	linkSources.Restore(*file);
	m_files.push_back(std::move(file));
}

bool CDownloadQueue::RemoveFile(CPartFile& file)
{
	const auto found = std::ranges::find(m_files, &file, &std::unique_ptr<CPartFile>::get);
	if (found == m_files.end()) {
		return false;
	}
	// The object lives on in there until the present event is over, so the file may still be used
	// below.
	m_transfers.ended.Take(std::move(*found));
	m_files.erase(found);
	kadSearches.Forget(file);
	Forget(file);
	m_busy.erase(&file);
	m_lastSpaceCheck.reset();
	return true;
}

void CDownloadQueue::OnFileCompleted(CPartFile& file)
{
	const auto found = std::ranges::find(m_files, &file, &std::unique_ptr<CPartFile>::get);
	wxCHECK_RET(found != m_files.end(), "not a download");
	// The known files become the owner, while m_byHash keeps its entry, so GetFileByID still finds
	// the download.
	std::unique_ptr<CKnownFile> owned = std::move(*found);
	m_files.erase(found);
	m_busy.erase(&file);
	m_lastSpaceCheck.reset();
	kadSearches.Forget(file);
	m_completedFiles.push_back(&file);
	// If they refuse it, m_strays keeps the object alive, because m_completedFiles and m_byHash go
	// on pointing to it.
	if (!m_transfers.knownfiles->AddKnownFile(std::move(owned), false)) {
		m_strays.push_back(std::move(owned));
	}
	m_transfers.knownfiles->Save();
	m_transfers.sharedfiles->SafeAddKnownFile(file);
	m_transfers.sharedfiles->RepublishFile(file);
}

void CDownloadQueue::ClearCompletedDownload(CPartFile& file)
{
	if (std::erase(m_completedFiles, &file) > 0) {
		Forget(file);
		file.RenewECID(); // remote controls would keep it in their lists of downloads
		m_transfers.sharedfiles->OnNewId(file);
	}
}

void CDownloadQueue::Forget(const CPartFile& file)
{
	// A newer download with the same hash may have replaced this one in Insert, and its entry must
	// stay.
	if (GetFileByID(file.GetFileHash()) == &file) {
		m_byHash.erase(file.GetFileHash());
	}
}

void CDownloadQueue::StartNextFile(const CPartFile& completed)
{
	if (!CPreferences::StartNextFile) {
		return;
	}
	std::vector<CPartFile*> paused = CopyFileList();
	std::erase_if(paused, [](const CPartFile* file) { return file->GetStatus() != PartFileStatus::Paused; });
	const auto isOther = [&](const CPartFile* file) {
		return file->GetCategory() != completed.GetCategory();
	};
	// The category of the completed download is preferred, not required: when no paused one shares
	// it, all of them remain candidates.
	if (CPreferences::StartNextFileSameCat && !std::ranges::all_of(paused, isOther)) {
		std::erase_if(paused, isOther);
	}
	// Without the alphabetical order all names are empty, so the highest priority wins. With it
	// the name decides, and the priority only between equal names.
	const auto rank = [](const CPartFile* file) {
		const wxString name =
		    CPreferences::StartNextFileAlpha ? file->GetFileName().GetPrintable() : wxString();
		return std::pair(name.Lower(), -file->GetDownPriority());
	};
	const auto next = std::ranges::min_element(paused, {}, rank);
	if (next != paused.end()) {
		(*next)->ResumeFile();
	}
}

void CDownloadQueue::OnCategoryRemoved(uint8_t category)
{
	for (CPartFile* file : CopyFileList(true)) {
		file->OnCategoryRemoved(category);
	}
}

void CDownloadQueue::LoadSourceSeeds()
{
	// Downloads whose disk answers later aren't in the list yet. The flag makes OnLoaded load
	// their seeds then.
	m_areSeedsWanted = true;
	for (CPartFile* file : CopyFileList()) {
		file->LoadSourceSeeds();
	}
}

void CDownloadQueue::RememberSources()
{
	for (const auto& file : m_files) {
		file->RememberSources();
	}
}
