// What the user does with a download, and how it shows him where it stands.

#include "daemon/transfers/downloads/PartFile.h"

#include <algorithm>
#include <array>
#include <utility>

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
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

// How long a download that is paused or has failed keeps its sources.
constexpr std::chrono::hours PURGE_DELAY{1};

} // namespace

// With automatic priority it starts high, as it has no sources yet and so counts as rare.
CPartFile::CPartFile(CTransfers& transfers)
    : m_transfers(transfers), m_downPriority(CPreferences::DAPPref ? PRIORITY_HIGH : PRIORITY_NORMAL),
      m_isAutoDownPriority(CPreferences::DAPPref), m_inactiveSince(transfers.Now())
{
}

CPartFile::~CPartFile() = default;

PartFileStatus CPartFile::GetStatus() const
{
	// The order of the checks decides what is shown. A failure hides the work, but a pause hides
	// the failure. Completion goes on during a pause, so it is asked for before the pause. The
	// comparisons rely on the order of the values of Work.
	const bool hasFailed = m_nextTry || m_work == Work::LookForObstacle;
	if (hasFailed && !IsPaused()) { // else it isn't tried again
		return PartFileStatus::Error;
	}
	if (!hasFailed && m_work >= Work::HashAll) {
		return m_work == Work::Nothing ? PartFileStatus::Complete : PartFileStatus::Completing;
	}
	if (IsPaused()) {
		return m_wish == Wish::WaitForSpace ? PartFileStatus::Insufficient : PartFileStatus::Paused;
	}
	if (m_work != Work::Collect) {
		return m_work <= Work::Allocate ? PartFileStatus::Allocating : PartFileStatus::WaitingForHash;
	}
	return m_parts.HasProved() ? PartFileStatus::Ready : PartFileStatus::Empty;
}

bool CPartFile::IsDiskBehind() const
{
	return m_data.IsBehind(m_transfers.Now(), m_transfers.downloadqueue->GetBusyCount());
}

// Starts or stops the clock of active time. Repeated calls with the same value change nothing.
void CPartFile::SetActive(bool isConnected)
{
	if (isConnected && !m_activeSince) {
		m_activeSince = m_transfers.Now();
	} else if (!isConnected && m_activeSince) {
		// Added up before the start is cleared, or the span that ends now would be lost: 100
		// stored seconds and 30.9 running ones become 130.
		m_activeSeconds = GetActiveDownloadTime();
		m_activeSince.reset();
	}
}

uint32_t CPartFile::GetActiveDownloadTime() const
{
	const milliseconds running = m_activeSince ? m_transfers.Now() - *m_activeSince : milliseconds(0);
	return m_activeSeconds + static_cast<uint32_t>(running / std::chrono::seconds(1));
}

/// It asks nobody any more, and takes no data.
void CPartFile::Halt(Wish wish)
{
	SetActive(false);
	// A file that is being moved keeps its wish. Its clock has stopped all the same.
	if (IsMoving()) {
		return;
	}
	m_transfers.downloadqueue->kadSearches.Forget(*this);
	m_inactiveSince = m_transfers.Now();
	m_wish = wish;
	CancelTransfers();
	SaveUserChange();
}

void CPartFile::PauseFile()
{
	// The stronger wish wins, so a pause doesn't turn a stopped download into a paused one. This
	// relies on the order of the values of Wish.
	Halt(std::max(m_wish, Wish::Pause));
}

void CPartFile::OnFreeSpace(int64_t room)
{
	m_isDiskFull = room < 0;
	const uint64_t waiting = m_data.GetGaps().GetGapSize() - m_data.GetMissing().GetGapSize();
	// A download that the user has paused isn't touched: with WaitForSpace as its wish it would
	// later run without being asked.
	if (m_isDiskFull && m_wish == Wish::Run && m_work < Work::HashAll && !m_nextTry) {
		// It halts when room is below zero but goes on only with room for all it still needs. With
		// 500 MB needed and 10 MB waiting, that is more than 510 MB, so it doesn't flip at the
		// edge.
		Halt(Wish::WaitForSpace);
	} else if (IsWaitingForSpace() && room > static_cast<int64_t>(m_data.GetNeededSpace() + waiting)) {
		Run();
	}
}

// Unlike a pause, this gives up the sources at once, even when Halt has returned early.
void CPartFile::StopFile()
{
	Halt(std::max(m_wish, Wish::Stop));
	RemoveAllSources();
}

bool CPartFile::ResumeFile()
{
	if (IsMoving() || IsDeletePending()) {
		return true;
	}
	// The one case of false: it would halt again at once for lack of space.
	if (IsWaitingForSpace() && m_isDiskFull) {
		return false;
	}
	m_failures = 0; // only the user's wish makes them undone
	Run();
	return true;
}

void CPartFile::Run()
{
	m_wish = Wish::Run;
	m_rate = 0;
	m_transfers.downloadqueue->linkSources.TryAgainSoon();
	SetActive(m_transfers.IsConnected());
	SaveUserChange();
	// A planned new try is brought forward, so the user needn't wait for it.
	if (m_nextTry) {
		m_nextTry = m_transfers.Now();
	}
}

void CPartFile::ProcessInactive(milliseconds now, bool isFullPass)
{
	const bool isFull = IsWaitingForSpace(); // it has to go on by itself
	const bool isInactive = m_nextTry || (IsPaused() && m_work < Work::HashAll);
	// A stopped download has given up its sources already. For the others the clock starts again,
	// so that one that waits for space is purged once in an hour at most.
	if (isInactive && !IsStopped() && now - m_inactiveSince > PURGE_DELAY) {
		m_inactiveSince = now;
		// StopFile would replace the wish to wait for space, and the download would no longer go
		// on by itself.
		isFull ? RemoveAllSources() : StopFile();
	} else if (isFullPass && isInactive) {
		LendSources();
	}
}

// A complete file just leaves the list of downloads. Asking again for one that is being deleted
// pushes its pending work on.
void CPartFile::Delete()
{
	if (!IsPartFile()) {
		m_transfers.downloadqueue->ClearCompletedDownload(*this);
		return;
	}
	if (IsDeletePending()) {
		GoOn();
		return;
	}
	m_transfers.canceledfiles->Add(GetFileHash()); // now: its disk may hang until the program is killed
	End();
}

bool CPartFile::EndAsShared()
{
	// From HashAll on it is finishing by itself, so it is let through to its end.
	if (m_work >= Work::HashAll || IsDeletePending()) {
		return false;
	}
	AddLogLine(CFormat(_("'%s' is among the shared files already: its download is done.")) %
	               GetFileName().GetPrintable(),
	    LOG_CRITICAL);
	End();
	return true;
}

/// Nobody gets anything of it any more, and its files go as soon as no task is at work on them.
void CPartFile::End()
{
	AddLogLine(CFormat(_("Deleting file: %s")) % GetFileName().GetPrintable());
	StopFile();
	m_wish = Wish::Delete;
	*m_isDeleted = true;
	m_transfers.uploadqueue->SuspendUpload(GetFileHash());
	m_transfers.sharedfiles->RemoveFile(*this);
	if (!m_metFile.IsOk()) {
		m_transfers.downloadqueue->promised.Forget(GetFileHash());
	}
	GoOn();
}

void CPartFile::RemoveFiles()
{
	CDownloadQueue& queue = *m_transfers.downloadqueue;
	// This comes first, so a second call finds nothing in the queue and touches no files.
	if (!queue.RemoveFile(*this)) {
		return; // its place may be another one's by now
	}
	const CMD4Hash& hash = GetFileHash();
	RemoveAllSources();                          // some may have come while it waited for its task
	m_transfers.sharedfiles->RemoveFile(*this);  // peers may have asked for it meanwhile
	m_transfers.uploadqueue->ResumeUpload(hash); // another download of it may come one day
	if (m_metFile.IsOk()) {
		// The files are handed over for removal before their number is released, so that a new
		// download can't get the number first.
		queue.GetSaver(m_metFile.GetPath()).RemoveFiles(m_metFile);
		queue.partMetNumbers->Release(m_metFile);
	}
	m_transfers.servers.searchlist->results.UpdateSearchFileByHash(hash);
}

void CPartFile::SetCategory(uint8_t category)
{
	const uint8_t known = category < m_transfers.preferences.GetCatCount() ? category : 0;
	// The same category again changes nothing, so a priority that the user has chosen since is
	// kept.
	if (std::exchange(m_category, known) == known) {
		return;
	}
	SaveUserChange();
	constexpr std::array PRIORITIES{PRIORITY_LOW, PRIORITY_NORMAL, PRIORITY_HIGH, PRIORITY_AUTO};
	const uint8_t choice = known == 0 ? uint8_t{0} : m_transfers.preferences.GetCategory(known).priority;
	// The choice counts from 1, and 0 leaves the priority alone: 3 becomes index 2, which is
	// PRIORITY_HIGH.
	if (choice > 0 && choice <= PRIORITIES.size()) {
		SetDownPriority(PRIORITIES.at(choice - 1U));
	}
}

void CPartFile::OnCategoryRemoved(uint8_t category)
{
	// The later categories move up by one. When 2 is removed, 2 becomes 0, 3 becomes 2, and 1
	// stays.
	if (m_category >= category && category > 0) {
		m_category = m_category == category ? uint8_t{0} : static_cast<uint8_t>(m_category - 1);
		SavePartFile();
	}
}

void CPartFile::SetDownPriority(FilePriority priority)
{
	// Automatic is kept as a flag of its own, so m_downPriority holds a real level that can be
	// compared.
	m_isAutoDownPriority = priority == PRIORITY_AUTO;
	if (m_isAutoDownPriority) {
		UpdateAutoDownPriority();
	} else {
		m_downPriority = priority;
	}
	SaveUserChange();
}

void CPartFile::SetAutoSwapA4AF(bool on)
{
	m_isAutoSwapA4AF = on;
	SaveUserChange();
}

/// Files with few sources come first.
void CPartFile::UpdateAutoDownPriority()
{
	if (m_isAutoDownPriority) {
		const SourceThresholds& thresholds = m_transfers.downloadqueue->GetSourceThresholds();
		// With thresholds of 10 and 50, 10 sources give high, 11 to 49 normal, and 50 low.
		m_downPriority = GetSourceCount() <= thresholds.rare    ? PRIORITY_HIGH
		                 : GetSourceCount() < thresholds.common ? PRIORITY_NORMAL
		                                                        : PRIORITY_LOW;
	}
}

void CPartFile::SetFileName(const CPath& name)
{
	// The keywords come from the name, so they are removed while the old one is still set. Another
	// file with this hash may be the shared one, and its keywords must stay.
	if (m_transfers.sharedfiles && m_transfers.sharedfiles->GetFileByID(GetFileHash()) == this) {
		m_transfers.sharedfiles->RemoveKeywords(*this);
	}
	// A link may have a name of any length, and one that fills a dialog with lines of its own.
	const CPath usable(FitFileName(OneLine(name.GetRaw())));
	CKnownFile::SetFileName(usable);
	m_data.SetName(usable.GetPrintable());
	SaveUserChange();
}
