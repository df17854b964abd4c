#pragma once

#include <optional>
#include <string>

namespace platform {

/// The file that a command name stands for: a name without a slash is looked for in PATH, as a shell does.
/// Nothing when there is no such file or this user may not run it.
[[nodiscard]] std::optional<std::string> FindProgram(const std::string& name);

} // namespace platform
