#include "daemon/core/LogAccess.h"

#include <gtest/gtest.h>

#include "support/TempDir.h"

TEST(LogAccess, WholeLinesFromTheEnd)
{
	const TempDir dir;
	const std::string file = dir.File("logfile");
	WriteWholeFile(file, "one\ntwo\nthree \xff\n");
	for (const auto& [size, expected] : std::vector<std::pair<std::size_t, std::string>>{
	         {100, "one\ntwo\nthree ÿ\n"},
	         {16, "one\ntwo\nthree ÿ\n"},
	         {15, "two\nthree ÿ\n"},
	         {12, "two\nthree ÿ\n"},
	         {11, "three ÿ\n"},
	         {3, ""},
	     }) {
		EXPECT_EQ(ReadLogTail(file, size).utf8_string(), expected) << size;
	}
}

TEST(LogAccess, TellsWhyThereIsNothing)
{
	const TempDir dir;
	EXPECT_EQ(ReadLogTail(dir.File("logfile"), 100), "ERROR: can't open logfile");
	WriteWholeFile(dir.File("logfile"), "");
	EXPECT_EQ(ReadLogTail(dir.File("logfile"), 100), "WARNING: logfile is empty. Something is wrong.");
}
