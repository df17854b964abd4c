/*
 * Gives small tasks to the scheduler and checks the order in which they run, exit and report the
 * last of their type. The tasks write words into a shared record, and the test thread waits there
 * for an expected ending. Latches and promises hold tasks at chosen points, so that the order does
 * not depend on timing. The fixture terminates the scheduler after each test, since its tasks
 * refer to the record.
 */
#include <atomic>
#include <future>
#include <latch>
#include <stdexcept>

#include <gtest/gtest.h>

#include "daemon/runtime/ThreadScheduler.h"
#include "support/CapturedLog.h"
#include "support/NoThreads.h"
#include "support/Patience.h"

namespace {

/// What the tasks of one test have done, in order.
class Record {
public:
	void Add(const wxString& text)
	{
		const std::scoped_lock lock(m_mutex);
		m_text += text.utf8_string() + " ";
		m_changed.notify_all();
	}
	/// Waits for the text to end this way; returns all of it.
	std::string UpTo(const std::string& end)
	{
		std::unique_lock lock(m_mutex);
		// Only the present end of the text is compared, so wait for a word after which nothing
		// more is written for now. After a timeout the text is returned as it is, and the
		// comparison in the test shows how far it came.
		m_changed.wait_for(lock, PATIENCE, [&] { return m_text.ends_with(end + " "); });
		return m_text;
	}

private:
	std::mutex m_mutex;
	std::condition_variable m_changed;
	std::string m_text;
};

class Task : public CThreadTask {
public:
	Task(Record& record, const wxString& type, const wxString& description, int priority, unsigned maxAtOnce,
	    std::function<void(Task&)> work)
	    : CThreadTask(type, description, priority), m_record(record), m_maxAtOnce(maxAtOnce),
	      m_work(std::move(work))
	{
	}

	[[nodiscard]] unsigned GetMaxAtOnce() const override { return m_maxAtOnce; }

	using CThreadTask::TestDestroy;

	// Called on exit, after "exit" has been recorded, so that what it adds appears behind it in
	// the record.
	std::function<void()> onResult;

protected:
	void Entry() override
	{
		m_record.Add(GetDesc());
		if (m_work) {
			m_work(*this);
		}
	}
	void OnExit() override
	{
		m_record.Add("exit");
		if (onResult) {
			onResult();
		}
	}
	void OnLastTask() override { m_record.Add("last-" + GetType()); }

private:
	Record& m_record;
	unsigned m_maxAtOnce;
	std::function<void(Task&)> m_work;
};

/// Every test leaves the scheduler ended and empty.
struct ThreadScheduler : testing::Test {
	// The body of a destructor runs before the members go, so the tasks are stopped while the
	// record still exists.
	~ThreadScheduler() override { CThreadScheduler::Terminate(); }

	bool Add(const wxString& type, const wxString& description, int priority = 0,
	    std::function<void(Task&)> work = {})
	{
		return CThreadScheduler::AddTask(
		    std::make_unique<Task>(record, type, description, priority, maxAtOnce, std::move(work)));
	}

	Record record;
	unsigned maxAtOnce = 1;
};

void WaitForStop(Task& task)
{
	// Has no time limit, so a task that is never told to stop would hang here.
	while (!task.TestDestroy()) {
		std::this_thread::yield();
	}
}

/// What a thread does after all of its work.
struct LastSteps {
	// Runs when the thread destroys its thread_local objects, which is after the scheduler's own
	// code in that thread has returned.
	~LastSteps()
	{
		if (run) {
			run();
		}
	}
	std::function<void()> run;
};
thread_local LastSteps lastSteps;

} // namespace

TEST_F(ThreadScheduler, RunsByPriorityThenByArrivalOnceItIsStarted)
{
	// All tasks are queued before Start, so none can run early. The one with priority 2 goes
	// first, and equals keep their order. A second "low1" of the same type is refused while the
	// first is waiting.
	EXPECT_TRUE(Add("A", "low1"));
	EXPECT_TRUE(Add("A", "low2"));
	EXPECT_TRUE(Add("A", "high", 2));
	EXPECT_FALSE(Add("A", "low1"));
	CThreadScheduler::Start();
	EXPECT_EQ(record.UpTo("last-A"), "high exit low1 exit low2 exit last-A ");
}

TEST_F(ThreadScheduler, TypesDoNotWaitForOneAnother)
{
	// Each task blocks until all three have arrived, which needs three at once. The latch is
	// shared because the test may return while tasks are still leaving it.
	const auto allRun = std::make_shared<std::latch>(3);
	CThreadScheduler::Start();
	for (const char* type : {"A", "B", "C"}) {
		Add(type, "x", 0, [allRun](Task&) { allRun->arrive_and_wait(); });
	}
	allRun->wait();
}

TEST_F(ThreadScheduler, ATypeMayRunSeveralTasksAtOnce)
{
	const auto twoRun = std::make_shared<std::latch>(2);
	const auto work = [twoRun](Task&) { twoRun->arrive_and_wait(); };
	maxAtOnce = 2;
	CThreadScheduler::Start();
	Add("A", "x", 0, work);
	Add("A", "y", 0, work);
	// Neither task can exit before both have begun. Which one begins first is open, so only the
	// end of the text is compared.
	EXPECT_TRUE(record.UpTo("last-A").ends_with("exit exit last-A "));
}

TEST_F(ThreadScheduler, ATaskThatThrowsIsForgottenLikeAnyOther)
{
	const CapturedLog log;
	CThreadScheduler::Start();
	Add("A", "x", 0, [](Task&) { throw std::runtime_error("no luck"); });
	EXPECT_EQ(record.UpTo("last-A"), "x exit last-A ");
	EXPECT_TRUE(log.Contains("A failed: no luck"));
	EXPECT_TRUE(Add("A", "x"));
	// The whole text is awaited, because "last-A" alone would match the end of the first run.
	EXPECT_EQ(record.UpTo("x exit last-A x exit last-A"), "x exit last-A x exit last-A ");
}

TEST_F(ThreadScheduler, WhoHearsOfAResultMayWantTheSameTaskAgain)
{
	auto task = std::make_unique<Task>(record, "A", "x", 0, 1, nullptr);
	// The task must be forgotten before its OnExit runs, or the same type and description would be
	// refused. The new one also puts off "last-A", which comes only once.
	task->onResult = [this] { EXPECT_TRUE(Add("A", "x")); };
	CThreadScheduler::Start();
	CThreadScheduler::AddTask(std::move(task));
	EXPECT_EQ(record.UpTo("last-A"), "x exit x exit last-A ");
}

TEST_F(ThreadScheduler, NoTaskIsLeftBehindWhenTheThreadIsJustEnding)
{
	CThreadScheduler::Start();
	std::atomic<int> done = 0;
	// Each round waits for its task before it adds the next, so the new one often arrives just as
	// the thread runs out of work. A single round would seldom hit that moment.
	for (int i = 1; i <= 300; ++i) {
		Add("A", "x" + std::to_string(i), 0, [&](Task&) {
			++done;
			done.notify_all();
		});
		for (int seen = done; seen < i; seen = done) {
			done.wait(seen); // hangs when a task was forgotten
		}
	}
}

TEST_F(ThreadScheduler, WhatFoundNoThreadRunsAsSoonAsThereIsOne)
{
	const CapturedLog log;
	{
		// As long as this lives, no thread can be started. The task has to stay queued through
		// both attempts, and the failure is logged only for the first.
		const NoThreads none;
		CThreadScheduler::Start();
		Add("A", "x");
		CThreadScheduler::TryAgain();
	}
	EXPECT_EQ(log.Lines().size(), 1U) << "told once";
	CThreadScheduler::TryAgain();
	EXPECT_EQ(record.UpTo("last-A"), "x exit last-A ");
}

TEST_F(ThreadScheduler, TerminateStopsTheRunningTaskAndDropsTheOthers)
{
	std::latch running(1);
	CThreadScheduler::Start();
	Add("A", "first", 0, [&](Task& task) {
		running.count_down();
		WaitForStop(task);
	});
	// Without this wait, Terminate could drop the first task before it had begun.
	running.wait();
	Add("A", "second");
	CThreadScheduler::Terminate();
	EXPECT_FALSE(Add("A", "third"));
	// The second task leaves no trace, and a type that is cut off by Terminate does not report its
	// last task.
	EXPECT_EQ(record.UpTo("exit"), "first exit ");
}

TEST_F(ThreadScheduler, AThreadThatNeedsLongForItsLastStepsHoldsNobodyUp)
{
	std::promise<void> allAdded;
	std::atomic<bool> hasWaitedInVain{false};
	CThreadScheduler::Start();
	Add("A", "slow", 0, [&](Task&) {
		lastSteps.run = [&] {
			// Becomes true only when the promise is not kept in time, that is, when adding or
			// running the other types had to wait for this thread to end.
			hasWaitedInVain = allAdded.get_future().wait_for(PATIENCE) != std::future_status::ready;
		};
	});
	for (const char* const next : {"B", "C", "D", "E", "F"}) {
		// Waits for the type before this one: for "B", 'B' - 1 is 'A', which gives "last-A".
		record.UpTo(wxString::Format("last-%c", next[0] - 1).utf8_string());
		Add(next, "quick");
	}
	allAdded.set_value();
	CThreadScheduler::Terminate();
	EXPECT_FALSE(hasWaitedInVain);
}
