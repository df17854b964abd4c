#pragma once

#include <cstdint>
#include <functional>

#include "daemon/files/AICHHashSet.h"
#include "daemon/files/DiskTask.h"

/// Gathers what another client needs to repair a part of a file that we have.
class CRecoveryDataTask : public CDiskTask<RecoveryData> {
public:
	/// @param client who has asked: nobody gets a second task while his first one waits
	/// @param file whose HasRecoveryData says that this can work
	/// @param onEnd runs on the main thread, in every case
	CRecoveryDataTask(uint32_t client, const CAICHHashSet& file, uint64_t partStart, CAICHStore& store,
	    std::function<void(const RecoveryData&)> onEnd);
};
