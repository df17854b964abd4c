#pragma once

#include <filesystem>
#include <string>
#include <system_error>

namespace platform {

/// Creates a directory that only its owner can enter. One that is there already stays as it is.
[[nodiscard]] std::error_code MakePrivateDirectory(const std::string& path);

/// Takes all rights on an existing file from everybody but its owner.
[[nodiscard]] std::error_code MakePrivate(const std::string& path);

/// Where the file is that was opened, whatever its path leads to by now. Empty when the system doesn't tell.
[[nodiscard]] std::filesystem::path PlaceOf(int opened);

/// Whether a link of another user, who isn't root, leads there, and he can't read himself what we have there.
/// @param opened what was opened by this path, if anything: also true when the path leads elsewhere by now
[[nodiscard]] bool IsTrapForUs(const std::string& path, int opened = -1);

} // namespace platform
