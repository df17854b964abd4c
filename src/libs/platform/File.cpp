/*
 * Carries out file operations with plain system calls and turns what they report into error codes.
 * Open checks what it got before it keeps the descriptor; the other methods need that descriptor
 * and share its one position, so a Read goes on where the last one ended. ReadWholeFile puts Open,
 * GetLength and Read together.
 */
#include "libs/platform/File.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

constexpr uint64_t MAX_WHOLE_FILE = uint64_t{1} << 30; ///< none of ours is that long, but a hole may be

int FlagsOf(File::Mode mode)
{
	switch (mode) {
	case File::Mode::Write:
		return O_WRONLY | O_CREAT | O_TRUNC;
	case File::Mode::ReadWrite:
		return O_RDWR;
	case File::Mode::Append:
		return O_WRONLY | O_CREAT | O_APPEND;
	case File::Mode::AppendNew:
		return O_WRONLY | O_CREAT | O_APPEND | O_TRUNC;
	case File::Mode::WriteNew:
		return O_WRONLY | O_CREAT | O_EXCL;
	case File::Mode::ReadQuietly:
		return O_RDONLY | O_NOATIME;
	case File::Mode::Read:
		break;
	}
	return O_RDONLY;
}

} // namespace

std::error_code File::Open(const std::string& path, Mode mode, int access)
{
	m_descriptor.Close();
	const auto openWith = [&](int flag) {
		return Insist([&] { return open(path.c_str(), FlagsOf(mode) | O_CLOEXEC | flag, access); });
	};
	// Without O_NONBLOCK the opening of a pipe waits for somebody at its other end.
	Descriptor opened(openWith(O_NONBLOCK));
	// Without the flag the open waits until the holder has given up its lease.
	if (!opened.IsOpen() && errno == EWOULDBLOCK) { // a file server has it, and gives it back when asked
		opened = Descriptor(openWith(0));
	}
	// O_NOATIME is granted only to the owner or a privileged process. The second call has the mode
	// Read, so it can't come back here.
	if (!opened.IsOpen() && errno == EPERM && mode == Mode::ReadQuietly) { // somebody else owns it
		return Open(path, Mode::Read);
	}
	if (!opened.IsOpen()) {
		return LastError();
	}
	struct stat status {};
	if (fstat(opened.Get(), &status) == -1) {
		return LastError();
	}
	if (S_ISDIR(status.st_mode)) {
		return std::make_error_code(std::errc::is_a_directory);
	}
	if (S_ISFIFO(status.st_mode)) {
		return std::make_error_code(std::errc::invalid_seek);
	}
	m_descriptor = std::move(opened);
	return {};
}

std::error_code File::Read(void* to, std::size_t size, std::size_t& count)
{
	count = 0;
	// A read may bring less than was asked for, so only 0 counts as the end: of 10 bytes asked
	// with 6 left, the first round gets 6, the second 0.
	while (count < size) {
		const ssize_t part =
		    Insist([&] { return read(m_descriptor.Get(), static_cast<char*>(to) + count, size - count); });
		if (part == -1) {
			return LastError();
		}
		if (part == 0) {
			break;
		}
		count += static_cast<std::size_t>(part);
	}
	return {};
}

std::error_code File::Write(const void* from, std::size_t size, std::size_t* count)
{
	std::size_t written = 0;
	std::error_code error;
	// On a disk that fills up a write may first take a part and fail only in the next round; count
	// then tells that part.
	while (written < size && !error) {
		const ssize_t part = Insist([&] {
			return write(m_descriptor.Get(), static_cast<const char*>(from) + written, size - written);
		});
		if (part == -1) {
			error = LastError();
		} else {
			written += static_cast<std::size_t>(part);
		}
	}
	if (count != nullptr) {
		*count = written;
	}
	return error;
}

std::error_code File::Seek(uint64_t position)
{
	return ErrorOf(lseek(m_descriptor.Get(), static_cast<off_t>(position), SEEK_SET));
}

uint64_t File::GetPosition() const
{
	// A failed lseek gives -1, which would otherwise become a huge unsigned position.
	return static_cast<uint64_t>(std::max<off_t>(0, lseek(m_descriptor.Get(), 0, SEEK_CUR)));
}

std::error_code File::GetLength(uint64_t& length) const
{
	struct stat status {};
	const std::error_code error = ErrorOf(fstat(m_descriptor.Get(), &status));
	length = static_cast<uint64_t>(status.st_size);
	return error;
}

uint64_t File::GetLength() const
{
	uint64_t length = 0;
	return GetLength(length) ? 0 : length;
}

std::error_code File::SetLength(uint64_t length)
{
	return ErrorOf(Insist([&] { return ftruncate(m_descriptor.Get(), static_cast<off_t>(length)); }));
}

std::error_code File::FlushToDisk()
{
	return ErrorOf(Insist([&] { return fsync(m_descriptor.Get()); }));
}

std::error_code ReadWholeFile(const std::string& path, std::string& content)
{
	File file;
	std::error_code error = file.Open(path, File::Mode::Read);
	const uint64_t length = error ? 0 : file.GetLength();
	if (length > MAX_WHOLE_FILE) {
		error = std::make_error_code(std::errc::file_too_large);
	}
	if (!error) {
		std::size_t count = 0;
		// The file may be cut between GetLength and Read, so the second resize keeps only what
		// came. When Open fails or the file is too long, content stays as it was.
		content.resize(length);
		error = file.Read(content.data(), content.size(), count);
		content.resize(count);
	}
	return error;
}

} // namespace platform
