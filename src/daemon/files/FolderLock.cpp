#include "daemon/files/FolderLock.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "libs/common/Path.h"
#include "libs/platform/LockFile.h"

bool TakeDownloadFolder(const CPath& folder)
{
	static std::vector<platform::LockFile> taken;
	const std::string path = folder.GetNative();
	if (std::ranges::any_of(taken, [&](const platform::LockFile& lock) { return lock.IsFor(path); })) {
		return true;
	}
	platform::LockFile lock;
	if (lock.TryLockFolder(path) == std::errc::resource_unavailable_try_again) {
		return false; // any other error: its disk knows no locks
	}
	taken.push_back(std::move(lock));
	return true;
}
