/*
 * Holds a flock on a file by keeping its descriptor open. TryLock and Lock differ only in whether
 * Take may wait; Renew tries a second lock and takes it over on success.
 */
#include "libs/platform/LockFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <utility>

#include "libs/platform/File.h"
#include "libs/platform/SystemCall.h"

namespace platform {

namespace {

/// False when the file that was opened has been deleted or replaced since: its lock would mean nothing.
bool IsStillAt(const Descriptor& file, const std::string& path)
{
	struct stat opened {};
	struct stat there {};
	return fstat(file.Get(), &opened) == 0 && stat(path.c_str(), &there) == 0 &&
	       opened.st_ino == there.st_ino && opened.st_dev == there.st_dev;
}

bool IsDeleted(const Descriptor& file)
{
	struct stat opened {};
	return fstat(file.Get(), &opened) == 0 && opened.st_nlink == 0;
}

} // namespace

std::error_code LockFile::TryLock(const std::string& path)
{
	return Take(path, LOCK_EX | LOCK_NB);
}

std::error_code LockFile::Lock(const std::string& path)
{
	return Take(path, LOCK_EX);
}

void LockFile::Renew(const std::string& path)
{
	LockFile present;
	if (IsDeleted(m_file) && !present.TryLock(path)) {
		m_file = std::move(present.m_file);
	}
}

std::error_code LockFile::Take(const std::string& path, int operation)
{
	// flock treats a second opening of a file as a stranger even in one process, so our old lock
	// would block the new one.
	Unlock();
	for (;;) {
		Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, ACCESS_PRIVATE));
		if (!file.IsOpen()) {
			return LastError();
		}
		if (const std::error_code error = ErrorOf(Insist([&] { return flock(file.Get(), operation); }))) {
			return error;
		}
		// Another process may replace the file between open and flock; this descriptor then
		// closes, and the next round opens the new file.
		if (IsStillAt(file, path)) {
			m_file = std::move(file);
			return {};
		}
	}
}

} // namespace platform
