// What a download does in the background, one task after another: until all of it is right, and among the
// complete files.

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "app/UserEvents.h"
#include "daemon/files/AllocateFileTask.h"
#include "daemon/files/CompletionTask.h"
#include "daemon/files/DiskTask.h"
#include "daemon/files/Disks.h"
#include "daemon/files/HashingTask.h"
#include "daemon/files/NewPartFiles.h"
#include "daemon/files/OwnTags.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/files/PartWritingTask.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "data/PartSize.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Disk.h"
#include "prefs/Preferences.h"

using platform::FileSystemKind;

/// Begins what is next, unless a task is at work.
void CPartFile::GoOn()
{
	if (m_isTaskRunning) {
		return;
	}
	if (IsDeletePending()) {
		RemoveFiles();
		return;
	}
	if (m_nextTry && (IsPaused() || m_transfers.Now() < *m_nextTry)) {
		return;
	}
	m_nextTry.reset();
	switch (m_work) {
	case Work::Create:
		if (MayCreate()) {
			Create();
		}
		break;
	case Work::Allocate:
		Allocate();
		break;
	case Work::Collect:
		if (!WriteIfDue()) {
			CheckNextPart();
		}
		break;
	case Work::Rehash:
	case Work::HashAll:
		HashAll();
		break;
	case Work::LookForObstacle:
		LookForObstacle();
		break;
	case Work::Move:
		if (!m_transfers.downloadqueue->GetSaver(m_metFile.GetPath()).IsAtWorkOn(m_metFile)) {
			Move();
		}
		break;
	case Work::Nothing:
		break;
	}
}

void CPartFile::StartTask(std::unique_ptr<CThreadTask> task)
{
	m_isTaskRunning = CThreadScheduler::AddTask(std::move(task)); // it isn't when the program ends
}

/// The disk has refused something. That may be over soon.
void CPartFile::Fail()
{
	constexpr std::chrono::minutes FIRST_RETRY{1};
	constexpr unsigned MOST_DOUBLINGS = 4;
	m_inactiveSince = m_transfers.Now();
	m_nextTry = m_inactiveSince + FIRST_RETRY * (1 << std::min(m_failures++, MOST_DOUBLINGS));
	CancelTransfers();
}

// --- The begin

bool CPartFile::MayCreate() const
{
	const CDownloadFolders& folders = m_transfers.downloadqueue->folders;
	const bool mayBeThere = folders.IsLoading() || folders.IsUnread(CPreferences::TempDir);
	const bool isFull = m_isDiskFull && GetFilePath() == CPreferences::TempDir;
	return !mayBeThere && !isFull;
}

void CPartFile::Create()
{
	if (GetFileSize() <= OLD_MAX_FILE_SIZE) {
		CreateFiles();
		return;
	}
	const CPath incoming = m_transfers.preferences.GetCatPath(m_category);
	StartTask(std::make_unique<CDiskTask<FileSystemKind>>(
	    "Looking at " + incoming.GetPrintable(), GetFileHash().Encode(),
	    [path = incoming.GetNative()] { return platform::GetFileSystemKind(path); },
	    OnTaskEnd([this](FileSystemKind kind) {
		    if (kind != FileSystemKind::Fat) {
			    CreateFiles();
			    return;
		    }
		    AddLogLine(_("Filesystem for Incoming directory cannot handle large files."), LOG_CRITICAL);
		    Fail();
	    })));
}

void CPartFile::CreateFiles()
{
	if (IsDeletePending()) {
		return;
	}
	const CPath& folder = CPreferences::TempDir;
	SetFilePath(folder);
	StartTask(std::make_unique<CDiskTask<NewPartFiles>>(
	    "Creating in " + folder.GetPrintable(), GetFileHash().Encode(),
	    [folder, met = MakeRecord(), isSparse = !CPreferences::AllocateFullFile,
	        numbers = m_transfers.downloadqueue->partMetNumbers, disks = m_transfers.downloadqueue->disks] {
		    return CreatePartFiles(folder, met, isSparse, *numbers, disks);
	    },
	    OnTaskEnd([this](const NewPartFiles& files) {
		    files.error ? OnNotCreated(files.error) : OnCreated(files);
	    })));
}

void CPartFile::OnCreated(const NewPartFiles& files)
{
	m_failures = 0;
	UseMetFile(files.metFile);
	m_data.OnCreated(PartDataPath(m_metFile), files.dataLength);
	SetFileDate(m_data.GetLastWriteTime()); // tells remote controls that something has changed, too
	AddTagUnique(CTagString(TAG_PARTFILENAME, PartDataPath(m_metFile).GetFullName().GetRaw()));
	m_transfers.downloadqueue->OnFilesCreated(*this);
	m_isSaveDue |= m_isPromiseNewer;
	m_work = CPreferences::AllocateFullFile ? Work::Allocate : Work::Collect;
}

/// The user has been told that the download begins. It stays in the list, and is tried again.
void CPartFile::OnNotCreated(const std::error_code& error)
{
	if (error == std::errc::file_too_large) {
		AddLogLine(_("Filesystem for Temp directory cannot handle large files."), LOG_CRITICAL);
	}
	AddLogLine(CFormat(_("ERROR: Failed to create partfile") + " for '%s' in '%s': %s") %
	               GetFileName().GetPrintable() % GetFilePath().GetPrintable() % GetObstacleText(error),
	    LOG_CRITICAL);
	if (error == std::errc::no_space_on_device && m_failures == 0) {
		++m_failures; // the next time it isn't the space that is short, but the number of files or a quota
		m_isDiskFull = true;
		Halt(std::max(m_wish, Wish::WaitForSpace));
	} else {
		Fail();
	}
}

void CPartFile::Allocate()
{
	StartTask(std::make_unique<CAllocateFileTask>(
	    PartDataPath(m_metFile), GetFileSize(), GetSpaceToKeepFree(), OnTaskEnd([this](int error) {
		    m_work = Work::Collect;
		    if (error == 0) {
			    m_data.OnAllocated();
		    } else {
			    AddLogLine(CFormat(_("Disk space preallocation for file '%s' failed: %s")) %
			               GetFileName().GetPrintable() %
			               (PartDataPath(m_metFile).GetPrintable() + " (" +
			                   ErrorText(std::error_code(error, std::generic_category())) + ")"));
			    StopFile();
		    }
	    })));
}

/// What has come in goes to the disk. False when that has time, or a task is at work.
bool CPartFile::WriteIfDue()
{
	const std::chrono::milliseconds now = m_transfers.Now();
	if (m_isTaskRunning || !IsCollecting() || !m_data.IsWriteDue(now, IsStopped())) {
		return false;
	}
	StartTask(std::make_unique<CPartWritingTask>(
	    m_data.BeginToWrite(now), OnTaskEnd([this](const PartWritten& result) { OnWritten(result); })));
	return true;
}

void CPartFile::OnWritten(const PartWritten& result)
{
	m_isSaveDue |= m_parts.OnWritten(m_data.OnWritten(result));
	if (result.outcome == PartWritten::Outcome::Failed) {
		Fail();
	} else if (result.outcome == PartWritten::Outcome::Done) {
		m_failures = 0;
		CheckNextPart(); // even if a fast source has sent enough for the next write
	} else if (!IsPaused()) {
		AddLogLine(CFormat(_("WARNING: Not enough free disk-space! Pausing file: %s")) %
		               GetFileName().GetPrintable(),
		    LOG_CRITICAL);
		m_isDiskFull = true;
		Halt(Wish::WaitForSpace);
	}
}

// --- The hashes

/// Hashes the parts that have come in, one after another.
void CPartFile::CheckNextPart()
{
	const std::chrono::milliseconds now = m_transfers.Now();
	if (m_parts.IsDone()) {
		StoreNow(now); // a long way to another disk may end with a kill, and the sources may be gone then
		m_transfers.downloadqueue->kadSearches.Forget(*this);
		CancelTransfers(); // some may still send what others have sent, too
		m_work = Work::HashAll;
		GoOn();
		return;
	}
	const std::optional<unsigned> part = now < m_nextPartCheck ? std::nullopt : m_parts.TakePartToCheck(now);
	if (part) {
		StartTask(std::make_unique<CPartHashingTask>(PartDataPath(m_metFile), m_parts.RangeOf(*part),
		    m_parts.GetPieces(*part), OnTaskEnd([this, part](const std::optional<HashedPart>& result) {
			    OnPartHashed(*part, result);
		    })));
	}
}

void CPartFile::OnPartHashed(unsigned part, const std::optional<HashedPart>& result)
{
	constexpr std::chrono::seconds READ_PAUSE{10};
	constexpr unsigned MAX_FAILED_READS = 3;
	if (!result) { // the bytes may be right all the same
		m_nextPartCheck = m_transfers.Now() + READ_PAUSE;
		if (++m_failedReads == MAX_FAILED_READS) {
			m_failedReads = 0;
			Fail();
		}
		return;
	}
	m_failedReads = m_failures = 0;
	const CDownloadParts::Judgement judgement = m_parts.OnPartHashed(part, *result, m_transfers.Now());
	RewardSenders();
	PunishSenders(judgement.suspects);
	for (const CI2PAddress& dest : judgement.liars) {
		if (CUpDownClient* liar = m_transfers.clientlist->FindClientByDest(dest)) {
			liar->Download().Leave(*this);
		}
	}
	if (judgement.verdict == PartVerdict::Corrupt) {
		m_blocks.EndPart(part);
	}
	if (judgement.verdict != PartVerdict::Good) {
		m_sourceRound.OnFreeBlocks();
	}
	if (judgement.needsTree) {
		RequestAICHRecovery(static_cast<uint16_t>(part));
	}
	ShareIfPossible();
	SavePartFile();
}

/// Others can have it from the first part on that is proved.
void CPartFile::ShareIfPossible()
{
	if (IsShareable()) {
		m_transfers.sharedfiles->SafeAddKnownFile(*this);
	}
}

bool CPartFile::TakeHashSet(std::vector<CMD4Hash> hashes)
{
	if (!SetPartHashes(std::move(hashes))) {
		return false;
	}
	SavePartFile();
	return true;
}

void CPartFile::HashAll()
{
	const CPath data = PartDataPath(m_metFile);
	const bool isWhole = m_data.GetGaps().size() == 0;
	StartTask(std::make_unique<CHashingTask>(
	    isWhole ? CHashingTask::Purpose::Download : CHashingTask::Purpose::IncompleteDownload, data.GetPath(),
	    data.GetFullName(), *m_transfers.aichstore,
	    OnTaskEnd([this](const std::optional<HashedFile>& result) { OnAllHashed(result); })));
}

void CPartFile::OnAllHashed(const std::optional<HashedFile>& result)
{
	if (!result) {
		Fail();
		return;
	}
	const bool isGood = m_parts.OnAllHashed(*result);
	RewardSenders();
	SavePartFile();
	if (isGood && result->aichRoot) { // an incomplete file is hashed without its tree
		BeginToMove(*result);
		return;
	}
	m_failures = 0; // but not those of the move
	m_sourceRound.OnFreeBlocks();
	if (!isGood) {
		OnHashSetOwed(); // without the hashes of the parts nobody can tell which one is wrong
	}
	if (m_work == Work::Rehash) {
		AddLogLine(CFormat(_("Finished rehashing %s")) % GetFileName().GetPrintable());
	}
	m_work = Work::Collect;
	ShareIfPossible();
}

// --- The end

/// All of it is right: the hashes are those that others need.
void CPartFile::BeginToMove(const HashedFile& result)
{
	if (!m_parts.HasHashSet()) {
		(void)SetPartHashes(result.partHashes);
	}
	GetAICHHashSet().SetMasterHash(*result.aichRoot, AICHSET_COMPLETE);
	StopFile();
	m_isAutoSwapA4AF = false;
	m_work = Work::Move;
}

void CPartFile::Move()
{
	m_wish = std::max(m_wish, Wish::Stop); // also when the user has resumed it after a failure
	RemoveAllSources();
	m_transfers.uploadqueue->SuspendUpload(GetFileHash());
	StartTask(std::make_unique<CCompletionTask>(m_metFile, GetFileName(), GetFinishedFolders(), m_isDeleted,
	    OnTaskEnd([this](const MovedFile& file) { OnMoved(file); })));
}

FinishedFolders CPartFile::GetFinishedFolders() const
{
	return {.category = m_transfers.preferences.GetCatPath(m_category),
	    .incoming = CPreferences::IncomingDir,
	    .settings = CPath(m_transfers.configDir),
	    .disks = m_transfers.downloadqueue->disks};
}

void CPartFile::OnMoved(const MovedFile& file)
{
	if (IsDeletePending()) { // since the task has ended
		AskInBackground("Removing in " + file.folder.GetPrintable(), file.path.GetPrintable(),
		    [path = file.path] { return path.IsOk() && CPath::RemoveFile(path); });
		return;
	}
	m_transfers.uploadqueue->ResumeUpload(GetFileHash());
	if (!file.path.IsOk()) {
		OnNotMoved(file);
		return;
	}
	SetFilePath(file.path.GetPath());
	CKnownFile::SetFileName(file.path.GetFullName());
	SetFileDate(file.date);
	SetOrigin(file.origin);
	m_work = Work::Nothing;
	m_transfers.downloadqueue->partMetNumbers->Release(m_metFile);
	std::erase_if(m_tags, [](const CTag& tag) { // nobody needs them in the list of known files
		return tag.GetNameId() == TAG_PART_PATH || tag.GetNameId() == TAG_DOWNLOADSTART ||
		       tag.GetNameId() == TAG_LINK;
	});
	m_parts.ForgetSenders();
	m_senderCredits.clear();
	m_transfers.downloadqueue->OnFileCompleted(*this);
	AddLogLine(CFormat(_("Finished downloading: %s")) % GetFileName().GetPrintable(), LOG_CRITICAL);
	if (file.missed.IsOk()) {
		AddLogLine(CFormat(_("%s is in '%s', because '%s' can't be used now.")) %
		               GetFileName().GetPrintable() % GetFilePath().GetPrintable() %
		               file.missed.GetPrintable(),
		    LOG_CRITICAL);
	}
	TellEnd(file.path);
}

void CPartFile::OnNotMoved(const MovedFile& file)
{
	const bool isNews = m_failures == 0;
	m_work = Work::LookForObstacle;
	m_wish = Wish::Run;
	Fail();
	SavePartFile();
	TellObstacle(file.folder, file.error);
	if (isNews) {
		TellEnd({});
	}
}

void CPartFile::TellObstacle(const CPath& folder, const std::error_code& error) const
{
	AddLogLine(
	    CFormat(_("Unexpected error while completing %s: it can't be moved to '%s' (%s). Orvex tries again "
	              "as soon as it can.")) %
	        GetFileName().GetPrintable() % folder.GetPrintable() % GetObstacleText(error),
	    LOG_CRITICAL);
}

/// Before all of the file is hashed and copied once more.
void CPartFile::LookForObstacle()
{
	const FinishedFolders folders = GetFinishedFolders();
	const auto onEnd = [this, folders](const std::error_code& obstacle) {
		if (!obstacle) {
			m_work = Work::HashAll; // a disk that has refused bytes tells it once: then they are lost
			return;
		}
		constexpr std::chrono::minutes PAUSE{1};
		m_inactiveSince = m_transfers.Now();
		m_nextTry = m_inactiveSince + PAUSE;
		if (m_failures == 0) { // the user has asked for it
			++m_failures;
			TellObstacle(folders.incoming, obstacle);
		}
	};
	StartTask(std::make_unique<CDiskTask<std::error_code>>(
	    "Completing in " + m_metFile.GetPath().GetPrintable(), m_metFile.GetPrintable(),
	    [metFile = m_metFile, folders] { return CCompletionTask::FindObstacle(metFile, folders); },
	    OnTaskEnd(onEnd)));
}

/// @param path of the complete file; not valid when it could not be moved
void CPartFile::TellEnd(const CPath& path)
{
	CUserEvents::File event;
	event.hash = GetFileHash();
	event.size = GetFileSize();
	event.activeSeconds = GetActiveDownloadTime();
	event.name = GetFileName();
	event.fullName = path.IsOk() ? path : PartDataPath(m_metFile);
	CUserEvents::ProcessEvent(
	    path.IsOk() ? CUserEvents::DownloadCompleted : CUserEvents::ErrorOnCompletion, event);
	m_transfers.downloadqueue->StartNextFile(*this);
}
