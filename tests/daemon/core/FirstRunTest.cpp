/*
 * Checks which versions count as new and which text a first run shows.
 */
#include "daemon/core/FirstRun.h"

#include <gtest/gtest.h>

#include "support/TempDir.h"

TEST(FirstRun, EachVersionIsNewOnce)
{
	const TempDir dir;
	const std::string file = dir.File("lastversion");
	EXPECT_TRUE(RememberVersion(CPath(file), "1"));
	EXPECT_FALSE(RememberVersion(CPath(file), "1"));
	for (int version = 2; version <= 12; ++version) {
		EXPECT_TRUE(RememberVersion(CPath(file), std::to_string(version)));
	}
	EXPECT_FALSE(RememberVersion(CPath(file), "11"));
	// Twelve versions were new, and the ten latest remain, newest first: 1 and 2 have dropped out.
	EXPECT_EQ(ReadWholeFile(file), "12\n11\n10\n9\n8\n7\n6\n5\n4\n3\n");
}

TEST(FirstRun, OnlyATestingVersionWarnsOfItself)
{
	EXPECT_TRUE(GetFirstRunText("SVN").Contains("no warranty"));
	EXPECT_FALSE(GetFirstRunText("2.3.2.5").Contains("no warranty"));
}
