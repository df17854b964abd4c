#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>

#include "daemon/net/FairShares.h"

/// What others have cost us lately: time of the main thread, and bytes of answers. File data isn't among
/// them, neither what we give nor what we get: for that there are slots.
///
/// Each kind of peer gets a quarter of the main thread and of the line, and each of that kind the same.
/// Whoever has used up his share waits: the next message on his stream is read later, his datagrams are
/// dropped. So a message that is cheap to send and dear to answer harms only those who send it, or others of
/// their kind.
///
/// Main thread only. Times never jump.
class CAccounts {
public:
	using Time = std::chrono::milliseconds;

	enum class Kind : uint8_t {
		Datagram, ///< a stranger who may have any number of destinations, as they cost him nothing
		Stream,   ///< a stranger who can be reached
		Chosen,   ///< somebody of whom we want something, or to whom we give it
	};

	/// Stands where a message is handled, until that is done: it measures the work, and what is sent to the
	/// same one meanwhile is his answer.
	class Visit {
	public:
		Visit(CAccounts& accounts, const CI2PAddress& who, Kind kind, Time now);
		~Visit();
		Visit(const Visit&) = delete;
		Visit& operator=(const Visit&) = delete;

	private:
		friend class CAccounts;
		CAccounts& m_accounts;
		const CI2PAddress m_who;
		Kind m_kind;
		const Time m_now;
		const std::chrono::microseconds m_start;
		bool m_isRefused = false;
		Visit* const m_outer;
	};

	/// @param bytesPerSecond that the line takes; 0 when nobody knows
	void SetLine(uint32_t bytesPerSecond, Time now);

	/// How long he has to wait until he may ask for something. While one of the chosen costs little, he never
	/// waits for what others cost.
	[[nodiscard]] Time GetPause(Kind kind, const CI2PAddress& who, Time now);

	// --- Datagrams
	/// We ask him something: for some minutes his datagrams are wanted.
	void Expect(const CI2PAddress& who, Time now);
	/// Before anybody knows what he sends.
	[[nodiscard]] Kind GetKindOfSender(const CI2PAddress& who, Time now) const;
	/// Whether he gets an answer now: for that nobody is chosen. When he doesn't, the visit costs him
	/// nothing: else a flood would leave nothing for all others.
	[[nodiscard]] bool Admit(const CI2PAddress& who, Time now);

	// --- For whoever answers the present visit
	/// How long the answer should be at most: there is as much left for others then. It doesn't matter what
	/// the asker has cost before: he waits for that, and gets no shorter answers.
	[[nodiscard]] std::size_t GetMaxAnswer(Time now);
	/// How long it should be if a shorter one does, too: the more others are answered now, the shorter.
	[[nodiscard]] std::size_t GetFairAnswer(Time now);
	/// The same for work that can be ended early.
	[[nodiscard]] std::chrono::microseconds GetMaxWork(Time now);

	void AddWork(Kind kind, const CI2PAddress& who, std::chrono::microseconds time, Time now);
	/// Something is sent to him that is no file data. Returns whether it is an answer, which counts: he is
	/// here.
	bool OnSent(const CI2PAddress& to, std::size_t bytes);

private:
	static constexpr double SHARE = 0.25;           ///< of everything, for each kind
	static constexpr double UNKNOWN_LINE = 400'000; ///< bytes in a second
	static constexpr double MICROSECONDS = 1'000'000;

	struct Account {
		/// At worst they all come at once: then the main thread is busy for a moment that nobody notices.
		CFairShares work{SHARE * MICROSECONDS, 0.2 * MICROSECONDS};
		/// Twice the longest answer that a peer can receive.
		CFairShares answers{SHARE * UNKNOWN_LINE, 4'000'000};
	};

	[[nodiscard]] Account& GetAccount(Kind kind) { return m_accounts[static_cast<std::size_t>(kind)]; }
	/// Of the present visit.
	[[nodiscard]] Account& GetAccount()
	{
		return GetAccount(m_visit == nullptr ? Kind::Stream : m_visit->m_kind);
	}

	std::array<Account, 3> m_accounts;
	Visit* m_visit = nullptr; ///< the present one
	std::map<CI2PAddress, Time> m_asked;
	Time m_nextForgetting{0};
};
