#include "libs/platform/CopyFile.h"

#include <algorithm>
#include <climits>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace platform {

namespace {

constexpr std::size_t BLOCK = std::size_t(256) << 10;

/// DIRECTORY/.NAME.new, which is nobody else's file and is not shared. A long name is cut for it.
std::string NameBeside(const std::string& path)
{
	constexpr std::string_view ENDING = ".new";
	const std::size_t nameStart = path.rfind('/') + 1; // 0 without a slash
	const std::string name = "." + path.substr(nameStart);
	std::size_t length = std::min(name.size(), NAME_MAX - ENDING.size());
	while (length < name.size() && (name[length] & 0xC0) == 0x80) {
		--length; // not inside a UTF-8 character
	}
	return path.substr(0, nameStart).append(name, 0, length).append(ENDING);
}

std::error_code CopyContent(File& from, File& to, const std::function<bool()>& shouldStop)
{
	std::vector<char> block(BLOCK);
	std::size_t count = block.size();
	std::error_code error;
	while (!error && count == block.size()) {
		if (shouldStop && shouldStop()) {
			return std::make_error_code(std::errc::operation_canceled);
		}
		error = from.Read(block.data(), block.size(), count);
		if (!error) {
			error = to.Write(block.data(), count);
		}
	}
	return error;
}

std::error_code Commit(File& written, const std::string& path, const std::string& to, bool overwrite)
{
	if (overwrite) {
		return MoveIntoPlace(written, path, to);
	}
	std::error_code error = written.FlushToDisk();
	if (!error) {
		error = RenameWithoutReplacing(path, to);
	}
	return error ? error : FlushDirectoryOf(to);
}

} // namespace

std::error_code CopyFile(
    const std::string& from, const std::string& to, bool overwrite, const std::function<bool()>& shouldStop)
{
	File source;
	if (const std::error_code error = source.Open(from, File::Mode::Read)) {
		return error;
	}
	struct stat status {};
	if (fstat(source.GetDescriptor(), &status) == -1) {
		return LastError();
	}
	if (!overwrite && access(to.c_str(), F_OK) == 0) {
		return std::make_error_code(std::errc::file_exists);
	}
	const std::string path = NameBeside(to);
	unlink(path.c_str());
	File copy;
	if (const std::error_code error = copy.Open(path, File::Mode::WriteNew, status.st_mode & 0777)) {
		return error;
	}
	std::error_code error = CopyContent(source, copy, shouldStop);
	if (!error) {
		error = Commit(copy, path, to, overwrite);
	}
	if (error) {
		unlink(path.c_str());
	}
	return error;
}

} // namespace platform
