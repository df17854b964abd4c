#pragma once

#include <chrono>
#include <cstdint>

/// How fast a source sends, smoothed over 10 seconds.
class CTransferRate {
public:
	/// A transfer begins.
	void Start(std::chrono::milliseconds now);
	void Add(std::size_t bytes) { m_bytes += bytes; }
	/// Takes in what was added since the last call.
	void Update(std::chrono::milliseconds now);

	[[nodiscard]] float GetKBps() const { return m_kBps; }
	/// Nothing has come for so long that the rate tells only of the past.
	[[nodiscard]] bool IsSilent(std::chrono::milliseconds now) const;
	[[nodiscard]] std::chrono::milliseconds GetStart() const { return m_start; }
	/// How long all transfers took.
	[[nodiscard]] std::chrono::milliseconds GetDuration() const { return m_duration; }

private:
	float m_kBps = 0;
	uint64_t m_bytes = 0;
	std::chrono::milliseconds m_start{0};
	std::chrono::milliseconds m_lastUpdate{0};
	std::chrono::milliseconds m_duration{0};
};
