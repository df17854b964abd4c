#pragma once

#include <chrono>
#include <cstddef>

#include <wx/string.h>

#include "daemon/net/FrequencyLimit.h"

/// What servers have told the user, a line each. The newest million characters are kept.
class CServerMessages {
public:
	static constexpr std::size_t LIMIT = 1'000'000;

	/// Counts a line that a server brings about, here or in the log. False when there were too many: they may
	/// come from many connections, one after another.
	[[nodiscard]] bool MayShowLine(std::chrono::milliseconds now) { return m_lines.Take(now); }

	/// Also logs it.
	void AddLine(const wxString& message);
	[[nodiscard]] const wxString& GetText() const { return m_text; }
	void Clear() { m_text.clear(); }

private:
	wxString m_text;
	CFrequencyLimit m_lines{1000, std::chrono::hours(1)};
};
