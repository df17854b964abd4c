#include "daemon/runtime/ThreadScheduler.h"

#include <map>
#include <mutex>
#include <utility>

#include "app/Guard.h"
#include "app/VarkThread.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/System.h"

namespace {

constexpr int LOWEST_PRIORITY = 19;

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

class Scheduler {
public:
	bool AddTask(std::unique_ptr<CThreadTask> task, bool overwrite);
	void Start();
	void Terminate();

private:
	using Queue = std::map<Place, std::unique_ptr<CThreadTask>>;

	void CreateSchedulerThread();
	void Entry(const std::stop_token& stop);
	std::unique_ptr<CThreadTask> TakeNext(const std::stop_token& stop);
	bool Finish(const CThreadTask& task);

	std::mutex m_mutex; ///< guards all below; never held while a task runs
	Queue m_queue;
	/// Every waiting and running task by type and description; the running one has no place in the queue.
	std::map<wxString, std::map<wxString, Queue::iterator>> m_known;
	CThreadTask* m_current = nullptr;
	uint64_t m_nextNumber = 0;
	bool m_running = false;
	bool m_terminated = false;
	bool m_threadWorks = false; ///< false once the thread has decided to end
	CVarkThread m_thread;
};

bool Scheduler::AddTask(std::unique_ptr<CThreadTask> task, bool overwrite)
{
	std::unique_ptr<CThreadTask> replaced; // deleted after the mutex was given back
	const std::scoped_lock lock(m_mutex);
	if (m_terminated) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "Task discarded: " + task->GetDesc());
		return false;
	}

	auto& sameType = m_known[task->GetType()];
	const auto [known, isNew] = sameType.try_emplace(task->GetDesc(), m_queue.end());
	if (isNew) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "Task scheduled: " + NameOf(*task));
	} else if (!overwrite) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "Duplicate task, discarding: " + NameOf(*task));
		return false;
	} else {
		LOG_DEBUG(LogCategory::ThreadScheduler, "Task overwritten: " + NameOf(*task));
		if (known->second == m_queue.end()) {
			m_current->Abort();
		} else {
			replaced = std::move(known->second->second);
			m_queue.erase(known->second);
		}
	}
	const Place place{task->GetPriority(), m_nextNumber++};
	known->second = m_queue.emplace(place, std::move(task)).first;
	if (m_running) {
		CreateSchedulerThread();
	}
	return true;
}

void Scheduler::CreateSchedulerThread()
{
	if (m_threadWorks || m_queue.empty()) {
		return;
	}
	const std::error_code error = m_thread.Start([this](const std::stop_token& stop) { Entry(stop); });
	if (error) {
		AddLogLine(LogCategory::ThreadScheduler, "Error while starting scheduler thread: " + ErrorText(error),
		    LOG_CRITICAL);
		return;
	}
	m_threadWorks = true;
	LOG_DEBUG(LogCategory::ThreadScheduler, "Scheduler thread started");
}

void Scheduler::Entry(const std::stop_token& stop)
{
	platform::SetThreadNice(LOWEST_PRIORITY);
	LOG_DEBUG(LogCategory::ThreadScheduler, "Entering scheduling loop");
	while (const std::unique_ptr<CThreadTask> task = TakeNext(stop)) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "Current task: " + NameOf(*task));
		task->Run(stop);
		if (Finish(*task)) {
			LOG_DEBUG(LogCategory::ThreadScheduler, "Last task, calling OnLastTask");
			RunGuarded(task->GetType(), [&] { task->OnLastTask(); });
		}
	}
	LOG_DEBUG(LogCategory::ThreadScheduler, "Leaving scheduling loop");
}

std::unique_ptr<CThreadTask> Scheduler::TakeNext(const std::stop_token& stop)
{
	const std::scoped_lock lock(m_mutex);
	if (stop.stop_requested() || m_queue.empty()) {
		LOG_DEBUG(LogCategory::ThreadScheduler, "No more tasks, stopping");
		m_threadWorks = false; // under the mutex: a task that comes now starts a new thread
		return nullptr;
	}
	auto task = std::move(m_queue.begin()->second);
	m_known[task->GetType()][task->GetDesc()] = m_queue.end();
	m_queue.erase(m_queue.begin());
	m_current = task.get();
	return task;
}

/// True when the task was the last one of its type.
bool Scheduler::Finish(const CThreadTask& task)
{
	const std::scoped_lock lock(m_mutex);
	m_current = nullptr;
	if (task.IsAborted()) {
		return false; // the task that took its place goes by its name now
	}
	const wxString description = task.GetDesc().empty() ? "" : " - " + task.GetDesc();
	LOG_DEBUG(LogCategory::ThreadScheduler, CFormat("Completed task '%s%s', %u tasks remaining.") %
	                                            task.GetType() % description % m_queue.size());
	const auto sameType = m_known.find(task.GetType());
	sameType->second.erase(task.GetDesc());
	if (!sameType->second.empty()) {
		return false;
	}
	m_known.erase(sameType);
	return true;
}

void Scheduler::Start()
{
	const std::scoped_lock lock(m_mutex);
	LOG_DEBUG(LogCategory::ThreadScheduler, "Starting scheduler");
	m_running = true;
	m_terminated = false;
	CreateSchedulerThread();
}

void Scheduler::Terminate()
{
	LOG_DEBUG(LogCategory::ThreadScheduler, "Terminating scheduler");
	{
		const std::scoped_lock lock(m_mutex);
		m_running = false;
		m_terminated = true;
	}
	m_thread.Stop(); // without the mutex, which the running task needs to finish
	{
		const std::scoped_lock lock(m_mutex);
		m_known.clear();
		m_queue.clear();
	}
	LOG_DEBUG(LogCategory::ThreadScheduler, "Scheduler terminated");
}

Scheduler& Instance()
{
	static Scheduler scheduler;
	return scheduler;
}

} // namespace

bool CThreadScheduler::AddTask(std::unique_ptr<CThreadTask> task, bool overwrite)
{
	return Instance().AddTask(std::move(task), overwrite);
}

void CThreadScheduler::Start()
{
	Instance().Start();
}

void CThreadScheduler::Terminate()
{
	Instance().Terminate();
}
