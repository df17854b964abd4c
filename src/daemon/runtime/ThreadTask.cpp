/*
 * Runs the steps of a task in their fixed order, each guarded on its own.
 */
#include "daemon/runtime/ThreadTask.h"

#include "app/Guard.h"

CThreadTask::CThreadTask(const wxString& type, const wxString& description, int priority)
    : m_type(type), m_description(description), m_priority(priority)
{
}

void CThreadTask::Run(const std::stop_token& stop, const std::function<void()>& onDone)
{
	m_owner = stop;
	RunGuarded(m_type, [this] { Entry(); });
	// Reached even when Entry has thrown, so that the scheduler can forget the task.
	onDone();
	RunGuarded(m_type, [this] { OnExit(); });
}
