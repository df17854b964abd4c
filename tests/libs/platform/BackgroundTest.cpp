/*
 * Checks how a program goes to the background. Enter gives no value in the new process, and in the
 * starter an exit code: 0 after ReportStarted, otherwise that of the process that ended. The new
 * process leaves by _exit, or it would go on with the tests as a second copy.
 */
#include <array>
#include <csignal>
#include <cstdlib>
#include <unistd.h>

#include <gtest/gtest.h>

#include "libs/platform/Background.h"

TEST(Background, TheStarterWaitsUntilTheProgramIsUpOrHasFailed)
{
	platform::Background up;
	std::optional<int> exitCode = up.Enter();
	if (!exitCode) {
		up.ReportStarted();
		_exit(5);
	}
	EXPECT_EQ(exitCode, 0);

	platform::Background failing;
	exitCode = failing.Enter();
	if (!exitCode) {
		_exit(5);
	}
	EXPECT_EQ(exitCode, 5);
}

TEST(Background, UntilTheProgramIsUpCtrlCEndsBothProcesses)
{
	std::array<int, 2> pipeEnds{};
	ASSERT_EQ(pipe(pipeEnds.data()), 0);
	const auto [reading, writing] = pipeEnds;
	const pid_t job = fork();
	if (job == 0) {
		setpgid(0, 0); // as a shell does it
		platform::Background starting;
		if (const std::optional<int> exitCode = starting.Enter()) {
			_exit(*exitCode);
		}
		(void)!write(writing, "1", 1);
		sleep(60);
		(void)!write(writing, "2", 1);
		_exit(0);
	}
	// The pipe ends only when nobody can write to it any more, this process included.
	close(writing);
	char byte = 0;
	EXPECT_EQ(read(reading, &byte, 1), 1);
	kill(-job, SIGINT);
	// Reading 0 bytes shows that all processes of the job are gone and that none wrote the "2".
	EXPECT_EQ(read(reading, &byte, 1), 0);
	close(reading);
}
