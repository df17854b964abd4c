/*
 * Checks that hidden typing ends with the scope of the object that hides it, and also when SIGINT
 * kills the process. It reads the ECHO flag of a pseudo-terminal on descriptor 0.
 */
#include "libs/platform/HiddenInput.h"

#include <csignal>
#include <cstdlib>

#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <gtest/gtest.h>

namespace {

/// Puts a terminal in the place of standard input.
void OpenTerminal()
{
	const int keyboard = posix_openpt(O_RDWR | O_NOCTTY);
	ASSERT_NE(keyboard, -1);
	ASSERT_EQ(grantpt(keyboard), 0);
	ASSERT_EQ(unlockpt(keyboard), 0);
	const int terminal = open(ptsname(keyboard), O_RDWR | O_NOCTTY);
	ASSERT_EQ(dup2(terminal, STDIN_FILENO), STDIN_FILENO);
}

bool ShowsInput()
{
	termios state{};
	EXPECT_EQ(tcgetattr(STDIN_FILENO, &state), 0);
	return (state.c_lflag & ECHO) != 0;
}

} // namespace

TEST(HiddenInput, TheTerminalShowsInputAgainOnEveryWayOut)
{
	OpenTerminal();
	{
		const platform::HiddenInput hidden;
		EXPECT_FALSE(ShowsInput());
	}
	EXPECT_TRUE(ShowsInput());

	const auto interrupt = [] {
		const platform::HiddenInput hidden;
		std::raise(SIGINT);
	};
	// The call runs in a child process on the same terminal, so the next check sees what the child
	// left behind.
	EXPECT_EXIT(interrupt(), testing::KilledBySignal(SIGINT), "");
	EXPECT_TRUE(ShowsInput());
}
