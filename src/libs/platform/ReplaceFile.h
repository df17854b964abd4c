#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <system_error>

#include "libs/platform/File.h"

namespace platform {

/// Where the new content of a file grows: DIRECTORY/.NAME.new, which is nobody else's file and is not shared.
[[nodiscard]] std::string NameBeside(const std::string& path);

/// New content for a file: after a crash, a full disk or a power cut the file holds the old content or the
/// new, never a part. It grows beside the file, in a hidden one, which is gone when it was not committed.
class Replacement {
public:
	/// One writer for each path at a time.
	/// @param path where the content grows, when it needs a name of its own; in the directory of the target
	explicit Replacement(std::string target, std::string path = {});
	~Replacement();
	Replacement(const Replacement&) = delete;
	Replacement& operator=(const Replacement&) = delete;

	[[nodiscard]] std::error_code Open(int access = ACCESS_NORMAL);
	/// Fails when there is no room for so much.
	[[nodiscard]] std::error_code Reserve(uint64_t size);
	[[nodiscard]] std::error_code Write(const void* from, std::size_t size)
	{
		return m_file.Write(from, size);
	}

	/// All is written, but the file isn't needed yet: the system has only so many open ones.
	[[nodiscard]] std::error_code Close() { return m_file.Close(); }

	/// Returns when the content is on the disk, in the place of the target.
	[[nodiscard]] std::error_code Commit();
	/// The same, but fails with `file_exists` rather than replace a file.
	[[nodiscard]] std::error_code CommitWithoutReplacing();
	/// For what is on the disk already, or worth nothing after a power cut: doesn't wait for the disk.
	[[nodiscard]] std::error_code CommitShortLived();

private:
	std::error_code Finish(const std::error_code& error);

	std::string m_target;
	std::string m_path;
	File m_file;
	bool m_isLeftOver = false;
};

/// A file that has all of it already needn't be written again: its disk may sleep.
[[nodiscard]] bool HasContent(const std::string& path, std::string_view content);

/// Gives a file new content in one go. Only its owner can read it, unless others are meant to.
[[nodiscard]] std::error_code ReplaceFile(
    const std::string& target, std::string_view content, int access = ACCESS_PRIVATE);
/// The same for a file that is written often and worth nothing after a power cut.
[[nodiscard]] std::error_code ReplaceShortLivedFile(
    const std::string& target, std::string_view content, int access = ACCESS_PRIVATE);

/// Flushes and closes what was written to the file `path`, then renames it over `target`, which lies in the
/// same directory. After an error the old target is still there, and so is `path`.
[[nodiscard]] std::error_code MoveIntoPlace(
    File& written, const std::string& path, const std::string& target);

/// As a plain rename, but fails with `file_exists` rather than replace a file.
[[nodiscard]] std::error_code RenameWithoutReplacing(const std::string& from, const std::string& to);

} // namespace platform
