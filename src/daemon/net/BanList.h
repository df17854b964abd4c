#pragma once

#include <chrono>
#include <map>

#include "libs/i2p/I2PAddress.h"

class CStatistics;

/// Who has misbehaved and is ignored for a while. Main thread only.
class CBanList {
public:
	static constexpr std::chrono::milliseconds BAN_TIME = std::chrono::seconds(10);

	/// The clock of the statistics is used.
	explicit CBanList(const CStatistics& statistics) : m_statistics(statistics) {}

	/// A second ban begins anew.
	void AddBannedClient(const CI2PAddress& dest);
	[[nodiscard]] bool IsBannedClient(const CI2PAddress& dest) const;
	[[nodiscard]] std::size_t GetCount() const { return m_bannedList.size(); }
	/// Once a second: forgets bans that are over.
	void Process();

private:
	const CStatistics& m_statistics;
	std::map<CI2PAddress, std::chrono::milliseconds> m_bannedList; ///< with the end of each ban
};
