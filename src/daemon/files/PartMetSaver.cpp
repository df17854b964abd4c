#include "daemon/files/PartMetSaver.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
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
#include "libs/platform/ReplaceFile.h"

using std::chrono::milliseconds;

namespace {

/// With less the disk counts as full.
constexpr int64_t MIN_FREE_SPACE = 102'400;

constexpr const char* COPY = ".bak";

/// At the end of the program they write at the same time: the disk takes many files as fast as one.
constexpr std::size_t MAX_HELPERS = 15;
constexpr std::size_t JOBS_PER_HELPER = 10;

/// The data first: the record may only speak of bytes that are there.
std::error_code WriteRecord(const CPath& metFile, std::span<const uint8_t> content)
{
	const int64_t space = metFile.GetPath().GetFreeSpace();
	if (space >= 0 && space < MIN_FREE_SPACE) {
		return std::make_error_code(std::errc::no_space_on_device);
	}
	std::error_code error = FlushPartData(metFile);
	if (!error) {
		error = platform::ReplaceFile(metFile.GetNative(), AsCharacters(content));
	}
	return error
	           ? error
	           : platform::ReplaceShortLivedFile(metFile.AppendExt(COPY).GetNative(), AsCharacters(content));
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
	for (const char* ending : {"", COPY, ".backup", ".seeds"}) {
		RemoveIfThere(CPath(metFile.GetRaw() + ending));
	}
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
	while (Jobs::node_type job = TakeNext(stop)) {
		(void)Do(std::move(job));
	}
}

/// Waits for a job that is due. Nothing when the thread has to end.
CPartMetSaver::Jobs::node_type CPartMetSaver::TakeNext(const std::stop_token& stop)
{
	std::unique_lock lock(m_mutex);
	while (!stop.stop_requested()) {
		const milliseconds now = platform::MonotonicNow();
		milliseconds pause = m_retryPause;
		for (auto job = m_jobs.begin(); job != m_jobs.end(); ++job) {
			if (job->second.due <= now) {
				return m_jobs.extract(job);
			}
			pause = std::min(pause, job->second.due - now);
		}
		m_wakeUp.wait_for(lock, stop, pause, [this] { return m_hasNewJob; });
		m_hasNewJob = false;
	}
	return {};
}

/// False when the disk refused it. The job waits for its next turn then, unless a newer one does.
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
	if (!PartDataPath(metFile).FileExists()) {
		if (metFile.FileExists()) { // else the download was completed meanwhile
			AddLogLine(CFormat(_("ERROR while saving partfile: %s (%s ==> %s)")) % ".part file not found" %
			               name % job.mapped().name,
			    LOG_CONSOLE);
		}
		return true;
	}
	const std::error_code error = WriteRecord(metFile, job.mapped().content);
	if (!PartDataPath(metFile).FileExists()) { // the download was completed meanwhile
		RemoveRecords(metFile);
		return true;
	}
	if (!m_isDiskBad.exchange(static_cast<bool>(error)) && error) { // once for all downloads
		AddLogLine(_("IO failure while saving partfile: ") + ErrorText(error), LOG_CRITICAL_CONSOLE);
	}
	if (!error) {
		return true;
	}
	job.mapped().due = platform::MonotonicNow() + m_retryPause;
	const std::scoped_lock lock(m_mutex);
	m_jobs.insert(std::move(job));
	return false;
}

bool CPartMetSaver::Finish()
{
	m_thread.Stop();
	Jobs jobs = std::exchange(m_jobs, {});
	std::mutex mutex;
	const auto takeOne = [&] {
		const std::scoped_lock lock(mutex);
		return jobs.empty() ? Jobs::node_type() : jobs.extract(jobs.begin());
	};
	std::atomic<bool> isDone = true;
	const auto work = [&] {
		while (Jobs::node_type job = takeOne()) {
			if (!Do(std::move(job))) {
				isDone = false;
			}
		}
	};
	{
		std::array<CVarkThread, MAX_HELPERS> helpers;
		const std::size_t count = std::min(MAX_HELPERS, jobs.size() / JOBS_PER_HELPER);
		for (CVarkThread& helper : std::span(helpers).first(count)) {
			(void)helper.Start([&](const std::stop_token&) { work(); }); // without it the others do more
		}
		work();
	}
	return isDone;
}
