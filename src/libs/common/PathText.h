#pragma once

#include <cstddef>
#include <string>

#include <wx/string.h>

// Paths as plain texts. CPath (Path.h) is built on them.

struct SplitPath {
	wxString directory;
	wxString file;
};

/// The text without the separators at one end.
[[nodiscard]] wxString StripSeparators(const wxString& path, wxString::stripType end);

/// One separator stands between the two; an empty text adds none.
[[nodiscard]] wxString JoinPaths(const wxString& directory, const wxString& file);

[[nodiscard]] SplitPath DoSplitPath(const wxString& path);

/// A name that leads to no other directory, on no system, and of which something can be seen.
[[nodiscard]] bool IsFileName(const wxString& name);

/// The name without slashes and control characters, and without what FAT32 forbids on demand. Without
/// keepSpaces a space becomes "%20".
[[nodiscard]] wxString CleanupName(const wxString& name, bool keepSpaces, bool isFAT32);

constexpr std::size_t LONGEST_NAME = 255;              ///< in bytes, on most disks
constexpr std::size_t LONGEST_NAME_IN_ENCRYPTED = 143; ///< in encrypted folders, also of a network share

/// A name that can be created: the name and the postfix before its extension take at most so many bytes, and
/// "", "." and ".." become "Unknown". No run of blanks is so long that it hides the extension.
[[nodiscard]] wxString FitFileName(
    const wxString& name, const wxString& postfix = wxString(), std::size_t longest = LONGEST_NAME);

/// The bytes that the system knows the path by, as libs/platform takes them.
[[nodiscard]] std::string ToNativePath(const wxString& path);
