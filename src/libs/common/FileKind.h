#pragma once

class CPath;

enum FileKind {
	FileKindText,
	FileKindZip,
	FileKindGZip,
	FileKindMet, ///< a data file of the network: servers, known files
	FileKindUnknown,
	FileKindError, ///< it cannot be opened, or not be unpacked
};

/// Tells from its first ten bytes what a file holds.
[[nodiscard]] FileKind GuessFileType(const CPath& path);
