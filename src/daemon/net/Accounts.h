#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>

#include "daemon/net/FairShares.h"

/// What each stranger has cost us lately: time of the main thread, and bytes of answers. File data isn't
/// among them, neither what we give nor what we get: for that there are slots.
///
/// All strangers together get half of the main thread and half of the line, each of them the same. Whoever
/// has used up his share waits: the next message on his stream is read later, his datagrams are dropped. So a
/// message that is cheap to send and dear to answer harms only those who send it.
///
/// Main thread only. Times never jump.
class CAccounts {
public:
	using Time = std::chrono::milliseconds;

	/// Stands where a message is handled, until that is done: it measures the work, and what is sent to the
	/// same one meanwhile is his answer.
	class Visit {
	public:
		Visit(CAccounts& accounts, const CI2PAddress& who, Time now);
		~Visit();
		Visit(const Visit&) = delete;
		Visit& operator=(const Visit&) = delete;

	private:
		friend class CAccounts;
		CAccounts& m_accounts;
		const CI2PAddress m_who;
		const Time m_now;
		const std::chrono::microseconds m_start;
		bool m_isRefused = false;
		Visit* const m_outer;
	};

	/// @param bytesPerSecond that the line takes; 0 when nobody knows
	void SetLine(uint32_t bytesPerSecond, Time now);

	/// How long he has to wait until he may ask for something.
	[[nodiscard]] Time GetPause(const CI2PAddress& who, Time now);
	/// The same for one of the few whom we have chosen ourselves. While he costs little, he never waits for
	/// what others cost.
	[[nodiscard]] Time GetPauseOfChosen(const CI2PAddress& who, Time now);
	/// Whether he gets an answer now. When he doesn't, the visit costs him nothing: else a flood would leave
	/// nothing for all others.
	[[nodiscard]] bool Admit(const CI2PAddress& who, Time now);
	/// The same before anybody knows what he sends. It may be an answer to us: so he is only stopped when he
	/// has cost much himself, whatever others cost.
	[[nodiscard]] bool MayEnter(const CI2PAddress& who, Time now);
	/// How long an answer should be at most: there is as much left for others then. It doesn't matter what
	/// the asker has cost before: he waits for that, and gets no shorter answers.
	[[nodiscard]] std::size_t GetMaxAnswer(Time now);
	/// The same for work that can be ended early.
	[[nodiscard]] std::chrono::microseconds GetMaxWork(Time now);

	void AddWork(const CI2PAddress& who, std::chrono::microseconds time, Time now);
	/// Something is sent to him that is no file data. Returns whether it is an answer, which counts: he is
	/// here.
	bool OnSent(const CI2PAddress& to, std::size_t bytes);

private:
	static constexpr double SHARE = 0.5;            ///< of everything, for strangers
	static constexpr double UNKNOWN_LINE = 400'000; ///< bytes in a second
	static constexpr double MICROSECONDS = 1'000'000;
	static constexpr double LITTLE_WORK = 0.01 * MICROSECONDS;
	static constexpr double SHORT_ANSWERS = 20'000; ///< bytes

	CFairShares m_work{SHARE * MICROSECONDS, 0.2 * MICROSECONDS};
	CFairShares m_answers{SHARE * UNKNOWN_LINE, 4'000'000};
	Visit* m_visit = nullptr; ///< the present one
};
