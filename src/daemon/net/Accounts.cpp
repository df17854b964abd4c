/*
 * Charges peers for main thread time and for bytes of answers, with one pair of CFairShares for
 * each kind, and tells how long somebody must wait. A Visit makes itself the present one; OnSent
 * and the limits for answers look at it, and its destructor charges the time. Expect notes whom we
 * asked, from which GetKindOfSender tells the wanted from strangers. Admit puts the visit on the
 * datagram account, or makes its work free when it refuses.
 */
#include "daemon/net/Accounts.h"

#include <algorithm>
#include <utility>

#include "libs/platform/Clock.h"

namespace {

/// Until then an answer may come. Datagrams are slow, and questions are repeated.
constexpr CAccounts::Time TIME_TO_ANSWER = std::chrono::minutes(3);

} // namespace

CAccounts::Visit::Visit(CAccounts& accounts, const CI2PAddress& who, Kind kind, Time now)
    : m_accounts(accounts), m_who(who), m_kind(kind), m_now(now), m_start(platform::ThreadTime()),
      m_outer(std::exchange(accounts.m_visit, this))
{
}

CAccounts::Visit::~Visit()
{
	// Visits can be nested and must end in reverse order. The outer one's measurement runs on
	// meanwhile, so it includes the time of the inner one.
	m_accounts.m_visit = m_outer;
	if (!m_isRefused) {
		m_accounts.AddWork(m_kind, m_who, platform::ThreadTime() - m_start, m_now);
	}
}

void CAccounts::SetLine(uint32_t bytesPerSecond, Time now)
{
	for (Account& account : m_accounts) {
		account.answers.SetPace(SHARE * (bytesPerSecond == 0 ? UNKNOWN_LINE : bytesPerSecond), now);
	}
}

CAccounts::Time CAccounts::GetPause(Kind kind, const CI2PAddress& who, Time now)
{
	constexpr double LITTLE_WORK = 0.01 * MICROSECONDS;
	constexpr double SHORT_ANSWERS = 20'000; // bytes
	constexpr Time LONGEST{1'000};           // his own debt may be small long before that of others is
	Account& account = GetAccount(kind);
	// Both calls forgive debts up to now, so the GetDebt calls below, which take no time, see
	// current numbers.
	const Time pause = std::max(account.work.GetPause(who, now), account.answers.GetPause(who, now));
	if (kind != Kind::Chosen) {
		return pause;
	}
	const bool costsLittle =
	    account.work.GetDebt(who) <= LITTLE_WORK && account.answers.GetDebt(who) <= SHORT_ANSWERS;
	return costsLittle ? Time(0) : std::min(pause, LONGEST);
}

void CAccounts::Expect(const CI2PAddress& who, Time now)
{
	// Old entries are swept at most once in three minutes, and only here, so some outlive their
	// time. GetKindOfSender therefore checks the age itself.
	if (now >= m_nextForgetting) {
		m_nextForgetting = now + TIME_TO_ANSWER;
		std::erase_if(m_asked, [now](const auto& entry) { return now - entry.second > TIME_TO_ANSWER; });
	}
	m_asked.insert_or_assign(who, now);
}

CAccounts::Kind CAccounts::GetKindOfSender(const CI2PAddress& who, Time now) const
{
	const auto asked = m_asked.find(who);
	return asked != m_asked.end() && now - asked->second <= TIME_TO_ANSWER ? Kind::Chosen : Kind::Datagram;
}

bool CAccounts::Admit(const CI2PAddress& who, Time now)
{
	const bool isAdmitted = GetPause(Kind::Datagram, who, now) == Time(0);
	if (m_visit != nullptr) {
		m_visit->m_kind = Kind::Datagram;
		m_visit->m_isRefused = !isAdmitted;
	}
	return isAdmitted;
}

std::size_t CAccounts::GetMaxAnswer(Time now)
{
	// The rest can be negative, and converting that to an unsigned type would be undefined.
	return static_cast<std::size_t>(std::max(0.0, GetAccount().answers.GetRest(now) / 2));
}

std::size_t CAccounts::GetFairAnswer(Time now)
{
	constexpr double SOON = 5; // seconds, until all of them are out
	// At 100'000 bytes a second and with four debtors a part is 20'000, which allows 100'000
	// bytes.
	return static_cast<std::size_t>(SOON * GetAccount().answers.GetPart(now));
}

std::chrono::microseconds CAccounts::GetMaxWork(Time now)
{
	return std::chrono::microseconds(static_cast<int64_t>(std::max(0.0, GetAccount().work.GetRest(now) / 2)));
}

void CAccounts::AddWork(Kind kind, const CI2PAddress& who, std::chrono::microseconds time, Time now)
{
	constexpr std::chrono::microseconds LEAST{50}; ///< until a message has reached the one who measures
	GetAccount(kind).work.Use(who, static_cast<double>((time + LEAST).count()), now);
}

bool CAccounts::OnSent(const CI2PAddress& to, std::size_t bytes)
{
	const bool isAnswer = m_visit != nullptr && m_visit->m_who == to;
	if (isAnswer) {
		GetAccount().answers.Use(to, static_cast<double>(bytes), m_visit->m_now);
	}
	return isAnswer;
}
