#pragma once

#include <array>
#include <optional>

#include <wx/string.h>

/// Major, minor, update and build.
using ProgramVersion = std::array<unsigned long, 4>;

/// The four numbers at the start of a text such as "2.3.2.5"; nothing when there are fewer.
[[nodiscard]] std::optional<ProgramVersion> ParseVersion(const wxString& text);
