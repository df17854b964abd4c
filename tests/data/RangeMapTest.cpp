/*
 * Checks a map of ranges with inclusive ends, in which a new range replaces what it covers. Older
 * ranges are cut, split or removed, and if the last argument of do_insert is true, touching ranges
 * with equal values become one. Fixed cases are compared as text of the form first-last:value,
 * random ones with a plain array.
 */
#include "data/RangeMap.h"

#include <array>
#include <random>
#include <string>

#include <gtest/gtest.h>

#include "support/Asserts.h"

namespace {

using Map = CRangeMap<uint8_t, uint8_t>;

std::string Text(const Map& map)
{
	std::string text;
	for (const auto& [first, range] : map) {
		text += (text.empty() ? "" : " ") + std::to_string(first) + "-" + std::to_string(range.last) + ":" +
		        std::to_string(range.value);
	}
	return text;
}

} // namespace

TEST(RangeMap, TheLastInsertHolds)
{
	struct Insert {
		uint8_t first, last, value;
	};
	struct Case {
		std::vector<Insert> inserts;
		const char* merged;
		const char* unmerged;
	};
	// In the third case 15-17 splits 10-20 into 10-14 and 18-20, which both keep their value. In
	// the fourth the values are equal, so merging restores 10-20. The cases with 0 and 255 reach
	// the ends of uint8_t, where the neighbouring key would wrap.
	for (const Case& c : std::vector<Case>{
	         {{{10, 20, 1}, {21, 30, 1}}, "10-30:1", "10-20:1 21-30:1"},
	         {{{21, 30, 1}, {10, 20, 1}}, "10-30:1", "10-20:1 21-30:1"},
	         {{{10, 20, 1}, {15, 17, 2}}, "10-14:1 15-17:2 18-20:1", "10-14:1 15-17:2 18-20:1"},
	         {{{10, 20, 1}, {15, 17, 1}}, "10-20:1", "10-14:1 15-17:1 18-20:1"},
	         {{{10, 20, 1}, {30, 40, 2}, {15, 35, 3}}, "10-14:1 15-35:3 36-40:2", "10-14:1 15-35:3 36-40:2"},
	         {{{0, 5, 1}, {0, 0, 2}}, "0-0:2 1-5:1", "0-0:2 1-5:1"},
	         {{{0, 5, 1}, {250, 255, 1}, {0, 255, 2}}, "0-255:2", "0-255:2"},
	     }) {
		Map merged;
		Map unmerged;
		for (const auto& [first, last, value] : c.inserts) {
			merged.do_insert(first, {last, value}, true);
			unmerged.do_insert(first, {last, value}, false);
		}
		EXPECT_EQ(Text(merged), c.merged);
		EXPECT_EQ(Text(unmerged), c.unmerged);
	}
}

TEST(RangeMap, AReversedRangeIsRefused)
{
	Map map;
	EXPECT_THROW(map.do_insert(7, {3, 1}, true), CInvalidParamsEx);
	EXPECT_NE(TakeLastAssertion(), "");
	EXPECT_EQ(map.size(), 0U);
}

TEST(RangeMap, AgreesWithAPlainTable)
{
	std::mt19937 random;
	for (int round = 0; round < 200; ++round) {
		Map map;
		std::array<uint8_t, 256> expected{};
		for (int i = 0; i < 30; ++i) {
			const auto first = static_cast<uint8_t>(random());
			// The remainder is at most 255 - first, so last lies between first and 255.
			const auto last = static_cast<uint8_t>(first + random() % (256U - first));
			// Values run from 1 to 3, which leaves 0 in both arrays to mean that no range covers a
			// key.
			const auto value = static_cast<uint8_t>(1 + random() % 3);
			// The result points at the range that now holds the insert; merging may have made it
			// wider than what was asked for.
			const auto covering = map.do_insert(first, {last, value}, true);
			ASSERT_TRUE(covering->first <= first && covering->second.last >= last);
			std::fill(expected.begin() + first, expected.begin() + last + 1, value);
		}
		std::array<uint8_t, 256> found{};
		uint8_t lastValue = 0;
		// One past the end of the previous range, as an int because 255 + 1 does not fit into
		// uint8_t. A range that starts exactly there must have another value.
		int next = 0;
		for (const auto& [first, range] : map) {
			ASSERT_TRUE(first > next || range.value != lastValue) << "neighbours were not merged";
			ASSERT_GE(first, next);
			std::fill(found.begin() + first, found.begin() + range.last + 1, range.value);
			next = range.last + 1;
			lastValue = range.value;
		}
		ASSERT_EQ(found, expected);
	}
}
