#pragma once

#include <chrono>
#include <cstddef>

#include <wx/string.h>

/// What servers have told the user, a line each. The newest million characters are kept.
class CServerMessages {
public:
	static constexpr std::size_t LIMIT = 1'000'000;
	static constexpr unsigned MAX_LINES = 1000; ///< of the log, in an hour

	/// Counts a line that a server brings about, here or in the log. False when there were too many: they may
	/// come from many connections, one after another.
	[[nodiscard]] bool MayShowLine(std::chrono::milliseconds now);

	/// Also logs it.
	void AddLine(const wxString& message);
	[[nodiscard]] const wxString& GetText() const { return m_text; }
	void Clear() { m_text.clear(); }

private:
	wxString m_text;
	unsigned m_lines = 0; ///< since then
	std::chrono::milliseconds m_since{0};
};
