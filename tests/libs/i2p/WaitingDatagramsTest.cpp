/*
 * Checks in which order waiting datagrams leave, and which are dropped when there is no room. A
 * datagram has one letter for its receiver and another as its name, and TakeAll turns the order of
 * leaving into a string of names.
 */
#include "libs/i2p/WaitingDatagrams.h"

#include <string>

#include <gtest/gtest.h>

namespace {

/// To somebody with a letter as his name; the datagram has another one.
OutgoingDatagram To(char receiver, char name, std::size_t size = 100, bool isAnswer = false)
{
	CI2PAddress::Raw raw{};
	raw[0] = static_cast<uint8_t>(receiver);
	return {.to = CI2PAddress::FromBinary(raw),
	    .payload = std::vector<uint8_t>(size, static_cast<uint8_t>(name)),
	    .isAnswer = isAnswer};
}

/// The names of all that wait, in their order.
std::string TakeAll(CWaitingDatagrams& waiting)
{
	std::string names;
	while (const auto datagram = waiting.TakeNext()) {
		names += static_cast<char>(datagram->payload.front());
	}
	EXPECT_TRUE(waiting.IsEmpty());
	return names;
}

} // namespace

TEST(WaitingDatagrams, ReceiversTakeTurns)
{
	CWaitingDatagrams waiting(10'000);
	for (const char name : {'1', '2', '3', '4'}) {
		waiting.Add(To('A', name));
	}
	waiting.Add(To('B', 'x'));
	waiting.Add(To('C', 'y'));
	waiting.Add(To('B', 'z'));
	// A, B and C give one each, "1xy", then A and B, "2z", and then only A is left with "34".
	EXPECT_EQ(TakeAll(waiting), "1xy2z34");

	waiting.Add(To('A', '1'));
	waiting.Add(To('B', '3'));
	waiting.AddFirst(To('B', '2'));
	waiting.AddFirst(To('C', 'x'));
	// AddFirst puts the datagram before the others of its receiver and that receiver before all
	// others. The turns are C, B, A and again B.
	EXPECT_EQ(TakeAll(waiting), "x213");
}

TEST(WaitingDatagrams, EverySecondOneIsNoAnswer)
{
	CWaitingDatagrams waiting(10'000);
	for (const char name : {'a', 'b', 'c', 'd'}) {
		waiting.Add(To(name, name, 100, true));
	}
	waiting.Add(To('a', '1'));
	waiting.Add(To('x', '2'));
	// The two that are no answers alternate with answers, "1a2b", and then the remaining answers
	// follow.
	EXPECT_EQ(TakeAll(waiting), "1a2bcd");
}

TEST(WaitingDatagrams, WhoHasMostWaitingLosesHisOldest)
{
	CWaitingDatagrams waiting(1'000);
	waiting.Add(To('B', 'x', 300));
	for (char name = 'a'; name <= 'z'; ++name) {
		waiting.Add(To('A', name));
	}
	waiting.Add(To('C', 'y'));
	// Of 1000 bytes B has 300 and C 100, so 600 are left for A: its last six, "u" to "z". Then the
	// three take turns.
	EXPECT_EQ(TakeAll(waiting), "xuyvwxyz");
}
