#include "daemon/remote/LoginGate.h"

#include <gtest/gtest.h>

#include "support/EventLoop.h"

using namespace std::chrono_literals;

TEST(LoginGate, AfterAWrongPasswordTheCallersTakeTurns)
{
	EventLoop loop;
	CLoginGate gate(10ms);
	std::string turns;
	const auto enter = [&](const char* who, const char* address, bool isRight) {
		gate.Enter(who, address, [&turns, who, isRight] {
			turns += who;
			return isRight;
		});
	};
	enter("a", "thief", false);
	EXPECT_EQ(turns, "a");
	const char* gone = "gone ";
	enter("b", "thief", false);
	enter(gone, "thief", false);
	enter("c", "thief", false);
	enter("USER", "home", true);
	gate.Leave(gone);
	EXPECT_EQ(turns, "a");
	EXPECT_TRUE(loop.RunUntil([&] { return turns.size() >= 6; }));
	EXPECT_EQ(turns, "aUSERb");
	EXPECT_TRUE(loop.RunUntil([&] { return turns.size() == 7; }));
	EXPECT_EQ(turns, "aUSERbc");
}

TEST(LoginGate, WhoeverKnewThePasswordIsNextAgain)
{
	EventLoop loop;
	CLoginGate gate(10ms);
	std::string turns;
	const auto enter = [&](const char* caller, bool isRight) {
		gate.Enter(caller, caller, [&turns, caller, isRight] {
			turns += caller;
			return isRight;
		});
	};
	for (const char* const next : {"a", "USER", "b", "a", "USER"}) {
		enter(next, next == std::string("USER"));
	}
	EXPECT_TRUE(loop.RunUntil([&] { return turns == "aUSERbUSERa"; })) << turns;
}
