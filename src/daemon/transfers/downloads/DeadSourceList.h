#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <unordered_map>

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
	[[nodiscard]] bool IsDeadSource(const CUpDownClient& source, std::chrono::milliseconds now) const;

private:
	struct Entry {
		uint32_t userDest = 0; ///< hash codes
		uint32_t udpDest = 0;
		std::chrono::milliseconds end{0};

		[[nodiscard]] bool IsSame(const Entry& other) const;
	};

	[[nodiscard]] static Entry MakeEntry(const CUpDownClient& source);

	std::unordered_multimap<uint32_t, Entry> m_entries; ///< by the hash code where the source can be called
	std::chrono::milliseconds m_deadTime;
	std::chrono::milliseconds m_lastCleanUp{0};
};
