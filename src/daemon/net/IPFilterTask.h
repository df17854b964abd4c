#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "daemon/net/BlockedRange.h"
#include "daemon/runtime/ThreadTask.h"
#include "data/RangeMap.h"
#include "libs/common/Path.h"

/// What a CIPFilterTask has found.
struct LoadedIPFilter {
	std::vector<BlockedRange> ranges;
	bool isWhole = true;          ///< false when there is a list that can't be read
	bool isUpdateRefused = false; ///< the fetched file is no list
};

/// Reads the two lists of the IP filter. What the user's own one says holds over the one that is fetched.
class CIPFilterTask : public CThreadTask {
public:
	using Receiver = std::function<void(LoadedIPFilter&)>;

	/// @param configDir ends with a separator
	/// @param level of the user: ranges below it are blocked
	/// @param hasDownload a fetched list is to take the place of the old one first, if it is one
	/// @param onEnd runs on the main thread, in every case
	CIPFilterTask(const wxString& configDir, uint8_t level, bool hasDownload, Receiver onEnd);

protected:
	void Entry() override;
	void OnExit() override;

private:
	void TakeDownload();
	void LoadFromFile(const CPath& path);
	void CollectBlocked();

	const wxString m_configDir;
	const uint8_t m_level;
	const bool m_hasDownload;
	Receiver m_onEnd;
	CRangeMap<uint8_t> m_rangeMap; ///< access levels
	LoadedIPFilter m_loaded;
};
