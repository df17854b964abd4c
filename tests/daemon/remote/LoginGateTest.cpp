/*
 * Checks that a wrong password makes only its sender wait: of one second, 600 ms remain after 400
 * ms.
 */
#include "daemon/remote/LoginGate.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST(LoginGate, OnlyWhoeverGuessesHasToWait)
{
	CLoginGate gate(1s);
	EXPECT_EQ(gate.GetPause("thief", 5s), 0s);
	gate.OnWrongPassword("thief", 5s);
	EXPECT_EQ(gate.GetPause("thief", 5400ms), 600ms);
	EXPECT_EQ(gate.GetPause("user", 5400ms), 0s);
	EXPECT_EQ(gate.GetPause("thief", 6s), 0s);
}
