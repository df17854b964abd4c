#pragma once

#include <optional>

#include <wx/app.h>

#include "daemon/files/TaskEvents.h"

/// Catches the events of one type that tasks post to the application.
template <typename Event>
class TaskResults {
public:
	explicit TaskResults(const wxEventTypeTag<Event>& type) : m_type(type)
	{
		wxTheApp->Bind(m_type, &TaskResults::OnEvent, this);
	}
	~TaskResults() { wxTheApp->Unbind(m_type, &TaskResults::OnEvent, this); }
	TaskResults(const TaskResults&) = delete;
	TaskResults& operator=(const TaskResults&) = delete;

	/// The last event that was posted, if there was one.
	[[nodiscard]] std::optional<Event> Take() const
	{
		wxTheApp->ProcessPendingEvents();
		return m_last;
	}

private:
	void OnEvent(Event& event) { m_last.emplace(event); }

	wxEventTypeTag<Event> m_type;
	std::optional<Event> m_last;
};
