#pragma once

#include <optional>
#include <utility>

#include <wx/string.h>

#include "app/CommandLine.h"
#include "app/ConfigDirectory.h"
#include "app/LinkHandover.h"
#include "app/PidFile.h"
#include "libs/platform/LockFile.h"

class CConfigFile;
class CLogger;

/// What the application objects of both programs have in common: where their files are, and the first steps
/// of their start.
class CtarvoAppCommon {
public:
	CtarvoAppCommon(const ProgramNames& names, CommandLine commandLine)
	    : m_names(names), m_commandLine(std::move(commandLine))
	{
	}

	/// Settles the configuration directory, makes this the only instance on it, and opens the configuration
	/// file, as the toolkit's current one, and the log. Returns the exit code when the program has to end.
	/// Needs the toolkit.
	[[nodiscard]] std::optional<int> InitCommon(CLogger& logger, const AlertFunction& alert);

	[[nodiscard]] wxString GetFullVersion() const { return ::GetFullVersion(m_names); }

	/// Hands on the links that other processes have left for this one, and sees to it that it stays the only
	/// one. Call it at least once a second.
	void AddLinksFromFile(const CLinkHandover::Receiver& receiver);

	/// Another process may take this one's place: from now on it neither reads links nor writes settings.
	void GiveUpPlace();

	/// Ends the process while threads of it may hang for ever: all that matters must be saved.
	[[noreturn]] void LeaveAtOnce();

	CConfigFile* m_config = nullptr; ///< the toolkit's; there after InitCommon
	const ProgramNames m_names;
	const CommandLine m_commandLine;
	wxString m_configDir; ///< ends with a separator: append a file's name

private:
	platform::LockFile m_instanceLock;
	CPidFile m_pidFile;
	std::optional<CLinkHandover> m_handover;
};
