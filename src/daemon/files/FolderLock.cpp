#include "daemon/files/FolderLock.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "libs/common/Path.h"
#include "libs/platform/FolderLock.h"

bool TakeDownloadFolder(const CPath& folder)
{
	static std::mutex mutex; // never held while the disk works
	static std::vector<platform::FolderLock> taken;
	const std::string path = folder.GetNative();
	const auto isTaken = [&] {
		const std::scoped_lock lock(mutex);
		return std::ranges::any_of(
		    taken, [&](const platform::FolderLock& known) { return known.IsFor(path); });
	};
	if (isTaken()) {
		return true;
	}
	platform::FolderLock lock;
	if (lock.TryLock(path) == std::errc::resource_unavailable_try_again) {
		return isTaken();
	}
	const std::scoped_lock guard(mutex);
	taken.push_back(std::move(lock));
	return true;
}
