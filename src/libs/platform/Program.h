#pragma once

#include <chrono>
#include <optional>
#include <string>

namespace platform {

/// The file that a command name stands for: a name without a slash is looked for in PATH, as a shell does.
/// Nothing when there is no such file or this user may not run it.
[[nodiscard]] std::optional<std::string> FindProgram(const std::string& name);

/// Waits until the process has ended. False when it still runs after that time.
[[nodiscard]] bool WaitForEnd(long processId, std::chrono::milliseconds patience);

} // namespace platform
