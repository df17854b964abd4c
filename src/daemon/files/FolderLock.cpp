#include "daemon/files/FolderLock.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "libs/common/Path.h"
#include "libs/platform/LockFile.h"

bool TakeDownloadFolder(const CPath& folder)
{
	static std::mutex mutex; // never held while the disk works
	static std::vector<platform::LockFile> taken;
	const std::string path = folder.GetNative();
	const auto isTaken = [&] {
		const std::scoped_lock lock(mutex);
		return std::ranges::any_of(taken, [&](const platform::LockFile& known) { return known.IsFor(path); });
	};
	if (isTaken()) {
		return true;
	}
	platform::LockFile lock;
	if (lock.TryLockFolder(path) == std::errc::resource_unavailable_try_again) {
		return isTaken(); // any other error: its disk knows no locks
	}
	const std::scoped_lock guard(mutex);
	taken.push_back(std::move(lock));
	return true;
}
