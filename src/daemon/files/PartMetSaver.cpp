#include "daemon/files/PartMetSaver.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <deque>
#include <filesystem>
#include <optional>
#include <span>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "libs/common/Bytes.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"
#include "libs/platform/Disk.h"
#include "libs/platform/ReplaceFile.h"

using std::chrono::milliseconds;

namespace {

/// So many records are written together: the disk is waited for once, not for each.
constexpr std::ptrdiff_t MANY = 100;

/// Does the work for each number below `count`. The disk takes many files as fast as one.
template <typename Function>
void DoAtTheSameTime(std::size_t count, Function work)
{
	constexpr std::size_t MAX_HELPERS = 15;
	constexpr std::size_t JOBS_PER_HELPER = 10;
	std::atomic<std::size_t> next = 0;
	const auto doTheRest = [&] {
		for (std::size_t i = next++; i < count; i = next++) {
			work(i);
		}
	};
	std::array<CVarkThread, MAX_HELPERS> helpers;
	for (CVarkThread& helper : std::span(helpers).first(std::min(MAX_HELPERS, count / JOBS_PER_HELPER))) {
		(void)helper.Start([&](const std::stop_token&) { doTheRest(); }); // without it the others do more
	}
	doTheRest();
}

/// It was written when all bytes were on the disk that it speaks of.
bool IsStored(const CPath& metFile, std::span<const uint8_t> record)
{
	return platform::HasContent(metFile.GetNative(), AsCharacters(record));
}

void RemoveIfThere(const CPath& file)
{
	std::error_code error;
	if (std::filesystem::remove(file.GetNative(), error)) {
		LOG_DEBUG(LogCategory::PartFile, "\tRemoved " + file.GetFullName().GetPrintable());
	} else if (error) {
		AddLogLine(
		    LogCategory::PartFile, CFormat("Failed to delete '%s'") % file.GetPrintable(), LOG_CRITICAL);
	}
}

void RemoveRecords(const CPath& metFile)
{
	ForgetCopy(metFile);
	std::ranges::for_each(GetRecordFiles(metFile), RemoveIfThere);
}

} // namespace

CPartMetSaver::CPartMetSaver(milliseconds retryPause) : m_retryPause(retryPause) {}

CPartMetSaver::~CPartMetSaver()
{
	Finish();
}

void CPartMetSaver::Save(const CPath& metFile, const PartMet& met)
{
	Add(metFile, {WritePartMet(met), met.name});
}

bool CPartMetSaver::IsAtWorkOn(const CPath& metFile)
{
	const std::scoped_lock lock(m_mutex);
	const auto job = m_jobs.find(metFile); // one that was refused has time
	const bool isDue = job != m_jobs.end() && job->second.due <= platform::MonotonicNow();
	return m_thread.IsRunning() && (isDue || m_atWork.contains(metFile));
}

bool CPartMetSaver::HasRecords()
{
	const std::scoped_lock lock(m_mutex);
	return m_isWriting ||
	       std::ranges::any_of(m_jobs, [](const auto& job) { return !job.second.content.empty(); });
}

void CPartMetSaver::RemoveFiles(const CPath& metFile)
{
	Add(metFile, {});
}

void CPartMetSaver::Add(const CPath& metFile, Job job)
{
	{
		const std::scoped_lock lock(m_mutex);
		m_jobs.insert_or_assign(metFile, std::move(job));
		m_hasNewJob = true;
	}
	m_wakeUp.notify_one();
	if (!m_thread.IsRunning()) {
		// Without a thread Finish does the work.
		(void)m_thread.Start([this](const std::stop_token& stop) { Work(stop); });
	}
}

void CPartMetSaver::Work(const std::stop_token& stop)
{
	for (Jobs jobs = TakeNext(stop); !jobs.empty(); jobs = TakeNext(stop)) {
		(void)Do(std::move(jobs));
	}
}

/// Waits for a job that is due, and takes all that are when there are many. None when the thread has to end.
CPartMetSaver::Jobs CPartMetSaver::TakeNext(const std::stop_token& stop)
{
	std::unique_lock lock(m_mutex);
	m_atWork.clear();
	m_isWriting = false;
	while (!stop.stop_requested()) {
		const milliseconds now = platform::MonotonicNow();
		const auto isDue = [now](const auto& job) { return job.second.due <= now; };
		const bool areMany = std::ranges::count_if(m_jobs, isDue) > MANY;
		milliseconds pause = m_retryPause;
		Jobs taken;
		for (auto next = m_jobs.begin(); next != m_jobs.end() && (taken.empty() || areMany);) {
			const auto job = next++;
			if (isDue(*job)) {
				m_atWork.insert(job->first);
				m_isWriting |= !job->second.content.empty();
				taken.insert(m_jobs.extract(job));
			} else {
				pause = std::min(pause, job->second.due - now);
			}
		}
		if (!taken.empty()) {
			return taken;
		}
		m_wakeUp.wait_for(lock, stop, pause, [this] { return m_hasNewJob; });
		m_hasNewJob = false;
	}
	return {};
}

/// False when the disk refused it.
bool CPartMetSaver::Do(Jobs::node_type job)
{
	const CPath& metFile = job.key();
	const wxString name = metFile.GetFullName().GetPrintable();
	if (job.mapped().content.empty()) {
		EndPartMet(metFile);
		RemoveIfThere(PartDataPath(metFile));
		RemoveRecords(metFile);
		return true;
	}
	if (!metFile.GetPath().DirExists()) { // its disk is away
		return TryLater(std::move(job), std::make_error_code(std::errc::no_such_file_or_directory));
	}
	if (!PartDataPath(metFile).FileExists()) {
		if (metFile.FileExists()) { // else the download was completed meanwhile
			AddLogLine(CFormat(_("ERROR while saving partfile: %s (%s ==> %s)")) % ".part file not found" %
			           name % job.mapped().name);
		}
		return true;
	}
	if (IsStored(metFile, job.mapped().content)) {
		return true;
	}
	const std::error_code error = StorePartMet(metFile, job.mapped().content);
	if (!PartDataPath(metFile).FileExists()) { // the download was completed meanwhile
		RemoveRecords(metFile);
		return true;
	}
	if (error) {
		return TryLater(std::move(job), error);
	}
	const std::scoped_lock lock(m_mutex);
	m_badFolders.erase(metFile.GetPath());
	return true;
}

/// The job waits for its next turn, unless a newer one does.
/// @return false
bool CPartMetSaver::TryLater(Jobs::node_type job, const std::error_code& error)
{
	const CPath metFile = job.key();
	job.mapped().due = platform::MonotonicNow() + m_retryPause;
	std::unique_lock lock(m_mutex);
	m_jobs.insert(std::move(job));
	const bool isNews = m_badFolders.insert(metFile.GetPath()).second;
	lock.unlock();
	if (isNews) { // once for all downloads there
		AddLogLine(
		    _("IO failure while saving partfile: ") + metFile.GetPrintable() + " (" + ErrorText(error) + ")",
		    LOG_CRITICAL_CONSOLE);
	}
	return false;
}

bool CPartMetSaver::Finish()
{
	m_thread.Stop();
	return Do(std::exchange(m_jobs, {}));
}

/// False when the disk refused any of them.
bool CPartMetSaver::Do(Jobs jobs)
{
	if (std::ssize(jobs) > MANY) {
		WriteTogether(jobs);
	}
	std::vector<Jobs::node_type> rest;
	while (!jobs.empty()) {
		rest.push_back(jobs.extract(jobs.begin()));
	}
	std::atomic<bool> isDone = true;
	DoAtTheSameTime(rest.size(), [&](std::size_t i) {
		if (!Do(std::move(rest[i]))) {
			isDone = false;
		}
	});
	return isDone;
}

/// One of thousands that are written together.
struct CPartMetSaver::Record {
	/// Writes it beside the old one, unless that is the same or nobody needs it.
	void Write();
	/// Puts it in the place of the old one. The disk has taken it.
	void Commit();

	Jobs::iterator job;
	std::optional<platform::Replacement> file{}; ///< what was written
	bool isStored = false;
};

void CPartMetSaver::Record::Write()
{
	const auto& [metFile, what] = *job;
	if (what.content.empty()) {
		return;
	}
	isStored = IsStored(metFile, what.content);
	if (isStored || !PartDataPath(metFile).FileExists() || !HasRoomForPartMet(metFile)) {
		return;
	}
	file.emplace(metFile.GetNative());
	if (file->Open(platform::ACCESS_PRIVATE) || file->Write(what.content.data(), what.content.size()) ||
	    file->Close()) {
		file.reset();
	}
}

void CPartMetSaver::Record::Commit()
{
	if (!file || file->CommitShortLived()) {
		return;
	}
	isStored = true;
	const auto& [metFile, what] = *job;
	if (const CPath copy = PartMetCopyPath(metFile); !copy.FileExists()) {
		(void)platform::ReplaceShortLivedFile(copy.GetNative(), AsCharacters(what.content));
	}
	if (!PartDataPath(metFile).FileExists()) { // the download was completed meanwhile
		RemoveRecords(metFile);
	}
}

/// Waits for the disk once for thousands of records, not for each. An older copy of a record stays as it is.
/// What could not be done remains among the jobs.
void CPartMetSaver::WriteTogether(Jobs& jobs)
{
	const std::string folder = jobs.begin()->first.GetPath().GetNative();
	std::deque<Record> records;
	for (auto job = jobs.begin(); job != jobs.end(); ++job) {
		records.emplace_back(job);
	}
	DoAtTheSameTime(records.size(), [&](std::size_t i) { records[i].Write(); });
	if (std::ranges::any_of(records, [](const Record& record) { return record.file.has_value(); })) {
		if (platform::FlushFileSystem(folder)) {
			return;
		}
		DoAtTheSameTime(records.size(), [&](std::size_t i) { records[i].Commit(); });
		if (platform::FlushFileSystem(folder)) {
			return;
		}
	}
	for (const Record& record : records) {
		if (record.isStored) {
			jobs.erase(record.job);
		}
	}
}
