/*
 * Starts real programs and waits in an event loop until the log tells how they ended.
 */
#include <gtest/gtest.h>

#include "app/ChildProcess.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"

TEST(ChildProcess, ItsEndIsLoggedWithItsStatus)
{
	EventLoop loop;
	const CapturedLog log;
	const long pid = StartChild({"sh", "-c", "exit 3"}, std::make_unique<CTerminationProcess>("my command"));
	ASSERT_GT(pid, 0);
	const std::string line =
	    "Command 'my command' with pid '" + std::to_string(pid) + "' has finished with status code '3'.";
	EXPECT_TRUE(loop.RunUntil([&] { return log.Contains(line); }));
}

TEST(ChildProcess, DiscardedOutputNeverBlocksIt)
{
	EventLoop loop;
	const CapturedLog log;
	// More than any pipe holds; the test's own output stays clean.
	const std::vector<wxString> noisy{"sh", "-c", "yes | head -c 1000000; exit \"$1\"", "sh", "7"};
	// The shell takes the second "sh" as $0 and "7" as $1, so status 7 also shows that the
	// arguments arrive one by one.
	ASSERT_GT(StartChild(noisy, std::make_unique<CTerminationProcess>("noisy"), ChildOutput::Discarded), 0);
	EXPECT_TRUE(loop.RunUntil([&] { return log.Contains("has finished with status code '7'."); }));
}

TEST(ChildProcess, WhatCannotBeRunIsNotStarted)
{
	// The last two exist, but one is a file that isn't executable and the other a directory. Zero
	// stands for no process.
	for (const char* program : {"", "no-such-program-anywhere", "/etc/passwd", "/tmp"}) {
		EXPECT_EQ(StartChild({program}, std::make_unique<CTerminationProcess>(program)), 0) << program;
	}
}
