// What the user does with a download, and how it shows him where it stands.

#include "daemon/transfers/downloads/PartFile.h"

#include <algorithm>

#include <wx/intl.h>

#include "daemon/files/CanceledFileList.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/files/PartMetSaver.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

constexpr std::chrono::hours PURGE_DELAY{1};

} // namespace

CPartFile::CPartFile(CTransfers& transfers)
    : m_transfers(transfers), m_downPriority(CPreferences::DAPPref ? PRIORITY_HIGH : PRIORITY_NORMAL),
      m_isAutoDownPriority(CPreferences::DAPPref), m_inactiveSince(transfers.Now())
{
}

CPartFile::~CPartFile() = default;

PartFileStatus CPartFile::GetStatus(bool storedOnly) const
{
	const bool isAtEnd = m_storedStatus == PartFileStatus::Error ||
	                     m_storedStatus == PartFileStatus::Completing ||
	                     m_storedStatus == PartFileStatus::Complete;
	if (storedOnly || isAtEnd || !(m_isPaused || m_isOutOfSpace)) {
		return m_storedStatus;
	}
	return m_isOutOfSpace ? PartFileStatus::Insufficient : PartFileStatus::Paused;
}

bool CPartFile::IsReadyForData() const
{
	const PartFileStatus status = GetStatus();
	return !m_isStopped && (status == PartFileStatus::Ready || status == PartFileStatus::Empty);
}

bool CPartFile::IsMoving() const
{
	return m_storedStatus == PartFileStatus::Complete ||
	       (m_storedStatus == PartFileStatus::Completing && m_isHashed);
}

void CPartFile::SetActive(bool isConnected)
{
	const milliseconds now = m_transfers.Now();
	if (isConnected && !m_activeSince) {
		m_activeSince = now;
	} else if (!isConnected && m_activeSince) {
		m_activeSeconds = GetActiveDownloadTime();
		m_activeSince.reset();
	}
}

uint32_t CPartFile::GetActiveDownloadTime() const
{
	const milliseconds running = m_activeSince ? m_transfers.Now() - *m_activeSince : milliseconds(0);
	return m_activeSeconds + static_cast<uint32_t>(running / std::chrono::seconds(1));
}

void CPartFile::PauseFile(bool outOfSpace)
{
	SetActive(false);
	if (IsMoving()) {
		return;
	}
	m_transfers.downloadqueue->ForgetKadSearches(*this);
	m_inactiveSince = m_transfers.Now();
	CancelTransfers();
	m_isPaused = true;
	m_isOutOfSpace = outOfSpace && !m_isStopped; // a stopped one stays so when there is room again
	SavePartFile();
}

void CPartFile::StopFile()
{
	m_isStopped = true;
	PauseFile();
	RemoveAllSources();
}

bool CPartFile::ResumeFile()
{
	if (IsMoving() || m_isDeletePending) {
		return true;
	}
	if (m_isOutOfSpace && !m_data.CheckFreeDiskSpace(0)) {
		return false;
	}
	m_isPaused = false;
	m_isStopped = false;
	m_isOutOfSpace = false;
	m_rate = 0;
	SetActive(m_transfers.IsConnected());
	SavePartFile();
	m_failures = 0;
	m_nextTry = m_transfers.Now(); // after an error
	return true;
}

void CPartFile::Fail()
{
	constexpr std::chrono::minutes FIRST_RETRY{1};
	constexpr unsigned MOST_DOUBLINGS = 4;
	SetStatus(PartFileStatus::Error);
	CancelTransfers();
	m_inactiveSince = m_transfers.Now();
	m_nextTry = m_inactiveSince + FIRST_RETRY * (1 << std::min(m_failures++, MOST_DOUBLINGS));
}

/// After an error of the disk, which may be over.
void CPartFile::TryAgain()
{
	if (m_isHashed && m_data.GetGaps().size() == 0) { // only the last step failed
		CompleteFile(true);
	} else if (m_isRehashDue) {
		HashAll();
	} else {
		SetStatus(PartFileStatus::Empty);
		BecomeReady();
		CheckNextPart();
	}
}

void CPartFile::PurgeInactiveSources(milliseconds now)
{
	const PartFileStatus status = GetStatus();
	const bool isFull = status == PartFileStatus::Insufficient; // it has to go on by itself
	const bool isInactive = isFull || status == PartFileStatus::Error || status == PartFileStatus::Paused;
	if (isInactive && !m_isStopped && now - m_inactiveSince > PURGE_DELAY) {
		m_inactiveSince = now;
		isFull ? RemoveAllSources() : StopFile();
	}
	m_data.ReleaseWhenIdle();
}

void CPartFile::Delete()
{
	CDownloadQueue& queue = *m_transfers.downloadqueue;
	if (m_storedStatus == PartFileStatus::Complete) {
		queue.ClearCompletedDownload(*this);
		return;
	}
	if (!m_isDeletePending) {
		AddLogLine(CFormat(_("Deleting file: %s")) % GetFileName().GetPrintable());
		m_isDeletePending = true;
		StopFile();
		m_transfers.uploadqueue->SuspendUpload(GetFileHash());
		m_transfers.sharedfiles->RemoveFile(*this);
	}
	if (m_runningTasks > 0) {
		return; // comes back when they have ended
	}
	m_transfers.sharedfiles->RemoveFile(*this); // peers may have asked for it meanwhile
	const CMD4Hash hash = GetFileHash();
	m_transfers.uploadqueue->ResumeUpload(hash); // another download of it may come one day
	m_data.Close();
	queue.GetSaver().RemoveFiles(m_metFile);
	if (m_transfers.canceledfiles->Add(hash)) {
		m_transfers.canceledfiles->Save();
	}
	CTransfers& transfers = m_transfers;
	queue.RemoveFile(*this); // and with it this object
	transfers.servers.searchlist->UpdateSearchFileByHash(hash);
}

void CPartFile::SetCategory(uint8_t category)
{
	m_category = category < m_transfers.preferences.GetCatCount() ? category : 0;
	SavePartFile();
}

void CPartFile::OnCategoryRemoved(uint8_t category)
{
	if (m_category == category) {
		SetCategory(0);
	} else if (m_category > category) {
		SetCategory(m_category - 1);
	}
}

void CPartFile::SetDownPriority(FilePriority priority)
{
	m_isAutoDownPriority = priority == PRIORITY_AUTO;
	if (m_isAutoDownPriority) {
		UpdateAutoDownPriority();
	} else {
		m_downPriority = priority;
	}
	SavePartFile();
}

/// Files with few sources come first.
void CPartFile::UpdateAutoDownPriority()
{
	if (m_isAutoDownPriority) {
		const SourceThresholds& thresholds = m_transfers.downloadqueue->GetSourceThresholds();
		m_downPriority = GetSourceCount() <= thresholds.rare    ? PRIORITY_HIGH
		                 : GetSourceCount() < thresholds.common ? PRIORITY_NORMAL
		                                                        : PRIORITY_LOW;
	}
}

void CPartFile::SetFileName(const CPath& name)
{
	if (m_transfers.sharedfiles && m_transfers.sharedfiles->GetFileByID(GetFileHash()) == this) {
		m_transfers.sharedfiles->RemoveKeywords(*this);
	}
	CKnownFile::SetFileName(name);
	m_data.SetName(name.GetPrintable());
	SavePartFile();
}
