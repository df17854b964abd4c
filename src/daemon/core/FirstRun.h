#pragma once

#include <wx/string.h>

#include "libs/common/Path.h"

/// Adds the version to the list of those that have run, newest first. True when it was not there yet.
bool RememberVersion(const CPath& list, const wxString& version);

/// What a new user has to know.
[[nodiscard]] wxString GetFirstRunText(const wxString& version);
