#pragma once

#include <cstddef>
#include <deque>
#include <vector>

#include <wx/string.h>

class CECTag;

/// The end of the daemon's log. Lines for the user's eyes begin with "!", all others with " ".
class CDaemonLog {
public:
	/// Lines in one answer, when there are more.
	static constexpr std::size_t PORTION = 200;

	/// Takes the lines of an answer over, and returns those that are new.
	[[nodiscard]] std::vector<wxString> Take(const std::vector<CECTag>& lines);
	/// The daemon begins with lines that we know, as after a break of the connection.
	void BeginAnew();
	/// Whether a line for the user's eyes stands behind the last one with the text.
	[[nodiscard]] bool HasAlarmBehind(const wxString& text) const;

private:
	std::deque<wxString> m_recent; ///< the latest lines
	std::vector<wxString> m_new;   ///< until it is clear what of it is known
	bool m_isRepeated = false;
};
