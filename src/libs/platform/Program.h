#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// The file that a command name stands for: a name without a slash is looked for in PATH, as a shell does.
/// Nothing when there is no such file or this user may not run it.
[[nodiscard]] std::optional<std::string> FindProgram(const std::string& name);

/// The words that stand before a command and keep every network from it. None where the system doesn't let
/// this user do that.
[[nodiscard]] std::vector<std::string> FindNetworkBarrier();

/// Waits until the process has ended. False when it still runs after that time.
[[nodiscard]] bool WaitForEnd(long processId, std::chrono::milliseconds patience);

} // namespace platform
