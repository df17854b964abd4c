#pragma once

#include <functional>

#include <wx/string.h>

#include "libs/common/Path.h"

/// Where the program keeps its files: absolute and with a separator at the end.
/// @param wanted from the command line, empty for the usual place
[[nodiscard]] wxString ChooseConfigDir(const wxString& wanted);

/// Shows a message to the user; the style and the result are those of the toolkit's message boxes.
using AlertFunction = std::function<int(const wxString& message, const wxString& title, int flags)>;

struct WantedDirectory {
	wxString description; ///< its name in messages: "configuration", "temp", "incoming"
	CPath path;
	wxString alternative;   ///< to be used when the path cannot be; may be empty
	bool isPrivate = false; ///< if it is created, only its owner can enter it
};

/// The directory to use: it exists and can be read and written. Empty when there is none; the user has been
/// told why.
[[nodiscard]] CPath CheckDirectory(const WantedDirectory& directory, const AlertFunction& alert);

/// Puts the configuration file aside, so that the next start has default settings.
void ResetConfiguration(const wxString& configDir, const wxString& configFile);
