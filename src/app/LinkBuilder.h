#pragma once

#include <cstdint>
#include <optional>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "data/ObfuscationOptions.h"
#include "libs/common/Path.h"

/// What a link tells about a file.
struct LinkedFile {
	CPath name;
	uint64_t size = 0;
	CMD4Hash hash;
};

/// What a link can tell about ourselves as a source of the file.
struct OwnSource {
	bool isReachable = false; ///< connected and not firewalled
	wxString hostname;        ///< from the settings
	wxString destination;     ///< base-64 text
	ObfuscationOptions obfuscation = {};
	CMD4Hash userHash;
};

[[nodiscard]] wxString CreateED2kLink(const LinkedFile& file);

/// With ourselves as a source. When nobody could reach us it is the plain link, and the user is told.
/// @param useHostname name us by the host name instead of the destination
/// @param addCryptOptions say how we can hide the protocol
[[nodiscard]] wxString CreateED2kLink(
    const LinkedFile& file, const OwnSource& source, bool useHostname, bool addCryptOptions);

/// @param aichHash the file's master hash; without one it is the plain link
[[nodiscard]] wxString CreateED2kAICHLink(const LinkedFile& file, const wxString& aichHash);

[[nodiscard]] wxString CreateMagnetLink(const LinkedFile& file);

/// The line that hands a link of the user to the download queue: an ed2k link, and for a file the category
/// unless it is 0. Nothing, with a log line, when the text is no link.
[[nodiscard]] std::optional<wxString> CheckPassedLink(const wxString& link, unsigned category);
