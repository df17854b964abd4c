#pragma once

#include <optional>

#include "app/CommandLine.h"
#include "libs/platform/LockFile.h"

/// Makes this the only process of its program on the configuration directory, for as long as the lock lives,
/// and passes the links of the command line to the one that runs: this process itself or another. Returns
/// the exit code when another one runs, or when that cannot be told.
[[nodiscard]] std::optional<int> TakeInstanceLock(platform::LockFile& lock, const ProgramNames& names,
    const wxString& configDir, const CommandLine& commandLine);
