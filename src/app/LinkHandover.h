#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <vector>

#include <wx/string.h>

#include "libs/common/Path.h"

/// The file through which a command line hands links to a program that runs already. Any process may write
/// it at any time: nothing gets lost.
class CLinkHandover {
public:
	/// Both programs read the file. What one of them has no function for stays there for the other.
	struct Receiver {
		std::function<void(const wxString& link, uint8_t category)> addLink = {};
		std::function<void()> raiseWindow = {};
		/// Asked before each line. What is left waits for the next call.
		std::function<bool()> hasTime = [] { return true; };
	};

	/// Asks the running program to show itself.
	static constexpr const char* RAISE_DIALOG = "RAISE_DIALOG";

	explicit CLinkHandover(const wxString& configDir);

	/// False when they were not saved.
	/// @param lines from CheckPassedLink, or RAISE_DIALOG
	[[nodiscard]] bool AddLines(const std::vector<wxString>& lines) const;

	/// Hands on what has come in since the last call. Costs next to nothing when that is nothing.
	void AddLinksFromFile(const Receiver& receiver);

private:
	void Take(const Receiver& receiver);
	void ReadTaken();
	void Deliver(const Receiver& receiver);

	CPath m_file;
	CPath m_taken;                ///< the same file until all of it is handed on, out of the reach of writers
	std::deque<wxString> m_lines; ///< what is left of it
	std::string m_lockFile;
	bool m_isFirstCall = true;
	bool m_isStuck = false; ///< the file cannot be taken, which was logged
};
