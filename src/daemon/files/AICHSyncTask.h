#pragma once

#include "daemon/runtime/ThreadTask.h"

class CAICHStore;

/// Puts the store of block hashes in order, then posts a TASK_EVT_AICH_SYNCHRONISED.
class CAICHSyncTask : public CThreadTask {
public:
	explicit CAICHSyncTask(CAICHStore& store) : CThreadTask("AICH Syncronizing", "", 0), m_store(store) {}

protected:
	void Entry() override;

private:
	CAICHStore& m_store;
};
