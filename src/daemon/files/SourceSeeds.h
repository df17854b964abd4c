#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include <wx/string.h>

#include "data/NamedSource.h"
#include "libs/common/Path.h"

// The sources that a rare download remembers over a restart.

inline constexpr std::size_t MAX_SOURCE_SEEDS = 10;

/// Keeps up to MAX_SOURCE_SEEDS of them in "001.part.met.seeds", and leaves an older file when there is none.
/// @param name of the download, for log lines
/// @param now seconds since 1970
/// @return how many it keeps now
unsigned SaveSourceSeeds(
    const CPath& metFile, const wxString& name, std::span<const NamedSource> seeds, int64_t now);

/// What was saved in the last two hours: the count and the records of a source-exchange answer of version 4.
/// Nothing when there are none.
[[nodiscard]] std::vector<uint8_t> LoadSourceSeeds(const CPath& metFile, const wxString& name, int64_t now);
