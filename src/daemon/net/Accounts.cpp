#include "daemon/net/Accounts.h"

#include <algorithm>
#include <utility>

#include "libs/platform/Clock.h"

CAccounts::Visit::Visit(CAccounts& accounts, const CI2PAddress& who, Time now)
    : m_accounts(accounts), m_who(who), m_now(now), m_start(platform::ThreadTime()),
      m_outer(std::exchange(accounts.m_visit, this))
{
}

CAccounts::Visit::~Visit()
{
	m_accounts.m_visit = m_outer;
	if (!m_isRefused) {
		m_accounts.AddWork(m_who, platform::ThreadTime() - m_start, m_now);
	}
}

void CAccounts::SetLine(uint32_t bytesPerSecond, Time now)
{
	m_answers.SetPace(SHARE * (bytesPerSecond == 0 ? UNKNOWN_LINE : bytesPerSecond), now);
}

CAccounts::Time CAccounts::GetPause(const CI2PAddress& who, Time now)
{
	return std::max(m_work.GetPause(who, now), m_answers.GetPause(who, now));
}

CAccounts::Time CAccounts::GetPauseOfChosen(const CI2PAddress& who, Time now)
{
	constexpr Time LONGEST{1'000}; // his own debt may be small long before that of others is
	const Time pause = std::min(GetPause(who, now), LONGEST);
	const bool costsLittle = m_work.GetDebt(who) <= LITTLE_WORK && m_answers.GetDebt(who) <= SHORT_ANSWERS;
	return costsLittle ? Time(0) : pause;
}

bool CAccounts::Admit(const CI2PAddress& who, Time now)
{
	const bool isAdmitted = GetPause(who, now) == Time(0);
	if (!isAdmitted && m_visit != nullptr) {
		m_visit->m_isRefused = true;
	}
	return isAdmitted;
}

bool CAccounts::MayEnter(const CI2PAddress& who, Time now)
{
	return m_work.GetRoom(who, now) >= 0 || m_work.GetDebt(who) <= LITTLE_WORK;
}

std::size_t CAccounts::GetMaxAnswer(Time now)
{
	return static_cast<std::size_t>(std::max(0.0, m_answers.GetRest(now) / 2));
}

std::chrono::microseconds CAccounts::GetMaxWork(Time now)
{
	return std::chrono::microseconds(static_cast<int64_t>(std::max(0.0, m_work.GetRest(now) / 2)));
}

void CAccounts::AddWork(const CI2PAddress& who, std::chrono::microseconds time, Time now)
{
	constexpr std::chrono::microseconds LEAST{50}; ///< until a message has reached the one who measures
	m_work.Use(who, static_cast<double>((time + LEAST).count()), now);
}

bool CAccounts::OnSent(const CI2PAddress& to, std::size_t bytes)
{
	const bool isAnswer = m_visit != nullptr && m_visit->m_who == to;
	if (isAnswer) {
		m_answers.Use(to, static_cast<double>(bytes), m_visit->m_now);
	}
	return isAnswer;
}
