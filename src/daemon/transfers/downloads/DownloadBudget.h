#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "daemon/transfers/peers/ClientRef.h"

/// Shares bytes so that nobody gets more than he wants, and nobody less than others who want more.
[[nodiscard]] std::vector<uint64_t> ShareFairly(uint64_t bytes, std::span<const uint64_t> wishes);

/// Keeps all sources together below the download limit of the user: in each tick they may send so many bytes.
/// Main thread only.
class CDownloadBudget {
public:
	/// @param senders whoever sends to any download
	void Share(std::span<const CClientRef> senders, std::chrono::milliseconds now);
	/// Counts what came packed: a few bytes on the line can be hundreds of megabytes in a second.
	void AddUnpacked(std::size_t bytes) { m_unpacked += bytes; }
	/// False when it was enough for this tick.
	[[nodiscard]] bool MayUnpack() const;

private:
	/// @param first what somebody gets who has sent nothing yet
	[[nodiscard]] uint64_t TakeWish(const CUpDownClient& sender, uint64_t first);

	uint64_t m_bytes = 0;    ///< that nobody has used so far
	uint64_t m_unpacked = 0; ///< in this tick
	std::chrono::milliseconds m_lastTick{0};
	std::map<uint32_t, uint64_t> m_shares; ///< in the last tick, by the remote-control ids of the senders
};
