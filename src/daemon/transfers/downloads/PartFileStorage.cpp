// The files of a download, and the data on their way there.

#include <algorithm>
#include <cerrno>
#include <utility>

#include <wx/intl.h>

#include "app/MainThread.h"
#include "daemon/files/AllocateFileTask.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/files/PartMetSaver.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "data/PartSize.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

/// A file that is arriving changes all the time.
constexpr std::chrono::seconds SAVE_PAUSE{5};

} // namespace

bool CPartFile::StartTask(std::unique_ptr<CThreadTask> task)
{
	const bool isStarted = CThreadScheduler::AddTask(std::move(task));
	m_runningTasks += isStarted ? 1 : 0;
	return isStarted;
}

void CPartFile::TaskEnded()
{
	--m_runningTasks;
	if (m_isDeletePending && m_runningTasks == 0) {
		Delete();
	}
}

bool CPartFile::CreatePartFile()
{
	UseMetFile(FindFreePartMet(CPreferences::TempDir));
	AddTagUnique(CTagString(TAG_PARTFILENAME, PartDataPath(m_metFile).GetFullName().GetRaw()));
	m_data.SetName(GetFileName().GetPrintable());
	if (!m_data.Create(PartDataPath(m_metFile), GetFileSize(), !CPreferences::AllocateFullFile)) {
		return false;
	}
	if (CPreferences::AllocateFullFile) {
		Allocate();
	}
	m_isHashSetNeeded = !HasHashSet();
	SetActive(m_transfers.IsConnected());
	StoreNow(m_transfers.Now());
	return true;
}

void CPartFile::UseMetFile(const CPath& metFile)
{
	m_metFile = metFile;
	SetFilePath(metFile.GetPath());
	m_blackBox.SetNumber(metFile.GetFullName().RemoveAllExt().GetPrintable());
}

void CPartFile::Allocate()
{
	if (StartTask(std::make_unique<CAllocateFileTask>(PartDataPath(m_metFile), GetFileSize(),
	        GetSpaceToKeepFree(), OnTaskEnd([this](int error) { OnAllocated(error); })))) {
		SetStatus(PartFileStatus::Allocating);
	}
}

void CPartFile::OnAllocated(int error)
{
	SetStatus(PartFileStatus::Empty);
	SavePartFile(); // with the new date of the file
	if (error != 0) {
		AddLogLine(CFormat(_("Disk space preallocation for file '%s' failed: %s")) %
		           GetFileName().GetPrintable() % ErrorText(std::error_code(error, std::generic_category())));
		StopFile();
	}
}

bool CPartFile::LoadPartFile(const CPath& metFile)
{
	const std::optional<PartMet> met = LoadPartMet(metFile);
	if (!met) {
		return false;
	}
	UseMetFile(metFile);
	TakeFrom(*met);
	const CPartData::Opened opened = m_data.Open(PartDataPath(metFile), *met);
	if (opened == CPartData::Opened::Missing) {
		return false;
	}
	m_transferred = met->transferred;
	m_isPaused = m_isStopped = met->isPaused;
	m_isAutoDownPriority = met->downPriority && met->downPriority->isAuto;
	m_downPriority = met->downPriority ? met->downPriority->value : PRIORITY_NORMAL;
	m_category = met->category < m_transfers.preferences.GetCatCount() ? met->category : 0;
	m_activeSeconds = met->activeSeconds;
	m_lastSeenComplete = met->lastSeenComplete;
	const uint64_t completed = GetCompletedSize();
	(completed > m_transferred ? m_savedByCompression : m_lostToCorruption) =
	    std::max(completed, m_transferred) - std::min(completed, m_transferred);
	TakeParts(met->corruptedParts);

	if (opened == CPartData::Opened::Failed) {
		m_isRehashDue = true;
		Fail();
	} else if (opened == CPartData::Opened::MustRehash) {
		HashAll();
	}
	m_isSaveDue = false;
	return true;
}

/// Tells the parts that were proved from those whose check was still to come.
void CPartFile::TakeParts(const std::vector<uint16_t>& corruptParts)
{
	m_isHashSetNeeded = !HasHashSet();
	for (unsigned part = 0; part < GetPartCount(); ++part) {
		const bool isComplete = m_data.GetGaps().IsComplete(part);
		const bool wasCorrupt = std::ranges::find(corruptParts, part) != corruptParts.end();
		if (isComplete && (wasCorrupt || !HasHashSet())) {
			m_uncheckedParts.insert(part);
		} else if (isComplete) {
			SetStatus(PartFileStatus::Ready);
		} else if (wasCorrupt) {
			m_corruptParts.insert(part);
		}
	}
}

void CPartFile::StoreNow(milliseconds now)
{
	m_isSaveDue = false;
	m_lastSave = now;
	PartMet met;
	CKnownFile::StoreIn(met);
	m_data.StoreIn(met);
	met.transferred = m_transferred;
	met.isPaused = m_isPaused && !m_isOutOfSpace;
	met.downPriority = PartMet::Priority{m_downPriority, m_isAutoDownPriority};
	met.category = m_category;
	met.activeSeconds = GetActiveDownloadTime();
	met.lastSeenComplete = m_lastSeenComplete;
	std::set<unsigned> parts = m_corruptParts; // a complete one among them is checked at the next start
	if (HasHashSet()) {
		parts.insert(m_uncheckedParts.begin(), m_uncheckedParts.end());
	}
	met.corruptedParts.assign(parts.begin(), parts.end());
	m_transfers.downloadqueue->GetSaver().Save(m_metFile, met);
}

void CPartFile::Finish()
{
	if (m_isDeletePending) { // its tasks have ended, but their results don't come any more
		m_runningTasks = 0;
		Delete();
		return;
	}
	if (m_storedStatus == PartFileStatus::Completing && !PartDataPath(m_metFile).FileExists()) {
		return; // it is among the complete files, but nobody hears of that any more
	}
	const milliseconds now = m_transfers.Now();
	if (m_storedStatus != PartFileStatus::Completing && m_storedStatus != PartFileStatus::Allocating) {
		Flush(now);
	}
	StoreNow(now);
}

uint64_t CPartFile::GetCompletedSize() const
{
	return GetFileSize() - m_data.GetMissing().GetGapSize();
}

uint32_t CPartFile::BufferReceivedData(uint64_t start, std::span<const uint8_t> bytes,
    const CUpDownClient& sender, std::optional<uint32_t> travelled)
{
	if (m_storedStatus != PartFileStatus::Ready && m_storedStatus != PartFileStatus::Empty) {
		return 0;
	}
	const auto length = static_cast<uint32_t>(bytes.size());
	m_transferred += travelled.value_or(length);
	m_savedByCompression += length - std::min(length, travelled.value_or(length));
	const bool wasFlushDue = m_data.IsFlushDue(m_transfers.Now());
	uint64_t taken = 0;
	for (const ByteRange& range : m_data.Write(start, bytes)) {
		m_blackBox.TransferredData(range.start, range.end, sender.GetUserDest());
		taken += range.GetLength();
	}
	if (!wasFlushDue &&
	    m_data.IsFlushDue(m_transfers.Now())) { // a fast source fills the memory between ticks
		RunOnMainThread([this, life = std::weak_ptr(m_life)] {
			if (!life.expired()) {
				ProcessData(m_transfers.Now());
			}
		});
	}
	return static_cast<uint32_t>(taken);
}

void CPartFile::ProcessData(milliseconds now)
{
	if (m_isDeletePending) {
		return;
	}
	if (m_storedStatus == PartFileStatus::Error && !m_isPaused && m_runningTasks == 0 && now >= m_nextTry) {
		TryAgain();
	}
	const bool isAtWork = m_storedStatus == PartFileStatus::Ready || m_storedStatus == PartFileStatus::Empty;
	const bool isWaiting = m_data.GetMissing().GetGapSize() < m_data.GetGaps().GetGapSize();
	if (isAtWork && isWaiting && (m_data.IsFlushDue(now) || m_isStopped)) {
		Flush(now);
	}
	CheckNextPart();
	if (m_isSaveDue && !IsMoving() && now - m_lastSave > SAVE_PAUSE) {
		StoreNow(now);
	}
}

void CPartFile::Flush(milliseconds now)
{
	const CPartData::Flushed result = m_data.Flush(now);
	for (const unsigned part : m_data.TakeChangedParts()) {
		m_isHashed = false;
		if (m_data.GetGaps().IsComplete(part)) {
			m_uncheckedParts.insert(part);
		} else if (m_corruptParts.contains(part)) {
			m_rescueCandidates.insert(part);
		}
		SavePartFile();
	}
	if (result == CPartData::Flushed::NoSpace && !m_isPaused) {
		AddLogLine(CFormat(_("WARNING: Not enough free disk-space! Pausing file: %s")) %
		               GetFileName().GetPrintable(),
		    LOG_CRITICAL);
		PauseFile(true);
	} else if (result == CPartData::Flushed::Failed) {
		Fail();
	} else if (result == CPartData::Flushed::Done) {
		m_failures = 0;
	}
}

bool CPartFile::ReadData(uint64_t start, std::span<uint8_t> bytes)
{
	for (uint64_t part = start / PARTSIZE; part * PARTSIZE < start + bytes.size(); ++part) {
		if (!HasProvedPart(static_cast<unsigned>(part))) {
			return false;
		}
	}
	return m_data.Read(start, bytes);
}

bool CPartFile::HasProvedPart(unsigned part) const
{
	return m_data.GetGaps().IsComplete(part) && !m_uncheckedParts.contains(part);
}

PartStatus CPartFile::GetPartStatus() const
{
	PartStatus status;
	status.setsize(GetED2KPartCount(), false);
	for (unsigned part = 0; part < status.size(); ++part) {
		status.set(part, HasProvedPart(part));
	}
	return status;
}
