#pragma once

#include <chrono>
#include <cstdint>
#include <unordered_map>

class CStatistics;

/// Who has misbehaved and is ignored for a while. Peers go by the hash code of a destination of theirs.
/// Main thread only.
class CBanList {
public:
	static constexpr std::chrono::milliseconds BAN_TIME = std::chrono::seconds(10);

	/// The statistics count who is banned, and their clock is used.
	explicit CBanList(CStatistics& statistics) : m_statistics(statistics) {}

	/// A second ban begins anew.
	void AddBannedClient(uint32_t hash);
	void RemoveBannedClient(uint32_t hash);
	[[nodiscard]] bool IsBannedClient(uint32_t hash) const;
	/// Once a second: forgets bans that are over.
	void Process();

private:
	CStatistics& m_statistics;
	std::unordered_map<uint32_t, std::chrono::milliseconds> m_bannedList; ///< with the end of each ban
};
