#pragma once

#include <functional>
#include <utility>

#include "daemon/runtime/ThreadTask.h"

class CAICHStore;

/// Puts the store of block hashes in order. Shared files that it doesn't hold can be hashed again afterwards.
class CAICHSyncTask : public CThreadTask {
public:
	/// @param onEnd runs on the main thread, in every case; false when the store is not in order
	CAICHSyncTask(CAICHStore& store, std::function<void(bool)> onEnd)
	    : CThreadTask("AICH Syncronizing", "", 0), m_store(store), m_onEnd(std::move(onEnd))
	{
	}

protected:
	void Entry() override;
	void OnExit() override;

private:
	CAICHStore& m_store;
	std::function<void(bool)> m_onEnd;
	bool m_isInOrder = false;
};
