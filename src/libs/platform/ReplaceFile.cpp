#include "libs/platform/ReplaceFile.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <unistd.h>

namespace platform {

std::error_code FlushDirectoryOf(const std::string& path)
{
	const std::size_t slash = path.rfind('/');
	const std::string directory = slash == path.npos ? "." : path.substr(0, slash + 1);
	const Descriptor opened(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
	if (opened.IsOpen() && fsync(opened.Get()) == 0) {
		return {};
	}
	// some file systems cannot flush a directory, and some directories may be written but not read
	return errno == EINVAL || errno == EACCES ? std::error_code() : LastError();
}

namespace {

std::error_code CloseAndRename(File& written, const std::string& path, const std::string& target)
{
	if (const std::error_code error = written.Close()) {
		return error;
	}
	return rename(path.c_str(), target.c_str()) == 0 ? std::error_code() : LastError();
}

using MoveFunction = std::error_code (*)(File& written, const std::string& path, const std::string& target);

std::error_code Replace(const std::string& target, std::string_view content, int access, MoveFunction move)
{
	const std::string path = target + ".new";
	unlink(path.c_str()); // a left-over may have wider rights
	File file;
	std::error_code error = file.Open(path, File::Mode::WriteNew, access);
	if (error) {
		return error;
	}
	error = file.Write(content.data(), content.size());
	if (!error) {
		error = move(file, path, target);
	}
	if (error) {
		unlink(path.c_str());
	}
	return error;
}

} // namespace

std::error_code ReplaceFile(const std::string& target, std::string_view content, int access)
{
	return Replace(target, content, access, MoveIntoPlace);
}

std::error_code ReplaceShortLivedFile(const std::string& target, std::string_view content)
{
	return Replace(target, content, ACCESS_NORMAL, CloseAndRename);
}

std::error_code MoveIntoPlace(File& written, const std::string& path, const std::string& target)
{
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
		const std::error_code error = LastError();
		unlink(to.c_str());
		return error;
	}
	return {};
}

} // namespace platform
