#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <vector>

#include <wx/string.h>

#include "app/ProgramNames.h"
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

	/// @param reader whoever takes lines is alone under these names
	explicit CLinkHandover(const wxString& configDir, const ProgramNames& reader = DAEMON_NAMES);

	/// False when they were not saved.
	/// @param lines from CheckPassedLink, or RAISE_DIALOG
	[[nodiscard]] bool AddLines(const std::vector<wxString>& lines) const;

	/// Hands on what has come in since the last call. Costs next to nothing when that is nothing.
	void AddLinksFromFile(const Receiver& receiver);

private:
	[[nodiscard]] bool GiveBackTaken() const;
	void Take(const Receiver& receiver);
	void TakeAll();
	void LogObstacle(bool isStuck);
	void Deliver(const Receiver& receiver);

	CPath m_file;
	CPath m_taken; ///< lines of it until all of them are handed on: a killed program reads them again
	std::deque<wxString> m_lines; ///< what is left of them
	std::string m_lockFile;
	bool m_mayHaveLeftOver = true; ///< an earlier run, which was killed
	bool m_isStuck = false;        ///< the file cannot be taken, which was logged
};
