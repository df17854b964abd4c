#pragma once

#include <chrono>
#include <map>

#include <wx/string.h>

/// Has whoever guesses passwords wait: his next one is looked at only a while after a wrong one. Nobody else
/// waits for that, however many there are who guess.
class CLoginGate {
public:
	/// @param pause after a wrong password
	explicit CLoginGate(std::chrono::milliseconds pause) : m_pause(pause) {}

	/// How long the caller has to wait until his next password may be looked at.
	[[nodiscard]] std::chrono::milliseconds GetPause(
	    const wxString& caller, std::chrono::milliseconds now) const;
	void OnWrongPassword(const wxString& caller, std::chrono::milliseconds now);

private:
	std::chrono::milliseconds m_pause;
	std::map<wxString, std::chrono::milliseconds> m_ends; ///< of the pauses, by caller
};
