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
