#pragma once

#include <functional>
#include <stop_token>

#include <wx/string.h>

/// One piece of background work. Type and description together name it: the scheduler keeps no two of the
/// same name. It touches no core object, and hands its result over by RunOnMainThread.
class CThreadTask {
public:
	/// @param priority higher ones run before others of the same type
	CThreadTask(const wxString& type, const wxString& description, int priority);
	virtual ~CThreadTask() = default;
	CThreadTask(const CThreadTask&) = delete;
	CThreadTask& operator=(const CThreadTask&) = delete;

	[[nodiscard]] const wxString& GetType() const { return m_type; }
	[[nodiscard]] const wxString& GetDesc() const { return m_description; }
	[[nodiscard]] int GetPriority() const { return m_priority; }

	/// How many tasks of this type may run side by side.
	[[nodiscard]] virtual unsigned GetMaxAtOnce() const { return 1; }
	/// Somebody waits for tasks of this type: they don't yield to other programs.
	[[nodiscard]] virtual bool IsUrgent() const { return false; }

	/// Does the work on the calling thread: Entry, then in every case OnExit. Exceptions are logged.
	/// @param onDone called before OnExit tells of the result
	void Run(
	    const std::stop_token& stop, const std::function<void()>& onDone = [] {});

	/// Called after the last known task of this type has run, on its thread. May add tasks.
	virtual void OnLastTask() {}

protected:
	virtual void Entry() = 0;
	virtual void OnExit() {}

	/// True when Entry should return soon. Long loops ask it often.
	[[nodiscard]] bool TestDestroy() const { return m_owner.stop_requested(); }

private:
	wxString m_type;
	wxString m_description;
	int m_priority;
	std::stop_token m_owner;
};
