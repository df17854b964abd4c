#pragma once

#include <wx/dir.h>

#include "libs/common/Path.h"

/// Lists the names in one directory, without "." and "..", in the order the system has them.
class CDirIterator : public wxDir {
public:
	explicit CDirIterator(const CPath& dir) : wxDir(dir.GetRaw()) {}

	/// An empty path when there is none, or no such directory.
	/// @param kinds wxDIR_FILES, wxDIR_DIRS and wxDIR_HIDDEN together
	/// @param pattern with wildcards; "" for all
	[[nodiscard]] CPath GetFirstFile(int kinds, const wxString& pattern = wxString());
	[[nodiscard]] CPath GetNextFile();

	[[nodiscard]] bool HasSubDirs(const wxString& pattern = wxString()) const;
};
