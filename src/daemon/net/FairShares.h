#pragma once

#include <chrono>
#include <cstddef>
#include <map>
#include <set>
#include <utility>

#include "libs/i2p/I2PAddress.h"

/// Something that strangers use up, and of which there is only so much in a second. What they have used they
/// owe. It is forgiven at one pace for all together, and each gets the same part of that. Whoever owes more
/// than is left for everybody else has to wait: so there is always something left for one more.
///
/// Takes little memory, however many they are. Times never jump.
class CFairShares {
public:
	using Time = std::chrono::milliseconds;

	/// @param limit what all may owe together
	CFairShares(double perSecond, double limit) : m_perSecond(perSecond), m_limit(limit) {}

	void SetPace(double perSecond, Time now);
	void Use(const CI2PAddress& who, double amount, Time now);
	/// What he owed at the last call with a time.
	[[nodiscard]] double GetDebt(const CI2PAddress& who) const;
	/// What all together can still use; negative after too much.
	[[nodiscard]] double GetRest(Time now);
	/// What is forgiven to each in a second, when one more comes to those who owe something.
	[[nodiscard]] double GetPart(Time now);
	/// How much he can use and still needs not wait; negative while he has to.
	[[nodiscard]] double GetRoom(const CI2PAddress& who, Time now);
	/// How long he has to wait, if nobody uses anything meanwhile. Longer when there are many debtors: else
	/// all who wait would come back again and again.
	[[nodiscard]] Time GetPause(const CI2PAddress& who, Time now);

	/// When more owe something, the smallest debts are nobody's: all wait for them, as for those of others.
	static constexpr std::size_t MAX_DEBTORS = 10'000;

private:
	using Debts = std::set<std::pair<double, CI2PAddress>>;

	void Forgive(Time now);
	void AddDebt(const CI2PAddress& debtor, double amount);
	void DisownSmallestDebt();

	double m_perSecond;
	const double m_limit;
	Time m_last{0};
	double m_forgiven = 0;                    ///< to whoever has owed something all the time since nobody did
	double m_total = 0;                       ///< that all owe now
	Debts m_debts;                            ///< by what m_forgiven will be when they owe nothing
	std::map<CI2PAddress, double> m_byDebtor; ///< the same numbers
};
