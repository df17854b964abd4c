#pragma once

#include <string>
#include <system_error>

#include "libs/platform/Descriptor.h"

namespace platform {

/// A lock between processes. The kernel holds it for this object and frees it however the process ends, so
/// a file that a crash left behind locks nobody out. The file itself stays: never delete it.
class LockFile {
public:
	/// Fails with `resource_unavailable_try_again` when somebody else holds the lock.
	[[nodiscard]] std::error_code TryLock(const std::string& path);
	/// Waits for as long as somebody else holds the lock.
	[[nodiscard]] std::error_code Lock(const std::string& path);
	/// Programs that tidy up delete empty files, and backups put others in their place. Then the one that is
	/// there now is locked. While the disk or the folder is elsewhere, the lock stays with it.
	void Renew(const std::string& path);
	void Unlock() { m_file.Close(); }

private:
	std::error_code Take(const std::string& path, int operation);

	Descriptor m_file;
};

} // namespace platform
