#include "daemon/net/Accounts.h"

#include <gtest/gtest.h>

#include "libs/platform/Clock.h"

using namespace std::chrono_literals;

namespace {

constexpr CAccounts::Time NOW = 1'000s;

CI2PAddress DestOf(uint8_t number)
{
	CI2PAddress::Raw raw{};
	raw[0] = number;
	return CI2PAddress::FromBinary(raw);
}

const CI2PAddress STRANGER = DestOf(1);
const CI2PAddress OTHER = DestOf(2);

void WorkFor(std::chrono::microseconds time)
{
	for (const auto end = platform::ThreadTime() + time; platform::ThreadTime() < end;) {
	}
}

} // namespace

TEST(Accounts, AVisitCostsWhatItTakesAndWhatIsAnswered)
{
	CAccounts accounts;
	const std::size_t longest = accounts.GetMaxAnswer(NOW);
	{
		const CAccounts::Visit visit(accounts, STRANGER, NOW);
		WorkFor(120ms);
		accounts.OnSent(STRANGER, 1'000'000);
		accounts.OnSent(OTHER, 1'000'000); // he hasn't asked
	}
	accounts.OnSent(STRANGER, 1'000'000); // neither has he now
	EXPECT_FALSE(accounts.Admit(STRANGER, NOW));
	EXPECT_TRUE(accounts.Admit(OTHER, NOW));
	EXPECT_EQ(accounts.GetMaxAnswer(NOW), longest - 500'000);
	EXPECT_TRUE(accounts.Admit(STRANGER, NOW + 1s));
}

TEST(Accounts, AFloodLeavesTheSameForOthersAsItsAnswersDo)
{
	CAccounts accounts;
	const auto flood = [&](const CI2PAddress& who) {
		for (int i = 0; i < 20'000; ++i) {
			if (accounts.MayEnter(who, NOW)) {
				const CAccounts::Visit visit(accounts, who, NOW);
				(void)accounts.Admit(who, NOW);
			}
		}
	};
	for (uint8_t flooder = 10; flooder < 15; ++flooder) {
		flood(DestOf(flooder));
		EXPECT_FALSE(accounts.Admit(DestOf(flooder), NOW));
	}
	EXPECT_TRUE(accounts.Admit(STRANGER, NOW));
	accounts.AddWork(STRANGER, 9ms, NOW);
	accounts.AddWork(OTHER, 200ms, NOW);
	EXPECT_FALSE(accounts.Admit(STRANGER, NOW));
	EXPECT_TRUE(accounts.MayEnter(STRANGER, NOW)) << "it may be the answer to a search of ours";
	EXPECT_FALSE(accounts.MayEnter(OTHER, NOW));
}

TEST(Accounts, AnswersTakeHalfOfTheLine)
{
	CAccounts accounts;
	accounts.SetLine(50'000, NOW);
	{
		const CAccounts::Visit visit(accounts, STRANGER, NOW);
		accounts.OnSent(STRANGER, 2'500'000); // of 4,000,000
	}
	EXPECT_EQ(accounts.GetPause(STRANGER, NOW), 20s) << "he owes less, and there is more for others";
	EXPECT_TRUE(accounts.Admit(OTHER, NOW));
}

TEST(Accounts, WhoComesAgainWaitsAndGetsNoEmptyAnswers)
{
	CAccounts accounts;
	CAccounts::Time now = NOW;
	for (int i = 0; i < 20; ++i) {
		now += accounts.GetPause(STRANGER, now);
		const std::size_t longest = accounts.GetMaxAnswer(now);
		EXPECT_GE(longest, 900'000U) << i;
		const CAccounts::Visit visit(accounts, STRANGER, now);
		accounts.OnSent(STRANGER, longest);
	}
}

TEST(Accounts, WhomWeHaveChosenWaitsOnlyForWhatHeCostsHimself)
{
	CAccounts accounts;
	const CAccounts::Visit visit(accounts, OTHER, NOW);
	accounts.OnSent(OTHER, 5'000'000); // more than there is for all
	EXPECT_GT(accounts.GetPause(STRANGER, NOW), 0ms);
	EXPECT_EQ(accounts.GetPauseOfChosen(STRANGER, NOW), 0ms);
	EXPECT_GT(accounts.GetPauseOfChosen(OTHER, NOW), 0ms);
	accounts.AddWork(STRANGER, 20ms, NOW);
	EXPECT_GT(accounts.GetPauseOfChosen(STRANGER, NOW), 0ms);
}
