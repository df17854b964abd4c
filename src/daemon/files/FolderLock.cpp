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
	const std::string identity = platform::FolderLock::IdentityOf(path);
	const auto isTaken = [&] {
		const std::scoped_lock lock(mutex);
		return std::ranges::find(taken, identity, &platform::FolderLock::GetIdentity) != taken.end();
	};
	if (identity.empty() || isTaken()) {
		return true;
	}
	platform::FolderLock lock;
	if (const std::error_code error = lock.TryLock(path)) {
		return error != std::errc::resource_unavailable_try_again || isTaken();
	}
	const std::scoped_lock guard(mutex);
	taken.push_back(std::move(lock));
	return true;
}
