#pragma once

#include <chrono>
#include <map>

#include "libs/i2p/I2PAddress.h"

class CUpDownClient;

/// Remembers sources that failed, so that nobody asks them again too soon.
class CDeadSourceList {
public:
	/// Sources that can't be reached at all.
	static constexpr std::chrono::milliseconds GLOBAL_TIME = std::chrono::minutes(30);
	/// Sources that don't have one certain file.
	static constexpr std::chrono::milliseconds FILE_TIME = std::chrono::minutes(45);

	explicit CDeadSourceList(std::chrono::milliseconds deadTime) : m_deadTime(deadTime) {}

	void AddDeadSource(const CUpDownClient& source, std::chrono::milliseconds now);
	void Add(const CI2PAddress& source, std::chrono::milliseconds now);
	/// He is there after all.
	void RemoveDeadSource(const CUpDownClient& source);
	[[nodiscard]] bool IsDeadSource(const CUpDownClient& source, std::chrono::milliseconds now) const;

private:
	std::map<CI2PAddress, std::chrono::milliseconds> m_ends; ///< until when they count as dead
	std::chrono::milliseconds m_deadTime;
	std::chrono::milliseconds m_lastCleanUp{0};
};
