#pragma once

#include <cstdint>
#include <functional>

#include "daemon/runtime/ThreadTask.h"
#include "libs/common/Path.h"

/// Asks a disk in the background how much room it has. One that hangs answers late.
class CFreeSpaceTask : public CThreadTask {
public:
	/// @param onEnd runs on the main thread, in every case; it gets bytes, or -1 when nobody can tell
	CFreeSpaceTask(const CPath& folder, std::function<void(int64_t)> onEnd);

protected:
	void Entry() override { m_result = m_folder.GetFreeSpace(); }
	void OnExit() override;

private:
	CPath m_folder;
	std::function<void(int64_t)> m_onEnd;
	int64_t m_result = -1;
};
