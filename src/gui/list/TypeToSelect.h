#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include <wx/string.h>

/// Finds the row that begins with what is typed. A pause of more than 1.5 s begins a new text.
class CTypeToSelect {
public:
	using GetText = std::function<wxString(std::size_t position)>;

	/// @param current the row found or selected last: the search begins there, and goes around
	/// @return the position found; nothing when no row begins so, which leaves the text as it was
	std::optional<std::size_t> Type(wxUniChar typed, std::chrono::milliseconds now, std::size_t current,
	    std::size_t count, const GetText& getText);
	[[nodiscard]] bool IsTyping(std::chrono::milliseconds now) const;
	void Reset() { m_text.clear(); }

private:
	wxString m_text; ///< in lower case
	std::chrono::milliseconds m_time{};
};
