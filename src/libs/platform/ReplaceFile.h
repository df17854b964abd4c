#pragma once

#include <string>
#include <string_view>
#include <system_error>

#include "libs/platform/File.h"

namespace platform {

/// Gives a file new content: after a crash, a full disk or a power cut it holds the old content or the new,
/// never a part. Writes TARGET.new beside it on the way; one writer for each target at a time.
[[nodiscard]] std::error_code ReplaceFile(
    const std::string& target, std::string_view content, int access = ACCESS_NORMAL);

/// The same for a file that is written often and worth nothing after a power cut: doesn't wait for the disk.
[[nodiscard]] std::error_code ReplaceShortLivedFile(const std::string& target, std::string_view content);

/// The second half of the above, for content that was written piece by piece to the file `path`, which lies
/// in the same directory as `target`: flushes and closes it, then renames it over `target`. After an error
/// the old target is still there, and so is `path`.
[[nodiscard]] std::error_code MoveIntoPlace(
    File& written, const std::string& path, const std::string& target);

/// As a plain rename, but fails with `file_exists` rather than replace a file.
[[nodiscard]] std::error_code RenameWithoutReplacing(const std::string& from, const std::string& to);

/// A rename is on the disk only when the directory of the file is.
[[nodiscard]] std::error_code FlushDirectoryOf(const std::string& path);

} // namespace platform
