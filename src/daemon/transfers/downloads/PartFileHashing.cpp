// Whether what has come in is right, and the end of a download.

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "app/UserEvents.h"
#include "daemon/files/CanceledFileList.h"
#include "daemon/files/CompletionTask.h"
#include "daemon/files/HashingTask.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/PartCheck.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "data/SizeText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

/// Hashing costs ten megabytes of reading, and each new byte may be the one that makes the part right.
constexpr std::chrono::seconds RESCUE_PAUSE{5};

// A part that can't be read.
constexpr std::chrono::seconds READ_PAUSE{10};
constexpr unsigned MAX_FAILED_READS = 3;

} // namespace

/// Hashes the parts that have come in, one after another, and completes the file when all are right.
void CPartFile::CheckNextPart()
{
	if (m_isCheckingPart || m_isDeletePending || m_transfers.Now() < m_nextPartCheck ||
	    (m_storedStatus != PartFileStatus::Ready && m_storedStatus != PartFileStatus::Empty)) {
		return;
	}
	if (IsDone()) {
		CompleteFile(false);
		return;
	}
	const std::optional<unsigned> part =
	    m_recoverableParts.empty() ? FindPartToCheck() : *m_recoverableParts.begin();
	if (!part) {
		return;
	}
	const uint32_t revision = m_data.GetRevision(*part);
	m_isCheckingPart = StartTask(std::make_unique<CPartHashingTask>(PartDataPath(m_metFile), RangeOf(*part),
	    OnTaskEnd([this, part, revision](
	                  const std::optional<HashedPart>& result) { OnPartHashed(*part, revision, result); })));
}

std::optional<unsigned> CPartFile::FindPartToCheck()
{
	if (!HasHashSet()) {
		return std::nullopt; // they are proved when it comes, or all at once when the file is complete
	}
	if (!m_uncheckedParts.empty()) {
		return *m_uncheckedParts.begin();
	}
	const milliseconds now = m_transfers.Now();
	if (!CPreferences::ICH || m_rescueCandidates.empty() || now - m_lastRescue < RESCUE_PAUSE) {
		return std::nullopt;
	}
	m_lastRescue = now;
	return m_rescueCandidates.extract(m_rescueCandidates.begin()).value();
}

void CPartFile::OnPartHashed(unsigned part, uint32_t revision, const std::optional<HashedPart>& result)
{
	m_isCheckingPart = false;
	const bool isWhole = m_data.GetGaps().IsComplete(part);
	if (!result) { // the bytes may be right all the same
		m_nextPartCheck = m_transfers.Now() + READ_PAUSE;
		if (++m_failedReads == MAX_FAILED_READS) {
			m_failedReads = 0;
			Fail();
		}
		return;
	}
	if (m_data.GetRevision(part) != revision) {
		return; // it was written to meanwhile, and has its turn again
	}
	m_failedReads = m_failures = 0;
	if (m_recoverableParts.erase(part) != 0) {
		RecoverBlocks(static_cast<uint16_t>(part), *result);
		return;
	}
	const PartVerdict verdict = JudgePart(*this, part, result->hash);
	if (verdict == PartVerdict::Good) {
		OnGoodPart(part, result->blocks);
	} else if (verdict == PartVerdict::Corrupt && isWhole) {
		OnCorruptPart(part, result->blocks);
	}
	CheckNextPart();
}

void CPartFile::OnGoodPart(unsigned part, const std::vector<CAICHHash>& blocks)
{
	const wxString name = GetFileName().GetPrintable();
	const ByteRange range = RangeOf(part);
	const uint32_t saved = m_data.GetGaps().GetGapSize(part);
	if (saved > 0) {
		m_data.Accept(range);
		++m_partsRescued;
		AddLogLine(CFormat(_("ICH: Recovered corrupted part %i for %s -> Saved bytes: %s")) % part % name %
		               FormatByteCount(saved),
		    LOG_CRITICAL);
	} else {
		LOG_DEBUG(LogCategory::PartFile, CFormat("Finished part %u of '%s'") % part % name);
	}
	m_uncheckedParts.erase(part);
	m_corruptParts.erase(part);
	m_wrongTimes.erase(part);
	m_rescueCandidates.erase(part);
	if (m_recoveredParts.erase(part) != 0) {
		LOG_DEBUG(LogCategory::AichRecovery, CFormat("Processing AICH Recovery data: The part (%u) got "
		                                             "completed while recovering and MD4 agrees") %
		                                         part);
	}
	PunishSenders(m_blackBox.OnRightPart(range, blocks));
	BecomeReady();
	SavePartFile();
}

void CPartFile::OnCorruptPart(unsigned part, const std::vector<CAICHHash>& blocks)
{
	constexpr unsigned MAX_RECOVERIES = 3;
	AddLogLine(CFormat(_("Downloaded part %i is corrupt in file: %s")) % part % GetFileName().GetPrintable(),
	    LOG_CRITICAL);
	const ByteRange range = RangeOf(part);
	m_blackBox.OnWrongPart(range, blocks);
	m_data.Discard(range);
	m_uncheckedParts.erase(part);
	m_corruptParts.insert(part);
	std::erase_if(m_currentParts, [part](const auto& entry) { return entry.second == part; });
	m_hasMoreToAsk = true;
	m_lostToCorruption += range.GetLength();
	SavePartFile();
	// A tree that is wrong about one block would have it fetched for ever.
	const bool mayRecover = ++m_wrongTimes[part] % (MAX_RECOVERIES + 1) != 0;
	if (!RejectRecoveredPart(part) && mayRecover) {
		RequestAICHRecovery(static_cast<uint16_t>(part));
	}
}

/// Others can have it from the first part on that is proved.
void CPartFile::BecomeReady()
{
	if (m_storedStatus != PartFileStatus::Empty || !HasHashSet() || m_isDeletePending) {
		return;
	}
	for (unsigned part = 0; part < GetPartCount(); ++part) {
		if (HasProvedPart(part)) {
			SetStatus(PartFileStatus::Ready);
			m_transfers.sharedfiles->SafeAddKnownFile(*this);
			return;
		}
	}
}

bool CPartFile::TakeHashSet(std::vector<CMD4Hash> hashes)
{
	if (!SetPartHashes(std::move(hashes))) {
		return false;
	}
	m_isHashSetNeeded = false;
	SavePartFile();
	return true;
}

/// Nothing is missing, and no part waits to be hashed by itself.
bool CPartFile::IsDone() const
{
	return m_data.GetGaps().size() == 0 && (m_uncheckedParts.empty() || !HasHashSet());
}

void CPartFile::HashAll()
{
	const bool isWhole = m_data.GetGaps().size() == 0;
	const CPath data = PartDataPath(m_metFile);
	m_isRehashDue = true;
	if (m_storedStatus != PartFileStatus::Completing) {
		SetStatus(PartFileStatus::WaitingForHash);
		for (unsigned part = 0; part < GetPartCount(); ++part) {
			if (m_data.GetGaps().IsComplete(part)) {
				m_uncheckedParts.insert(
				    part); // the next start can't see any more that somebody has changed it
			}
		}
	}
	if (!StartTask(std::make_unique<CHashingTask>(
	        isWhole ? CHashingTask::Purpose::Download : CHashingTask::Purpose::IncompleteDownload,
	        data.GetPath(), data.GetFullName(), *m_transfers.aichstore,
	        OnTaskEnd([this](const std::optional<HashedFile>& result) { OnRehashFinished(result); })))) {
		Fail();
	}
}

void CPartFile::OnRehashFinished(const std::optional<HashedFile>& result)
{
	if (!result) {
		Fail(); // the user may resume it when the disk works again
		return;
	}
	m_isRehashDue = false;
	m_failures = 0;
	const bool wasCompleting = m_storedStatus == PartFileStatus::Completing;
	const bool isGood = ApplyHashes(*result);
	SavePartFile();
	if (isGood && m_data.GetGaps().size() == 0) {
		if (result->aichRoot) {
			AdoptHashes(*result);
		}
		CompleteFile(result->aichRoot.has_value()); // an incomplete file is hashed without its tree
		return;
	}
	if (!wasCompleting) {
		AddLogLine(CFormat(_("Finished rehashing %s")) % GetFileName().GetPrintable());
	}
	SetStatus(PartFileStatus::Empty);
	BecomeReady();
}

/// False when a part that seemed to be there is corrupt.
bool CPartFile::ApplyHashes(const HashedFile& result)
{
	const std::vector<PartVerdict> verdicts = JudgeParts(*this, result);
	const unsigned hashCount = GetED2KPartHashCount();
	bool isGood = true;
	m_uncheckedParts.clear();
	for (unsigned part = 0; part < verdicts.size(); ++part) {
		const bool isWhole = m_data.GetGaps().IsComplete(part);
		const bool isLast = part + 1 == verdicts.size();
		if (verdicts[part] == PartVerdict::Good) {
			if (!isWhole) {
				AddLogLine(CFormat(_("Found completed part (%i) in %s")) % (part + 1) %
				           GetFileName().GetPrintable());
				m_data.Accept(RangeOf(part));
			}
			m_corruptParts.erase(part);
		} else if (isWhole && verdicts[part] == PartVerdict::Corrupt) {
			const CMD4Hash actual = part < result.partHashes.size() ? result.partHashes[part] : CMD4Hash();
			AddLogLine(
			    CFormat(wxPLURAL("Found corrupted part (%d) in %d part file %s - FileResultHash |%s| "
			                     "FileHash |%s|",
			        "Found corrupted part (%d) in %d parts file %s - FileResultHash |%s| FileHash |%s|",
			        hashCount)) %
			    (part + 1) % hashCount % GetFileName().GetPrintable() %
			    (hashCount == 0 ? result.fileHash : actual).Encode() %
			    (hashCount == 0 ? GetFileHash() : GetPartHash(part)).Encode());
			m_data.Discard(RangeOf(part));
			isGood = false;
		} else if (isWhole) {
			m_uncheckedParts.insert(part);
			if (isLast && m_data.GetGaps().size() == 0) { // something is wrong, and nobody can tell what
				m_data.Discard(RangeOf(part));
				m_uncheckedParts.erase(part);
				isGood = false;
			}
		}
	}
	m_isHashSetNeeded = !HasHashSet();
	return isGood;
}

/// The hashes of a file that is right are those that others need.
void CPartFile::AdoptHashes(const HashedFile& result)
{
	if (!HasHashSet()) {
		(void)SetPartHashes(result.partHashes);
	}
	GetAICHHashSet().SetMasterHash(*result.aichRoot, AICHSET_COMPLETE);
	GetAICHHashSet().FreeHashSet();
	m_isHashed = true;
}

/// @param isHashed all of it was held against its hashes, as it is on the disk now
void CPartFile::CompleteFile(bool isHashed)
{
	LOG_DEBUG(LogCategory::PartFile,
	    CFormat("CPartFile::CompleteFile: Hash %s") % (isHashed ? "done" : "not done"));
	m_transfers.downloadqueue->ForgetKadSearches(*this);
	if (m_isDeletePending) {
		return;
	}
	if (isHashed) {
		StopFile();
		m_isAutoSwapA4AF = false;
		SetStatus(PartFileStatus::Completing);
		StartCompletionTask();
	} else {
		SetStatus(PartFileStatus::Completing);
		HashAll();
	}
}

void CPartFile::StartCompletionTask()
{
	m_transfers.uploadqueue->SuspendUpload(GetFileHash());
	if (!StartTask(std::make_unique<CCompletionTask>(m_metFile, GetFileName(),
	        m_transfers.preferences.GetCatPath(m_category), CPreferences::IncomingDir,
	        OnTaskEnd([this](const CPath& newPath) { OnCompletionFinished(newPath); })))) {
		OnCompletionFinished({});
	}
}

void CPartFile::OnCompletionFinished(const CPath& newPath)
{
	m_transfers.uploadqueue->ResumeUpload(GetFileHash());
	CUserEvents::File event;
	event.hash = GetFileHash();
	event.size = GetFileSize();
	event.activeSeconds = GetActiveDownloadTime();
	if (newPath.IsOk()) {
		m_data.Close();
		SetFilePath(newPath.GetPath());
		CKnownFile::SetFileName(newPath.GetFullName());
		SetFileDate(static_cast<uint32_t>(newPath.GetModificationTime()));
		SetStatus(PartFileStatus::Complete);
		m_isPaused = false;
		m_blackBox.Free();
		if (m_transfers.canceledfiles->Remove(GetFileHash())) {
			m_transfers.canceledfiles->Save();
		}
		m_transfers.downloadqueue->OnFileCompleted(*this);
		AddLogLine(CFormat(_("Finished downloading: %s")) % GetFileName().GetPrintable(), LOG_CRITICAL);
		event.fullName = newPath;
	} else {
		m_isPaused = true;
		Fail();
		SavePartFile();
		AddLogLine(
		    CFormat(_("Unexpected error while completing %s. File paused")) % GetFileName().GetPrintable(),
		    LOG_CRITICAL);
		event.fullName = PartDataPath(m_metFile);
	}
	event.name = GetFileName();
	CUserEvents::ProcessEvent(
	    newPath.IsOk() ? CUserEvents::DownloadCompleted : CUserEvents::ErrorOnCompletion, event);
	m_transfers.downloadqueue->StartNextFile(*this);
}
