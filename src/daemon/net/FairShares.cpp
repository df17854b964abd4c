/*
 * Shares a steady allowance equally among all who owe something. Each debt is stored as an end on
 * a common scale, and what is owed is that end minus m_forgiven; so raising one number lowers all
 * debts at once. m_debts has the ends in order, m_byDebtor finds them by destination, and m_total
 * is the sum owed: all three must change together.
 */
#include "daemon/net/FairShares.h"

#include <algorithm>
#include <cmath>

void CFairShares::SetPace(double perSecond, Time now)
{
	// The time until now still counts at the old pace.
	Forgive(now);
	m_perSecond = perSecond;
}

void CFairShares::Forgive(Time now)
{
	constexpr double MILLISECONDS = 1'000;
	double left =
	    m_perSecond * static_cast<double>((now - std::exchange(m_last, now)).count()) / MILLISECONDS;
	while (!m_debts.empty()) {
		const auto least = m_debts.begin();
		const auto debtors = static_cast<double>(m_debts.size());
		// With debts of 100 and 300 and 300 to forgive, the first round takes 200 and clears the
		// smaller debt. The remaining 100 go to the other debtor, who still owes 100.
		const double untilPaid = (least->first - m_forgiven) * debtors;
		if (left < untilPaid) {
			m_forgiven += left / debtors;
			m_total -= left;
			return;
		}
		left -= untilPaid;
		m_total -= untilPaid;
		m_forgiven = least->first;
		m_byDebtor.erase(least->second);
		m_debts.erase(least);
	}
	// Nobody owes anything: what is left of the allowance isn't saved up, and rounding errors end
	// here.
	m_forgiven = m_total = 0;
}

double CFairShares::GetDebt(const CI2PAddress& who) const
{
	const auto debtor = m_byDebtor.find(who);
	return debtor == m_byDebtor.end() ? 0 : debtor->second - m_forgiven;
}

void CFairShares::Use(const CI2PAddress& who, double amount, Time now)
{
	Forgive(now);
	if (amount <= 0) {
		return;
	}
	AddDebt(who, amount);
	m_total += amount;
	if (m_byDebtor.size() > MAX_DEBTORS) {
		DisownSmallestDebt();
	}
}

void CFairShares::AddDebt(const CI2PAddress& debtor, double amount)
{
	double& end = m_byDebtor.try_emplace(debtor, m_forgiven).first->second;
	// The end is part of the key in m_debts, so the old entry must go before the number changes.
	m_debts.erase({end, debtor});
	end += amount;
	m_debts.emplace(end, debtor);
}

void CFairShares::DisownSmallestDebt()
{
	const CI2PAddress& nobody = CI2PAddress::null;
	const auto smallest =
	    std::ranges::find_if(m_debts, [&](const auto& debt) { return !(debt.second == nobody); });
	const double amount = smallest->first - m_forgiven;
	m_byDebtor.erase(smallest->second);
	m_debts.erase(smallest);
	// The debt only changes its owner, so m_total stays as it is.
	AddDebt(nobody, amount);
}

double CFairShares::GetRest(Time now)
{
	Forgive(now);
	return m_limit - m_total;
}

double CFairShares::GetPart(Time now)
{
	Forgive(now);
	return m_perSecond / static_cast<double>(m_debts.size() + 1);
}

double CFairShares::GetRoom(const CI2PAddress& who, Time now)
{
	return GetRest(now) - GetDebt(who);
}

CFairShares::Time CFairShares::GetPause(const CI2PAddress& who, Time now)
{
	const double room = GetRoom(who, now);
	if (room >= 0) {
		return Time(0);
	}
	const auto debtors = static_cast<double>(m_debts.size());
	const double ownPart = GetDebt(who) > 0 ? 1 / debtors : 0;
	// While he waits, the total shrinks at full pace and his own debt by his part. Lacking 500 at
	// 1'000 a second, one of four debtors waits 500 / 1'250 seconds, which is 400 ms.
	const double pause = -room * 1'000 / (m_perSecond * (1 + ownPart));
	return Time(static_cast<Time::rep>(std::ceil(std::max(pause, debtors))));
}
