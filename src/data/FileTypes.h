#pragma once

#include <cstdint>

#include <wx/string.h>

class CPath;

/// What a file is, judged by its name's extension alone.
enum FileType : uint8_t {
	FILETYPE_ANY = 0, ///< no known type
	FILETYPE_AUDIO = 1,
	FILETYPE_VIDEO = 2,
	FILETYPE_IMAGE = 3,
	FILETYPE_PROGRAM = 4,
	FILETYPE_DOCUMENT = 5,
	FILETYPE_ARCHIVE = 6,
	FILETYPE_CDIMAGE = 7,
};

[[nodiscard]] FileType GetFileType(const CPath& file);
[[nodiscard]] wxString GetFileTypeShortName(const CPath& file);

/// The word by which servers and Kademlia know a type; archives and disk images count as programs there.
[[nodiscard]] wxString GetFileTypeSearchTerm(unsigned type);
/// The same as a number.
[[nodiscard]] unsigned GetNetworkFileTypeValue(unsigned type);

/// The types as the user finds them in lists: their place there, from 0 for any type, and their text.
[[nodiscard]] unsigned GetFileTypeIndex(const CPath& file);
[[nodiscard]] wxString GetFileTypeDescription(const CPath& file, bool translated);
[[nodiscard]] wxString GetFileTypeDescriptionByIndex(unsigned index, bool translated);
