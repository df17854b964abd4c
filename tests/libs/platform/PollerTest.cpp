/*
 * Checks that a descriptor taken out of the poller gives no more events, even while a duplicate
 * keeps its socket open.
 */
#include <array>
#include <sys/socket.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "libs/platform/Poller.h"

TEST(Poller, IsSilentAboutWhatWasRemovedThoughAStartingProgramHasACopy)
{
	std::array<int, 2> ends{};
	ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()), 0);
	platform::Descriptor mine(ends[0]);
	const platform::Descriptor other(ends[1]);
	const platform::Descriptor copy(dup(ends[0]));
	platform::Poller poller;
	int owner = 0;
	ASSERT_FALSE(poller.Add(mine, &owner));
	// Nothing has been sent yet: the event is that the socket can be written to.
	EXPECT_EQ(poller.Wait(std::chrono::milliseconds(0)).size(), 1U);
	poller.Remove(mine);
	mine = {};
	ASSERT_EQ(write(other.Get(), "x", 1), 1);
	EXPECT_TRUE(poller.Wait(std::chrono::milliseconds(0)).empty());
}
