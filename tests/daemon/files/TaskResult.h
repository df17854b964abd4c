#pragma once

#include <optional>

#include <wx/app.h>

/// Keeps what a task hands to the function for its result.
template <typename Value>
class TaskResult {
public:
	[[nodiscard]] auto Receiver()
	{
		return [this](const Value& value) { m_value = value; };
	}
	/// Nothing when the function wasn't called.
	[[nodiscard]] std::optional<Value> Take()
	{
		wxTheApp->ProcessPendingEvents();
		return std::exchange(m_value, {});
	}

private:
	std::optional<Value> m_value;
};
