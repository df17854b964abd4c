#pragma once

#include <cstdint>
#include <functional>

#include "daemon/runtime/ThreadTask.h"
#include "libs/common/Path.h"

/// Sets disk space aside for a new download.
class CAllocateFileTask : public CThreadTask {
public:
	/// @param dataFile the ".part" file, which exists
	/// @param reserve bytes that must stay free on the disk
	/// @param onEnd runs on the main thread, in every case; it gets 0 or the system's error number
	CAllocateFileTask(const CPath& dataFile, uint64_t size, uint64_t reserve, std::function<void(int)> onEnd);

protected:
	void Entry() override;
	void OnExit() override;

private:
	[[nodiscard]] std::error_code Allocate() const;

	CPath m_dataFile;
	uint64_t m_size;
	uint64_t m_reserve;
	std::function<void(int)> m_onEnd;
	int m_result;
};
