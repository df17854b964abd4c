#pragma once

#include <wx/string.h>

inline constexpr const char* PROGRAM_VERSION = "2.3.2.5";

/// The program's version and the toolkit's.
[[nodiscard]] wxString GetFullVersionString();
