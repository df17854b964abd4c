/*
 * Checks what a CPartFile works out from its plain fields, from status words and percentages to
 * the category filter and the summary text. The tests fill in the fields by hand, without a daemon
 * or a mirror, and compare the getters with fixed values. Where many combinations matter, they
 * stand in a table, so a new case is one more row.
 */
#include "gui/mirror/PartFile.h"

#include <gtest/gtest.h>

namespace {

// Fields other than these three keep their defaults, so a row shows the effect of the status, the
// stop flag and the transferring sources alone.
CPartFile File(PartFileStatus status, bool isStopped = false, uint16_t transferring = 0)
{
	CPartFile file;
	file.status = status;
	file.isStopped = isStopped;
	file.transferringSourceCount = transferring;
	return file;
}

TEST(PartFile, HasAWordForItsStatus)
{
	using enum PartFileStatus;
	// Rank 0 goes with a transferring source, not with one word: Insufficient with one source
	// keeps its text but ranks like Downloading. The stop flag turns Paused into Stopped, yet
	// leaves Completing and Complete as they are.
	for (const auto& [file, text, rank] : std::vector<std::tuple<CPartFile, const char*, int>>{
	         {File(Empty), "Waiting", 1},
	         {File(Ready, false, 2), "Downloading", 0},
	         {File(Hashing), "Hashing", 3},
	         {File(Paused), "Paused", 2},
	         {File(Paused, true), "Stopped", 2},
	         {File(Insufficient, false, 1), "Insufficient disk space", 0},
	         {File(Completing, true), "Completing", 4}, // the daemon stops what it moves
	         {File(Complete, true), "Complete", 5},
	     }) {
		EXPECT_EQ(file.GetStatusText(), text);
		EXPECT_EQ(file.GetStatusRank(), rank) << text;
	}
}

TEST(PartFile, CountsWithoutTrippingOverOddSizes)
{
	CPartFile file;
	// A fresh file must not lead to a division by zero: the percentage and ratio are 0, and the
	// remaining time is unknown.
	EXPECT_EQ(file.GetPercentCompleted(), 0);
	EXPECT_EQ(file.GetShareRatio(), 0);
	EXPECT_EQ(file.GetTimeRemaining(), std::nullopt);
	file.speed = 1024;
	file.size = 4096;
	file.completed = 2048;
	// (4096 - 2048) / 1024 gives 2 seconds.
	EXPECT_EQ(file.GetTimeRemaining(), 2U);
	// More completed than the size: a plain unsigned subtraction would wrap to a huge time, so 0
	// seconds and 100 percent are expected.
	file.completed = 5000;
	EXPECT_EQ(file.GetTimeRemaining(), 0U);
	EXPECT_EQ(file.GetPercentCompleted(), 100);
}

TEST(PartFile, IsPreviewableOnceAFilmHasItsStart)
{
	constexpr uint64_t START = 262'144;
	const auto isPreviewable = [](const char* name, uint64_t size, uint64_t firstGap) {
		CPartFile file;
		file.SetName(name);
		file.size = size;
		file.gaps.Init(size, false);
		// Gap ends are inclusive. A firstGap equal to the size stands for a whole file, which gets
		// no gap.
		if (firstGap < size) {
			file.gaps.AddGap(firstGap, size - 1);
		}
		return file.IsPreviewable();
	};
	EXPECT_TRUE(isPreviewable("a.avi", START, START));
	EXPECT_TRUE(isPreviewable("a.mp3", 2 * START, START));
	// One missing byte within the first 262144 is enough to refuse, and so is a whole file that is
	// one byte shorter than that.
	EXPECT_FALSE(isPreviewable("a.avi", 2 * START, START - 1));
	EXPECT_FALSE(isPreviewable("a.avi", START - 1, START));
	EXPECT_FALSE(isPreviewable("a.txt", START, START));
}

TEST(PartFile, IsShownInItsCategoryAsFarAsTheFilterLetsIt)
{
	using enum AllCategoryFilter;
	CPartFile file = File(PartFileStatus::Ready, false, 1);
	file.SetName("a.avi");
	file.category = 2;
	for (const auto& [tab, filter, isShown] : std::vector<std::tuple<unsigned, AllCategoryFilter, bool>>{
	         {0, All, true},
	         {1, All, false},
	         {0, AllOthers, false},
	         {2, AllOthers, true},
	         {2, Downloading, true},
	         {2, Waiting, false},
	         {0, Video, true},
	         {0, Audio, false},
	         {0, Text, false},
	         {0, Active, true},
	         {0, static_cast<AllCategoryFilter>(16), true},
	     }) {
		EXPECT_EQ(file.IsShownInCategory(tab, filter), isShown) << tab << " " << static_cast<int>(filter);
	}
	// A complete file may carry the stop flag, but the Stopped filter still leaves it out.
	EXPECT_FALSE(File(PartFileStatus::Complete, true).IsShownInCategory(0, Stopped));
}

TEST(PartFile, SumsItselfUpInAFewLines)
{
	CPartFile file = File(PartFileStatus::Paused);
	file.name = "a.txt";
	file.size = 1000;
	file.completed = 250;
	file.uploaded = 100;
	file.allTimeUploaded = 2500;
	file.requests = 1;
	file.allTimeRequests = 3;
	file.sourceCount = 4;
	// The ratio is the all-time upload over the size, 2500 / 1000 = 250%, not over the 250 bytes
	// that are completed.
	EXPECT_EQ(file.GetInfoSummary(), "File name: a.txt\n"
	                                 "File size: 1000 bytes\n"
	                                 "Share ratio: 250.00%\n"
	                                 "Uploaded: 100 bytes (2 kB)\n"
	                                 "Requested: 1 (3)\n"
	                                 "Accepted: 0 (0)\n"
	                                 "On Queue: 0\n"
	                                 "Complete sources: 0\n"
	                                 "Total sources: 0\n"
	                                 "Downloaded: 250 bytes (25.00%)\n"
	                                 "Sources: 4\n"
	                                 "Status: Paused\n");
}

} // namespace
