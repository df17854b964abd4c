// The files of a download, and the data on their way there.

#include <algorithm>
#include <ctime>

#include <wx/intl.h>

#include "daemon/files/OwnTags.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/files/PartMetSaver.h"
#include "daemon/files/PartWritingTask.h"
#include "daemon/files/SourceSeeds.h"
#include "daemon/files/StoredDownloads.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "data/Tag.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

/// A file that is arriving changes all the time.
constexpr std::chrono::seconds SAVE_PAUSE{5};

/// An older version has stored it. The number of its category may soon be that of another one.
bool HasOnlyNumber(const PartMet& met)
{
	return met.category != 0 && met.categoryId == 0;
}

} // namespace

std::error_code CPartFile::Begin()
{
	AddTagUnique(CTagInt64(TAG_DOWNLOADSTART, static_cast<uint64_t>(std::time(nullptr))));
	m_work = Work::Create;
	m_data.SetName(GetFileName().GetPrintable());
	m_data.Begin(GetFileSize());
	m_parts.Init({});
	SetFilePath(CPreferences::TempDir);
	SetActive(m_transfers.IsConnected());
	m_isSaveDue = false;
	return m_transfers.downloadqueue->promised.Keep(MakeRecord());
}

void CPartFile::UseMetFile(const CPath& metFile)
{
	m_metFile = metFile;
	SetFilePath(metFile.GetPath());
	m_parts.SetNumber(metFile.GetFullName().RemoveAllExt().GetPrintable());
	m_transfers.downloadqueue->partMetNumbers->Take(metFile);
}

void CPartFile::Load(const StoredDownload& stored)
{
	const bool isKnown = m_data.GoOnWith(PartDataPath(stored.metFile), stored.met, stored.data);
	UseMetFile(stored.metFile);
	TakeRecord(stored.met);
	m_work = isKnown ? Work::Collect : Work::Rehash;
	m_nextTry.reset();
	if (!isKnown) {
		m_parts.DoubtAll(); // the next start can't see any more that somebody has changed it
	}
	if (stored.data.state == FoundPartData::State::Failed) {
		Fail();
	}
	m_isSaveDue = HasOnlyNumber(stored.met);
}

void CPartFile::LoadWithoutFiles(const PartMet& met)
{
	m_work = Work::Create;
	m_data.SetName(met.name);
	m_data.Begin(met.size);
	SetFilePath(CPreferences::TempDir);
	TakeRecord(met);
	m_isSaveDue = HasOnlyNumber(met);
}

bool CPartFile::TakeStored(const StoredDownload& stored)
{
	if (m_work != Work::Create || m_isTaskRunning || IsDeletePending()) {
		return false;
	}
	const PartMet wanted = MakeRecord();
	Load(stored);
	if (GetCompletedSize() == 0) { // the user may have changed something since
		TakeRecord(wanted);
		SavePartFile();
	}
	m_transfers.downloadqueue->OnFilesCreated(*this);
	return true;
}

void CPartFile::TakeRecord(const PartMet& met)
{
	TakeFrom(met);
	m_transferred = met.transferred;
	m_wish = met.isPaused ? Wish::Stop : Wish::Run;
	m_isAutoDownPriority = met.downPriority && met.downPriority->isAuto;
	m_downPriority = met.downPriority ? met.downPriority->value : PRIORITY_NORMAL;
	m_category =
	    static_cast<uint8_t>(m_transfers.preferences.FindStoredCategory(met.categoryId, met.category));
	m_isAutoSwapA4AF = met.isAutoSwap;
	m_activeSeconds = met.activeSeconds;
	m_lastSeenComplete = met.lastSeenComplete;
	m_parts.Init(met.corruptedParts);
	const uint64_t completed = GetCompletedSize();
	m_savedByCompression = completed - std::min(completed, m_transferred);
	m_parts.SetLostBytes(m_transferred - std::min(completed, m_transferred));
}

PartMet CPartFile::MakeRecord() const
{
	PartMet met;
	CKnownFile::StoreIn(met);
	m_data.StoreIn(met);
	met.transferred = m_transferred;
	met.isPaused = m_wish > Wish::WaitForSpace;
	met.downPriority = PartMet::Priority{m_downPriority, m_isAutoDownPriority};
	met.category = m_category;
	met.categoryId = m_transfers.preferences.GetCategory(m_category).id;
	met.isAutoSwap = m_isAutoSwapA4AF;
	met.activeSeconds = GetActiveDownloadTime();
	met.lastSeenComplete = m_lastSeenComplete;
	met.corruptedParts = m_parts.GetDoubtful();
	return met;
}

void CPartFile::SaveUserChange()
{
	m_isSaveDue = m_isSaveUrgent = true;
	m_transfers.downloadqueue->SetBusy(*this);
}

void CPartFile::StoreNow(milliseconds now)
{
	m_lastSave = now;
	m_isSaveUrgent = false;
	if (m_metFile.IsOk()) {
		m_isSaveDue = false;
		m_transfers.downloadqueue->GetSaver(m_metFile.GetPath()).Save(m_metFile, MakeRecord());
	} else {
		m_isSaveDue = static_cast<bool>(m_transfers.downloadqueue->promised.Keep(MakeRecord()));
		m_isPromiseNewer = m_isTaskRunning; // it may be making the files, with an older record
	}
}

bool CPartFile::FinishWithoutDisk()
{
	if (IsDeletePending()) { // its task has ended, but the result doesn't come any more
		RemoveFiles();
		return true;
	}
	if (!m_metFile.IsOk()) { // its disk has not taken it yet
		StoreNow(m_transfers.Now());
		return true;
	}
	return m_work == Work::Move && m_isTaskRunning; // nobody hears any more how far it has come
}

bool CPartFile::HasUnsaved() const
{
	return m_isSaveDue || m_data.GetGaps().GetGapSize() > m_data.GetMissing().GetGapSize();
}

void CPartFile::Finish(std::unique_lock<std::mutex>& turn)
{
	const auto waitFor = [&turn](auto work) {
		turn.unlock();
		auto result = work();
		turn.lock();
		return result;
	};
	const milliseconds now = m_transfers.Now();
	if (m_work == Work::Collect) { // also what a task has written, when nobody has heard of that any more
		const PartWrite write = m_data.BeginToWrite(now);
		m_parts.OnWritten(m_data.OnWritten(waitFor([&write] { return WriteToDisk(write); })));
	}
	StoreNow(now);
	const wxString name = GetFileName().GetPrintable();
	const unsigned count = waitFor(
	    [&] { return SaveSourceSeeds(m_metFile, name, m_rememberedSources.GetAll(), std::time(nullptr)); });
	if (count > 0) {
		AddLogLine(CFormat(wxPLURAL("Saved %i source seed for partfile: %s (%s)",
		               "Saved %i source seeds for partfile: %s (%s)", count)) %
		           count % m_metFile.GetPrintable() % name);
	}
}

uint64_t CPartFile::GetCompletedSize() const
{
	return GetFileSize() - m_data.GetMissing().GetGapSize();
}

uint32_t CPartFile::BufferReceivedData(
    uint64_t start, std::span<const uint8_t> bytes, const CUpDownClient& sender, uint32_t travelled)
{
	m_transfers.downloadqueue->SetBusy(*this);
	const auto length = static_cast<uint32_t>(bytes.size());
	m_transferred += travelled;
	m_savedByCompression += length - std::min(length, travelled);
	uint64_t taken = 0;
	for (const ByteRange& range : m_data.Take(start, bytes)) {
		m_parts.OnReceived(
		    range, sender.GetUserDest(), range.GetLength() * std::min(travelled, length) / length);
		taken += range.GetLength();
	}
	if (taken > 0 && sender.GetCredits() != nullptr) {
		m_senderCredits[sender.GetUserDest()] = sender.GetCredits();
	}
	WriteIfDue(); // a fast source fills the memory between ticks
	return static_cast<uint32_t>(taken);
}

void CPartFile::ProcessData(milliseconds now)
{
	if (IsDeletePending()) {
		return; // its task is still at work
	}
	if (IsDiskBehind()) {
		CancelTransfers(); // they begin again when the disk has taken it
	}
	GoOn();
	if (m_isSaveDue && !IsMoving() && (m_isSaveUrgent || now - m_lastSave > SAVE_PAUSE)) {
		StoreNow(now);
		m_rememberedSources.StoreSenders(now);
	}
}
