#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include <wx/string.h>

#include "data/NamedSource.h"

class CMemFile;

/// The other sources that a peer knows. None when they are in a form that nobody uses.
/// @param in at their count
/// @param version of their records; nothing when it follows from the size
/// @param announcedVersion the newest one that the peer knows
/// @param fileName for log lines
[[nodiscard]] std::vector<NamedSource> ReadSourceAnswer(
    CMemFile& in, std::optional<uint8_t> version, uint8_t announcedVersion, const wxString& fileName);
