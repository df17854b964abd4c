#pragma once

#include <cstdint>

#include "daemon/runtime/ThreadTask.h"
#include "libs/common/Path.h"

/// Sets disk space aside for a new download. Posts a CAllocFinishedEvent in every case.
class CAllocateFileTask : public CThreadTask {
public:
	/// @param dataFile the ".part" file, which exists
	/// @param reserve bytes that must stay free on the disk
	/// @param paused comes back in the event
	CAllocateFileTask(const CPath& dataFile, uint64_t size, uint64_t reserve, uint32_t owner, bool paused);

protected:
	void Entry() override;
	void OnExit() override;

private:
	[[nodiscard]] std::error_code Allocate() const;

	CPath m_dataFile;
	uint64_t m_size;
	uint64_t m_reserve;
	uint32_t m_owner;
	bool m_paused;
	int m_result;
};
