/*
 * Checks the texts for byte counts, speeds, short numbers and durations, mostly at the edges
 * between units. The unit is chosen before rounding, so a value just below an edge can show as
 * 1024.00 MB or 1000k.
 */
#include "data/SizeText.h"

#include <gtest/gtest.h>

TEST(SizeText, ByteCounts)
{
	// kB are cut, not rounded: 1536 / 1024 is 1.5 and gives 1 kB. From MB on there are decimals,
	// and they are rounded.
	for (const auto& [bytes, text] : std::vector<std::pair<uint64_t, const char*>>{
	         {0, "0 bytes"},
	         {1, "1 byte"},
	         {1023, "1023 bytes"},
	         {1536, "1 kB"},
	         {1'048'575, "1023 kB"},
	         {1'572'864, "1.50 MB"},
	         {1'073'741'823, "1024.00 MB"},
	         {1'073'741'824, "1.000 GB"},
	         {1'099'511'627'775, "1024.000 GB"},
	         {1'099'511'627'776, "1.000 TB"},
	     }) {
		EXPECT_EQ(FormatByteCount(bytes), text);
	}
}

TEST(SizeText, Speeds)
{
	EXPECT_EQ(FormatSpeed(1), "1 byte/sec");
	EXPECT_EQ(FormatSpeed(0), "0 bytes/sec");
	// Unlike byte counts, speeds in kB have two decimals.
	EXPECT_EQ(FormatSpeed(1024), "1.00 kB/s");
	EXPECT_EQ(FormatSpeed(1'048'576), "1.00 MB/s");
}

TEST(SizeText, ShortNumbers)
{
	// The steps here are powers of 1000, and thousands are rounded: 999.499 gives 999k, 999.999
	// gives 1000k.
	for (const auto& [count, text] : std::vector<std::pair<uint64_t, const char*>>{
	         {999, "999"},
	         {999'499, "999k"},
	         {999'999, "1000k"},
	         {1'234'567, "1.23M"},
	         {999'999'999, "1000.00M"},
	         {1'000'000'000, "1.00G"},
	         {1'000'000'000'000, "1.00T"},
	     }) {
		EXPECT_EQ(FormatShortNumber(count), text);
	}
}

TEST(SizeText, Durations)
{
	// Milliseconds show only below a minute. 90061 is 86400 + 3600 + 60 + 1, which gives one day,
	// 01:01, and drops the last second.
	for (const auto& [seconds, milliseconds, text] : std::vector<std::tuple<uint32_t, uint16_t, const char*>>{
	         {5, 0, "05 secs"},
	         {5, 250, "5.250 secs"},
	         {60, 250, "1:00 mins"},
	         {3599, 0, "59:59 mins"},
	         {3600, 0, "1:00 hours"},
	         {90'061, 0, "1 Days 01:01 hours"},
	     }) {
		EXPECT_EQ(FormatDuration(seconds, milliseconds), text);
	}
}
