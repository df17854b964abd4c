#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include "app/MainThread.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/runtime/ThreadTask.h"

/// A question to a disk, or a small change there. Nobody waits for one that sleeps or hangs but those who ask
/// the same one.
template <typename Answer>
class CDiskTask : public CThreadTask {
public:
	/// @param type names the folder: tasks of one type run one after another
	/// @param onEnd runs on the main thread, in every case
	/// @param ifFailed the answer when the work has ended with an exception
	CDiskTask(const wxString& type, const wxString& description, std::function<Answer()> work,
	    std::function<void(const Answer&)> onEnd, Answer ifFailed = {})
	    : CThreadTask(type, description, 0), m_work(std::move(work)), m_onEnd(std::move(onEnd)),
	      m_answer(std::move(ifFailed))
	{
	}

protected:
	[[nodiscard]] const Answer& GetAnswer() const { return m_answer; }

	void Entry() override { m_answer = m_work(); }
	void OnExit() override
	{
		RunOnMainThread([onEnd = m_onEnd, answer = std::move(m_answer)] { onEnd(answer); });
	}

private:
	std::function<Answer()> m_work;
	std::function<void(const Answer&)> m_onEnd;
	Answer m_answer;
};

/// Has a disk asked while everybody goes on. Does nothing while the same question is on its way.
template <typename Work>
void AskInBackground(
    const wxString& type, const wxString& description, Work work,
    std::function<void(const std::invoke_result_t<Work>&)> onEnd = [](const auto&) {})
{
	using Task = CDiskTask<std::invoke_result_t<Work>>;
	(void)CThreadScheduler::AddTask(
	    std::make_unique<Task>(type, description, std::move(work), std::move(onEnd)));
}

/// The same for somebody who waits for the answer. The main thread does so, too, but only for a moment.
/// Nothing when it takes longer; then `onLate` runs there as soon as the answer has come.
template <typename Answer>
[[nodiscard]] std::optional<Answer> AskBriefly(
    const wxString& type, const wxString& description, std::function<Answer()> work,
    std::function<void(const Answer&)> onLate = [](const Answer&) {})
{
	/// Tells the answer at once. By then the same may be asked again.
	class CBriefTask : public CDiskTask<Answer> {
	public:
		using CDiskTask<Answer>::CDiskTask;

		std::promise<Answer> promise;

	protected:
		void OnExit() override
		{
			promise.set_value(this->GetAnswer());
			CDiskTask<Answer>::OnExit();
		}
	};
	constexpr std::chrono::milliseconds LONGEST_WAIT{200};
	const auto isLate = std::make_shared<bool>(false); // only the main thread knows it
	const auto onEnd = [isLate, onLate = std::move(onLate)](const Answer& result) {
		if (*isLate) {
			onLate(result);
		}
	};
	auto task = std::make_unique<CBriefTask>(type, description, std::move(work), onEnd);
	std::future<Answer> answer = task->promise.get_future();
	*isLate = !CThreadScheduler::AddTask(std::move(task)) ||
	          answer.wait_for(LONGEST_WAIT) != std::future_status::ready;
	return *isLate ? std::nullopt : std::optional<Answer>(answer.get());
}
