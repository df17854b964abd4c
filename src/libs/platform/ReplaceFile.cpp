/*
 * Gives files new content by writing it to a file beside the target and renaming that over it. A
 * Replacement goes through Open, Write and one of three commits, which differ in whether they wait
 * for the disk and whether they may replace a file. m_isLeftOver links these steps: Open sets it,
 * a commit that succeeds clears it, and the destructor removes the file beside the target where it
 * is still set.
 */
#include "libs/platform/ReplaceFile.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>
#include <utility>

#include "libs/platform/Disk.h"
#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

/// A rename is on the disk only when its directory is.
std::error_code FlushDirectoryOf(const std::string& path)
{
	const std::size_t slash = path.rfind('/');
	// The slash stays, so that "/name" gives "/" and not an empty path.
	const std::string directory = slash == path.npos ? "." : path.substr(0, slash + 1);
	const Descriptor opened(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
	if (opened.IsOpen() && fsync(opened.Get()) == 0) {
		return {};
	}
	// some file systems cannot flush a directory, and some directories may be written but not read
	return errno == EINVAL || errno == EACCES ? std::error_code() : LastError();
}

std::error_code CloseAndRename(File& written, const std::string& path, const std::string& target)
{
	// Closing may still report a write that failed; the target then stays as it was.
	const std::error_code error = written.Close();
	return error ? error : ErrorOf(rename(path.c_str(), target.c_str()));
}

std::error_code Write(Replacement& file, std::string_view content, int access)
{
	const std::error_code error = file.Open(access);
	return error ? error : file.Write(content.data(), content.size());
}

} // namespace

/// A long name is cut for it.
std::string NameBeside(const std::string& path)
{
	constexpr std::string_view ENDING = ".new";
	constexpr std::size_t LONGEST_NAME = 143; // in encrypted folders
	const std::size_t nameStart = path.rfind('/') + 1; // 0 without a slash
	const std::string name = "." + path.substr(nameStart);
	// Of a name of 200 bytes, 201 with the dot, 139 stay, which makes 143 with the ending.
	std::size_t length = std::min(name.size(), LONGEST_NAME - ENDING.size());
	// name[length] is the first byte cut off. Where it continues a character, the cut moves back
	// to that character's first byte.
	while (length < name.size() && (name[length] & 0xC0) == 0x80) {
		--length; // not inside a UTF-8 character
	}
	return path.substr(0, nameStart).append(name, 0, length).append(ENDING);
}

// m_target has to be declared before m_path, which may be made from it once `target` has been
// moved away.
Replacement::Replacement(std::string target, std::string path)
    : m_target(std::move(target)), m_path(path.empty() ? NameBeside(m_target) : std::move(path))
{
}

Replacement::~Replacement()
{
	if (m_isLeftOver) {
		unlink(m_path.c_str());
	}
}

std::error_code Replacement::Open(int access)
{
	unlink(m_path.c_str()); // one of an earlier run may have wider rights
	const std::error_code error = m_file.Open(m_path, File::Mode::WriteNew, access);
	m_isLeftOver = !error;
	return error;
}

std::error_code Replacement::Reserve(uint64_t size)
{
	const std::error_code error = ReserveSpace(m_file, size, false);
	// Only these errors count as a lack of room. After any other the free space decides, and an
	// unknown one counts as enough.
	if (error == std::errc::no_space_on_device || error == std::errc::file_too_large ||
	    error.value() == EDQUOT) {
		return error;
	}
	if (error) { // not every file system can do this
		const std::optional<uint64_t> space = GetFreeSpace(m_path);
		return space && *space < size ? std::make_error_code(std::errc::no_space_on_device)
		                              : std::error_code();
	}
	return {};
}

std::error_code Replacement::Commit()
{
	return Finish(MoveIntoPlace(m_file, m_path, m_target));
}

std::error_code Replacement::CommitWithoutReplacing()
{
	std::error_code error = m_file.FlushToDisk();
	if (!error) {
		error = RenameWithoutReplacing(m_path, m_target);
	}
	return Finish(error ? error : FlushDirectoryOf(m_target));
}

std::error_code Replacement::CommitShortLived()
{
	// Without a flush the rename may reach the disk before the content does.
	return Finish(CloseAndRename(m_file, m_path, m_target));
}

std::error_code Replacement::Finish(const std::error_code& error)
{
	m_isLeftOver = static_cast<bool>(error);
	return error;
}

bool HasContent(const std::string& path, std::string_view content)
{
	std::string stored;
	// A file that can't be read counts as different.
	return !ReadWholeFile(path, stored) && stored == content;
}

std::error_code ReplaceFile(const std::string& target, std::string_view content, int access)
{
	Replacement file(target);
	const std::error_code error = Write(file, content, access);
	return error ? error : file.Commit();
}

std::error_code ReplaceShortLivedFile(const std::string& target, std::string_view content, int access)
{
	Replacement file(target);
	const std::error_code error = Write(file, content, access);
	return error ? error : file.CommitShortLived();
}

std::error_code MoveIntoPlace(File& written, const std::string& path, const std::string& target)
{
	// The content has to be on the disk before the rename: otherwise a power cut could leave an
	// empty file under the target's name.
	if (const std::error_code error = written.FlushToDisk()) {
		static_cast<void>(written.Close());
		return error;
	}
	const std::error_code error = CloseAndRename(written, path, target);
	return error ? error : FlushDirectoryOf(target);
}

std::error_code RenameWithoutReplacing(const std::string& from, const std::string& to)
{
	if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) {
		return {};
	}
	if (errno != EINVAL && errno != ENOSYS) {
		return LastError();
	}
	// The file system does not know this rename: take the name with an empty file of our own, and replace
	// that.
	File placeholder;
	if (const std::error_code taken = placeholder.Open(to, File::Mode::WriteNew)) {
		return taken;
	}
	if (rename(from.c_str(), to.c_str()) == -1) {
		// Taken before unlink, which may change errno.
		const std::error_code error = LastError();
		unlink(to.c_str());
		return error;
	}
	return {};
}

} // namespace platform
