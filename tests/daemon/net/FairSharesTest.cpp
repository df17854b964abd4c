/*
 * Checks how CFairShares splits a common allowance among destinations. Use() adds to the debt of
 * one destination, time forgives debts at a set pace, and GetPause() tells how long a destination
 * has to wait before it may ask again. The room of a destination is what all debts together leave
 * of the limit, less its own debt. Time is handed in with each call, so minutes pass at once and
 * the sums come out exactly.
 */
#include "daemon/net/FairShares.h"

#include <gtest/gtest.h>

#include "libs/common/ByteOrder.h"

using namespace std::chrono_literals;

namespace {

CI2PAddress DestOf(uint32_t number)
{
	CI2PAddress::Raw raw{};
	// The 1 added keeps DestOf(0) from being all zeros.
	StoreLittleEndian(raw.data(), number + 1);
	return CI2PAddress::FromBinary(raw);
}

const CI2PAddress ANNA = DestOf(1);
const CI2PAddress BERT = DestOf(2);
const CI2PAddress CARL = DestOf(3);
constexpr CFairShares::Time START = 1'000s;

/// All ask whenever they may, for so much at once, and use what they get. Returns what each has got.
std::map<CI2PAddress, double> Compete(const std::map<CI2PAddress, double>& wishes, CFairShares::Time duration)
{
	// 1,000 are forgiven in a second, and 400 may be owed in all.
	CFairShares shares(1'000, 400);
	std::map<CI2PAddress, double> got;
	for (CFairShares::Time now = START; now < START + duration; now += 1ms) {
		for (const auto& [who, wish] : wishes) {
			if (shares.GetPause(who, now) == 0ms) {
				shares.Use(who, wish, now);
				got[who] += wish;
			}
		}
	}
	return got;
}

} // namespace

TEST(FairShares, WhoOwesMoreThanIsLeftForOthersWaitsToTheMillisecond)
{
	CFairShares shares(1'000, 400);
	EXPECT_EQ(shares.GetRoom(ANNA, START), 400);
	// 200 owed and 200 left is still no reason to wait. After 100 more it is 300 against 100, and
	// 100 ms forgive 100, which makes it 200 against 200 again.
	shares.Use(ANNA, 200, START);
	EXPECT_EQ(shares.GetPause(ANNA, START), 0ms);
	shares.Use(ANNA, 100, START); // 300 of 400: 100 are left
	EXPECT_EQ(shares.GetPause(ANNA, START), 100ms);
	EXPECT_EQ(shares.GetPause(BERT, START), 0ms);
	EXPECT_EQ(shares.GetPause(ANNA, START + 99ms), 1ms);
	EXPECT_EQ(shares.GetPause(ANNA, START + 100ms), 0ms);
	EXPECT_EQ(shares.GetRoom(ANNA, START + 300ms), 400);
}

TEST(FairShares, DebtsAreForgivenInEqualParts)
{
	CFairShares shares(1'000, 400);
	shares.Use(ANNA, 300, START);
	shares.Use(BERT, 50, START);
	// 350 are owed, and 100 ms forgive 100, half of it to each. That leaves Anna 250 and Bert 0,
	// so 150 of 400 are free; less her own 250, Anna has -100.
	EXPECT_EQ(shares.GetRoom(CARL, START + 100ms), 150) << "each has 50 less";
	EXPECT_EQ(shares.GetRoom(BERT, START + 100ms), 150) << "and Bert owes nothing any more";
	EXPECT_EQ(shares.GetRoom(ANNA, START + 100ms), -100);
	EXPECT_EQ(shares.GetRoom(ANNA, START + 200ms), 100) << "all is forgiven to her alone";
	shares.SetPace(100, START + 200ms);
	// At the new pace only 10 are forgiven in 100 ms: she owes 140 of her 150, 260 are left, and
	// 260 - 140 = 120.
	EXPECT_EQ(shares.GetRoom(ANNA, START + 300ms), 120);
}

TEST(FairShares, AllTogetherGetTheirPartAndEachTheSame)
{
	for (const double dear : {10, 150}) { // what one question costs
		const auto got = Compete({{ANNA, 10}, {BERT, dear}, {CARL, dear}}, 60s);
		for (const auto& [who, amount] : got) {
			// 60 seconds at 1,000 are 60,000 for three, whatever a single question costs.
			EXPECT_NEAR(amount, 20'000, 3'000) << dear;
		}
	}
}

TEST(FairShares, WhoAsksForLittleDoesNotNoticeThoseWhoAskForMuch)
{
	CFairShares shares(1'000, 400);
	unsigned refused = 0;
	for (CFairShares::Time now = START; now < START + 5s; now += 1ms) {
		for (uint32_t greedy = 10; greedy < 30; ++greedy) {
			if (shares.GetPause(DestOf(greedy), now) == 0ms) {
				shares.Use(DestOf(greedy), 5, now);
			}
		}
		if (now % 100ms == 0ms) { // 10 in a second
			refused += shares.GetPause(ANNA, now) == 0ms ? 0 : 1;
			// Charged even if she was refused, so her demand stays the same throughout.
			shares.Use(ANNA, 1, now);
		}
	}
	EXPECT_EQ(refused, 0U);
}

TEST(FairShares, NewDestinationsHaveNoShareOfTheirOwnInTheEnd)
{
	CFairShares shares(1'000, 400);
	double used = 0;
	for (uint32_t i = 0; i < 100'000; ++i) {
		// Ten new destinations in each millisecond, for 10 seconds: 10,000 are forgiven in that
		// time, and the first 400 were free.
		const CFairShares::Time now = START + std::chrono::milliseconds(i / 10);
		if (shares.GetPause(DestOf(i), now) == 0ms) {
			shares.Use(DestOf(i), 5, now);
			used += 5;
		}
	}
	EXPECT_NEAR(used, 10'400, 10) << "ten seconds' worth";
	for (uint32_t i = 0; i < 3 * CFairShares::MAX_DEBTORS; ++i) { // whatever they cost all the same
		shares.Use(DestOf(i), 1, START + 20s);
	}
	// 30 seconds forgive up to 30,000, enough for all that was charged above, so the limit is
	// whole again.
	EXPECT_EQ(shares.GetRoom(ANNA, START + 50s), 400);
}

TEST(FairShares, WhoHasUsedNothingOwesNothingHoweverManyDebtorsThereAre)
{
	CFairShares shares(1'000, 100'000);
	for (uint32_t i = 0; i < 3 * CFairShares::MAX_DEBTORS; ++i) {
		// Costs from 1 to 7, so that the debtors don't all owe the same.
		shares.Use(DestOf(i), 1 + i % 7, START);
	}
	const double rest = shares.GetRest(START);
	EXPECT_LT(rest, 0);
	// Beyond MAX_DEBTORS not everyone can be remembered singly, yet a newcomer must not inherit a
	// debt.
	EXPECT_EQ(shares.GetDebt(DestOf(1'000'000)), 0);
	shares.Use(DestOf(1'000'000), 50, START);
	EXPECT_EQ(shares.GetDebt(DestOf(1'000'000)), 50);
	EXPECT_EQ(shares.GetRest(START), rest - 50);
	EXPECT_EQ(shares.GetRest(START + 200s), 100'000);
}
