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

using Kind = CAccounts::Kind;

/// Whether somebody who costs little is let through while 40 others of his kind, or of another one, cost as
/// much as they may.
bool IsHeardAmong(Kind kind, Kind others)
{
	CAccounts accounts;
	unsigned waits = 0;
	for (CAccounts::Time now = NOW; now < NOW + 2s; now += 1ms) {
		for (uint8_t i = 10; i < 50; ++i) {
			if (accounts.GetPause(others, DestOf(i), now) == 0ms) {
				accounts.AddWork(others, DestOf(i), 100us, now);
			}
		}
		if (now % 100ms == 0ms) {
			waits += accounts.GetPause(kind, STRANGER, now) == 0ms ? 0 : 1;
			accounts.AddWork(kind, STRANGER, 100us, now);
		}
	}
	return waits == 0;
}

} // namespace

TEST(Accounts, AVisitCostsWhatItTakesAndWhatIsAnswered)
{
	CAccounts accounts;
	const std::size_t longest = accounts.GetMaxAnswer(NOW);
	{
		const CAccounts::Visit visit(accounts, STRANGER, Kind::Stream, NOW);
		WorkFor(120ms);
		accounts.OnSent(STRANGER, 1'000'000);
		accounts.OnSent(OTHER, 1'000'000); // he hasn't asked
	}
	accounts.OnSent(STRANGER, 1'000'000); // neither has he now
	EXPECT_GT(accounts.GetPause(Kind::Stream, STRANGER, NOW), 0ms);
	EXPECT_EQ(accounts.GetPause(Kind::Stream, OTHER, NOW), 0ms);
	EXPECT_EQ(accounts.GetMaxAnswer(NOW), longest - 500'000);
	EXPECT_EQ(accounts.GetPause(Kind::Stream, STRANGER, NOW + 1s), 0ms);
}

TEST(Accounts, NobodyWhoCostsLittleWaitsForThoseWhoCostMuch)
{
	for (const Kind kind : {Kind::Datagram, Kind::Stream, Kind::Chosen}) {
		for (const Kind others : {Kind::Datagram, Kind::Stream, Kind::Chosen}) {
			EXPECT_TRUE(IsHeardAmong(kind, others)) << int(kind) << " among " << int(others);
		}
	}
}

TEST(Accounts, AFloodOfDatagramsLeavesTheSameForOthersAsItsAnswersDo)
{
	CAccounts accounts;
	for (int i = 0; i < 20'000; ++i) {
		const CI2PAddress flooder = DestOf(static_cast<uint8_t>(10 + i % 5));
		const CAccounts::Visit visit(accounts, flooder, Kind::Chosen, NOW);
		(void)accounts.Admit(flooder, NOW);
	}
	EXPECT_FALSE(accounts.Admit(DestOf(10), NOW));
	EXPECT_TRUE(accounts.Admit(STRANGER, NOW));
}

TEST(Accounts, WhomWeAskIsChosenUntilHeMayHaveAnswered)
{
	CAccounts accounts;
	EXPECT_EQ(accounts.GetKindOfSender(STRANGER, NOW), Kind::Datagram);
	accounts.Expect(STRANGER, NOW);
	accounts.Expect(OTHER, NOW + 2min);
	EXPECT_EQ(accounts.GetKindOfSender(STRANGER, NOW + 3min), Kind::Chosen);
	EXPECT_EQ(accounts.GetKindOfSender(STRANGER, NOW + 4min), Kind::Datagram);
	EXPECT_EQ(accounts.GetKindOfSender(OTHER, NOW + 4min), Kind::Chosen);
}

TEST(Accounts, AnswersTakeAQuarterOfTheLine)
{
	CAccounts accounts;
	accounts.SetLine(50'000, NOW);
	{
		const CAccounts::Visit visit(accounts, STRANGER, Kind::Stream, NOW);
		accounts.OnSent(STRANGER, 2'500'000); // of 4,000,000
	}
	EXPECT_EQ(accounts.GetPause(Kind::Stream, STRANGER, NOW), 40s) << "he owes less, and others can use more";
	EXPECT_EQ(accounts.GetPause(Kind::Stream, OTHER, NOW), 0ms);
}

TEST(Accounts, WhoComesAgainWaitsAndGetsNoEmptyAnswers)
{
	CAccounts accounts;
	CAccounts::Time now = NOW;
	for (int i = 0; i < 20; ++i) {
		now += accounts.GetPause(Kind::Stream, STRANGER, now);
		const CAccounts::Visit visit(accounts, STRANGER, Kind::Stream, now);
		const std::size_t longest = accounts.GetMaxAnswer(now);
		EXPECT_GE(longest, 900'000U) << i;
		accounts.OnSent(STRANGER, longest);
	}
}

TEST(Accounts, WhomWeHaveChosenWaitsOnlyForWhatHeCostsHimself)
{
	CAccounts accounts;
	const CAccounts::Visit visit(accounts, OTHER, Kind::Chosen, NOW);
	accounts.OnSent(OTHER, 5'000'000); // more than there is for all
	EXPECT_EQ(accounts.GetPause(Kind::Chosen, STRANGER, NOW), 0ms);
	EXPECT_GT(accounts.GetPause(Kind::Chosen, OTHER, NOW), 0ms);
	accounts.AddWork(Kind::Chosen, STRANGER, 20ms, NOW);
	EXPECT_GT(accounts.GetPause(Kind::Chosen, STRANGER, NOW), 0ms);
}
