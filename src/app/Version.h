#pragma once

#include <wx/string.h>

inline constexpr const char* PROGRAM_VERSION = "2.3.2.5";
inline constexpr const char* PROJECT_HOMEPAGE = "http://orvex.i2p";
inline constexpr const char* PROJECT_HELP = "http://orvex.i2p/help";

/// The program's version and the toolkit's.
[[nodiscard]] wxString GetFullVersionString();
