#pragma once

#include <functional>
#include <utility>

#include "daemon/files/AICHStore.h"
#include "daemon/files/DiskTask.h"

/// Puts the store of block hashes in order. Shared files that it doesn't hold can be hashed again afterwards.
class CAICHSyncTask : public CDiskTask<bool> {
public:
	/// @param onEnd runs on the main thread, in every case; false when the store is not in order
	CAICHSyncTask(CAICHStore& store, std::function<void(bool)> onEnd)
	    : CDiskTask(
	          "AICH Syncronizing", "", [&store] { return store.Open(); }, std::move(onEnd))
	{
	}
};
