#include "libs/i2p/WaitingDatagrams.h"

#include <string>

#include <gtest/gtest.h>

namespace {

/// To somebody with a letter as his name; the datagram has another one.
OutgoingDatagram To(char receiver, char name, std::size_t size = 100)
{
	CI2PAddress::Raw raw{};
	raw[0] = static_cast<uint8_t>(receiver);
	return {CI2PAddress::FromBinary(raw), std::vector<uint8_t>(size, static_cast<uint8_t>(name))};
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
	EXPECT_EQ(TakeAll(waiting), "1xy2z34");

	waiting.Add(To('A', '1'));
	waiting.Add(To('B', '3'));
	waiting.AddFirst(To('B', '2'));
	waiting.AddFirst(To('C', 'x'));
	EXPECT_EQ(TakeAll(waiting), "x213");
}

TEST(WaitingDatagrams, WhoHasMostWaitingLosesHisOldest)
{
	CWaitingDatagrams waiting(1'000);
	waiting.Add(To('B', 'x', 300));
	for (char name = 'a'; name <= 'z'; ++name) {
		waiting.Add(To('A', name));
	}
	waiting.Add(To('C', 'y'));
	EXPECT_EQ(TakeAll(waiting), "xuyvwxyz");
}
