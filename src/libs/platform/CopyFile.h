#pragma once

#include <string>
#include <system_error>

namespace platform {

/// Copies a file with its access rights. Until the copy is complete and on the disk, `to` keeps its old
/// content or is not there; the copy grows beside it under the name TO.new.
[[nodiscard]] std::error_code CopyFile(const std::string& from, const std::string& to, bool overwrite);

} // namespace platform
