#pragma once

#include <cstddef>

#include <wx/string.h>

/// What servers have told the user, a line each. The newest million characters are kept.
class CServerMessages {
public:
	static constexpr std::size_t LIMIT = 1'000'000;

	/// Also logs it.
	void AddLine(const wxString& message);
	[[nodiscard]] const wxString& GetText() const { return m_text; }
	void Clear() { m_text.clear(); }

private:
	wxString m_text;
};
