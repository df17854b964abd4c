/*
 * Feeds CWrittenFiles with invented times, never sleeping, to check how the pause before the next
 * look at a file grows while it keeps changing. A second test bounds the processor time that a
 * flood of additions may take.
 */
#include "daemon/transfers/uploads/WrittenFiles.h"

#include <string>

#include <gtest/gtest.h>

using std::chrono::minutes;

TEST(WrittenFiles, OneThatIsWrittenAllTheTimeIsLookedAtLessAndLessOften)
{
	const CPath log("/shared/log");
	const CPath film("/shared/film");
	CWrittenFiles files;
	minutes now{100};
	for (const int pause : {1, 2, 4, 8, 10, 10}) {
		files.Add(log, now);
		files.Add(log, now); // both that its date is new and that it has changed meanwhile
		EXPECT_EQ(files.GetNextLook(), now + minutes(pause));
		// One second early the file still has time; exactly at the end of the pause it no longer
		// has.
		files.BeginLook(now + minutes(pause) - std::chrono::seconds(1), false);
		EXPECT_TRUE(files.HasTime(log));
		now += minutes(pause);
		files.BeginLook(now, false);
		EXPECT_FALSE(files.HasTime(log));
	}
	files.Add(log, now);
	files.Add(film, now);
	EXPECT_EQ(files.GetNextLook(), now + minutes(1)) << "the other one may be done soon";

	files.BeginLook(now, true);
	EXPECT_FALSE(files.HasTime(log)) << "the user wants it now";
	files.BeginLook(now, false); // the last one has found it at rest
	// A look without a following Add ends the series, so log starts at 1 minute again, not at 10.
	files.Add(log, now);
	EXPECT_EQ(files.GetNextLook(), now + minutes(1));
	files.Remove(log);
	EXPECT_EQ(files.GetNextLook(), std::nullopt);
}

TEST(WrittenFiles, AFolderThatWasJustCopiedIsNoWork)
{
	constexpr int FILES = 100'000;
	CWrittenFiles files;
	const std::clock_t start = std::clock();
	for (int i = 0; i < FILES; ++i) {
		files.Add(CPath("/shared/" + std::to_string(i)), minutes(i));
		ASSERT_EQ(files.GetNextLook(), minutes(1));
	}
	EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
}
