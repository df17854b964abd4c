/*
 * Locks download folders for this process and keeps the locks in a static list, so that they
 * outlive the call.
 */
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
	static std::mutex mutex;
	static std::vector<platform::FolderLock> taken;
	const std::string identity = platform::FolderLock::IdentityOf(folder.GetNative()); // the disk may hang
	const std::scoped_lock guard(mutex);
	// A folder without an identity can't be locked and is let through, as is one that this process
	// already holds.
	if (identity.empty() ||
	    std::ranges::find(taken, identity, &platform::FolderLock::GetIdentity) != taken.end()) {
		return true;
	}
	platform::FolderLock lock;
	if (const std::error_code error = lock.TryLock(identity)) {
		// Only a lock that is held elsewhere refuses the folder; other errors let it be used.
		return error != std::errc::resource_unavailable_try_again;
	}
	taken.push_back(std::move(lock));
	return true;
}
