#include "daemon/runtime/ThreadScheduler.h"

#include <algorithm>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>
#include <set>
#include <string_view>
#include <utility>

#include "app/Guard.h"
#include "app/VarkThread.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/System.h"

namespace {

wxString NameOf(const CThreadTask& task)
{
	return task.GetType() + " - " + task.GetDesc();
}

/// The place of a waiting task: by falling priority, then by the order of arrival.
struct Place {
	int priority;
	uint64_t number;

	bool operator<(const Place& other) const
	{
		return priority != other.priority ? priority > other.priority : number < other.number;
	}
};

/// The tasks of one type, and the threads that work on them.
struct Lane {
	std::map<Place, std::unique_ptr<CThreadTask>> queue;
	std::set<std::wstring_view> known; ///< the descriptions of all waiting and running tasks, which own them
	unsigned maxThreads = 1;
	unsigned threads = 0; ///< without those that have decided to end
	unsigned open = 0;    ///< tasks whose result isn't there yet
};

class Scheduler {
public:
	bool AddTask(std::unique_ptr<CThreadTask> task);
	void Start();
	void TryAgain();
	bool Terminate(std::chrono::milliseconds patience);

private:
	void ForgetEndedThreads();
	void StartThreads();
	void StartThreads(const wxString& type, Lane& lane);
	void Entry(const wxString& type, const std::stop_token& stop);
	std::unique_ptr<CThreadTask> TakeNext(const wxString& type, const std::stop_token& stop);
	void Forget(const CThreadTask& task);
	bool IsLast(const wxString& type);

	std::mutex m_mutex; ///< guards all below; never held while a task runs
	std::map<wxString, Lane> m_lanes;
	std::condition_variable m_threadEnded;
	uint64_t m_nextNumber = 0;
	bool m_running = false;
	bool m_hasFailed = false; ///< to start the last thread; this is told once
	bool m_terminated = false;
	std::list<CVarkThread> m_threads; ///< last, as they use the others until they have ended
};

bool Scheduler::AddTask(std::unique_ptr<CThreadTask> task)
{
	const std::scoped_lock lock(m_mutex);
	if (m_terminated) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "Task discarded: " + task->GetDesc());
		return false;
	}
	const wxString type = task->GetType();
	Lane& lane = m_lanes[type];
	if (!lane.known.insert(task->GetDesc().wx_str()).second) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "Duplicate task, discarding: " + NameOf(*task));
		return false;
	}
	LOG_DEBUG(LogCategory::ThreadScheduler, "Task scheduled: " + NameOf(*task));
	++lane.open;
	lane.maxThreads = task->GetMaxAtOnce();
	lane.queue.emplace(Place{task->GetPriority(), m_nextNumber++}, std::move(task));
	if (m_running) {
		StartThreads();
	}
	return true;
}

/// Only the oldest ones: while other programs keep the processor busy, a thread of low priority needs a
/// second for its very last steps, and whoever forgets it waits for them.
void Scheduler::ForgetEndedThreads()
{
	constexpr std::ptrdiff_t KEPT = 16;
	const auto hasEnded = [](const CVarkThread& thread) { return !thread.IsRunning(); };
	for (auto count = std::ranges::count_if(m_threads, hasEnded); count > KEPT; --count) {
		m_threads.erase(std::ranges::find_if(m_threads, hasEnded));
	}
}

/// For all that waits: the system may have had no thread for it before.
void Scheduler::StartThreads()
{
	ForgetEndedThreads();
	for (auto& [type, lane] : m_lanes) {
		StartThreads(type, lane);
	}
}

void Scheduler::StartThreads(const wxString& type, Lane& lane)
{
	for (std::size_t wanted = lane.queue.size(); wanted > 0 && lane.threads < lane.maxThreads; --wanted) {
		const std::error_code error =
		    m_threads.emplace_back().Start([this, type](const std::stop_token& stop) { Entry(type, stop); });
		const bool hasFailedBefore = std::exchange(m_hasFailed, static_cast<bool>(error));
		if (error) {
			if (!hasFailedBefore) {
				AddLogLine(LogCategory::ThreadScheduler,
				    "Error while starting scheduler thread: " + ErrorText(error), LOG_CRITICAL);
			}
			return;
		}
		++lane.threads;
		LOG_DEBUG(LogCategory::ThreadScheduler, "Scheduler thread started");
	}
}

void Scheduler::Entry(const wxString& type, const std::stop_token& stop)
{
	LOG_DEBUG(LogCategory::ThreadScheduler, "Entering scheduling loop");
	while (const std::unique_ptr<CThreadTask> task = TakeNext(type, stop)) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "Current task: " + NameOf(*task));
		if (!task->IsUrgent()) {
			platform::YieldToOthers();
		}
		// whoever hears of the result may want the same task again at once
		task->Run(stop, [&] { Forget(*task); });
		if (IsLast(type)) {
			LOG_DEBUG(LogCategory::ThreadScheduler, "Last task, calling OnLastTask");
			RunGuarded(type, [&] { task->OnLastTask(); });
		}
	}
	LOG_DEBUG(LogCategory::ThreadScheduler, "Leaving scheduling loop");
}

std::unique_ptr<CThreadTask> Scheduler::TakeNext(const wxString& type, const std::stop_token& stop)
{
	const std::scoped_lock lock(m_mutex);
	Lane& lane = m_lanes[type];
	if (stop.stop_requested() || lane.queue.empty()) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "No more tasks, stopping");
		--lane.threads; // under the mutex: a task that comes now starts a new thread
		m_threadEnded.notify_all();
		return nullptr;
	}
	auto task = std::move(lane.queue.begin()->second);
	lane.queue.erase(lane.queue.begin());
	return task;
}

void Scheduler::Forget(const CThreadTask& task)
{
	const std::scoped_lock lock(m_mutex);
	Lane& lane = m_lanes[task.GetType()];
	const wxString description = task.GetDesc().empty() ? "" : " - " + task.GetDesc();
	LOG_DEBUG(LogCategory::ThreadScheduler, CFormat("Completed task '%s%s', %u tasks remaining.") %
	                                            task.GetType() % description % lane.queue.size());
	lane.known.erase(task.GetDesc().wx_str());
}

/// To be called once for each task, when its result is there.
bool Scheduler::IsLast(const wxString& type)
{
	const std::scoped_lock lock(m_mutex);
	return --m_lanes[type].open == 0;
}

void Scheduler::Start()
{
	const std::scoped_lock lock(m_mutex);
	LOG_DEBUG(LogCategory::ThreadScheduler, "Starting scheduler");
	m_running = true;
	m_terminated = false;
	StartThreads();
}

void Scheduler::TryAgain()
{
	const std::scoped_lock lock(m_mutex);
	if (m_running) {
		StartThreads();
	}
}

bool Scheduler::Terminate(std::chrono::milliseconds patience)
{
	LOG_DEBUG(LogCategory::ThreadScheduler, "Terminating scheduler");
	{
		const std::scoped_lock lock(m_mutex);
		m_running = false;
		m_terminated = true;
	}
	std::ranges::for_each(m_threads, &CVarkThread::RequestStop); // nobody else changes them any more
	{
		std::unique_lock lock(m_mutex);
		const auto isOver = [this] {
			return std::ranges::all_of(m_lanes, [](const auto& lane) { return lane.second.threads == 0; });
		};
		if (!m_threadEnded.wait_for(lock, patience, isOver)) {
			return false;
		}
	}
	m_threads.clear();
	const std::scoped_lock lock(m_mutex);
	m_lanes.clear();
	LOG_DEBUG(LogCategory::ThreadScheduler, "Scheduler terminated");
	return true;
}

Scheduler& Instance()
{
	static Scheduler scheduler;
	return scheduler;
}

} // namespace

bool CThreadScheduler::AddTask(std::unique_ptr<CThreadTask> task)
{
	return Instance().AddTask(std::move(task));
}

void CThreadScheduler::Start()
{
	Instance().Start();
}

void CThreadScheduler::TryAgain()
{
	Instance().TryAgain();
}

bool CThreadScheduler::Terminate(std::chrono::milliseconds patience)
{
	return Instance().Terminate(patience);
}
