#pragma once

#include <functional>
#include <string>
#include <system_error>

namespace platform {

/// Copies a file with its access rights. Until the copy is complete and on the disk, `to` keeps its old
/// content or is not there; the copy grows beside it in a hidden file.
/// @param shouldStop asked often; when it says so, the copy is given up with `operation_canceled`
/// @param path of that hidden file, when it needs a name of its own
[[nodiscard]] std::error_code CopyFile(const std::string& from, const std::string& to, bool overwrite,
    const std::function<bool()>& shouldStop = {}, const std::string& path = {});

/// Reads both files. False also when that fails.
/// @param shouldStop as above; the answer is false then
[[nodiscard]] bool HaveSameContent(
    const std::string& first, const std::string& second, const std::function<bool()>& shouldStop = {});

} // namespace platform
