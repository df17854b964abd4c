#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>

#include "daemon/remote/UpdateReply.h"

/// How much of what is new to our window one answer tells. All that its user does waits behind that answer,
/// for half a minute over a slow line. The window asks for the next one as soon as it has the last: so we see
/// how long it was under way.
class CPortionSize {
public:
	static constexpr std::size_t LEAST = std::size_t{64} << 10;

	/// The window asks.
	[[nodiscard]] std::size_t GetNext(std::chrono::milliseconds now)
	{
		constexpr std::chrono::milliseconds GOAL{4000}; // shorter ones would leave the line idle too often
		if (m_lastSize != 0) {
			const std::chrono::milliseconds passed = std::max(now - m_answered, std::chrono::milliseconds(1));
			const auto size = m_lastSize * static_cast<std::size_t>(GOAL.count()) /
			                  static_cast<std::size_t>(passed.count());
			m_next = std::clamp(size, LEAST, CUpdateReply::MAX_NEW);
			m_lastSize = 0;
		}
		return m_next;
	}
	/// It gets an answer of so many bytes, and there is more.
	void OnFull(std::size_t size, std::chrono::milliseconds now)
	{
		m_lastSize = size;
		m_answered = now;
	}

private:
	std::size_t m_next = LEAST;
	std::size_t m_lastSize = 0; ///< 0 unless the window is going to ask again at once
	std::chrono::milliseconds m_answered{0};
};
