#pragma once

#include <optional>
#include <vector>

#include <wx/string.h>

#include "app/ProgramNames.h"

/// What the user asked for when he started the program.
struct CommandLine {
	/// Set when that has been answered (help, version, a mistake) and the program has only to end with it.
	std::optional<int> exitCode;

	wxString configDir; ///< empty for the usual one
	bool logStdout = false;
	bool resetConfig = false;
	unsigned category = 0; ///< for the links
	std::vector<wxString> links;

	// The daemon's own.
	bool daemonFork = false; ///< go to the background
	bool ecConfig = false;   ///< ask for the password of the remote control
	bool ownWindow = false;  ///< one that nobody knows will do: the user's window reads it from our settings
	wxString pidFile;
	std::optional<wxString> webServerPath;

	// The graphical program's own.
	std::optional<wxString> geometry;
	wxString title; ///< what tells its window from others
	bool skipConnectionDialog = false;
	bool ownDaemon = false; ///< log in to the one that runs on the same configuration folder
};

/// Answers help, version and mistakes. Works before the toolkit has started, so that the daemon can go to the
/// background first.
/// @param names tell which program it is
[[nodiscard]] CommandLine ReadCommandLine(int argc, const char* const* argv, const ProgramNames& names);

/// Everybody on the machine can read the arguments of a process for as long as it runs. What this one
/// downloads is none of their business.
void HideLinks(int argc, char** argv, const std::vector<wxString>& links);

/// The program's name and version, and what it was built with.
[[nodiscard]] wxString GetFullVersion(const ProgramNames& names);
