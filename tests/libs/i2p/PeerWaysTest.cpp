/*
 * Checks which datagrams go out at once and which wait until the way to their peer is known. The
 * time is an argument, so minutes pass without sleeping. A datagram is named by the one letter in
 * its payload: Send returns the names held back, TakeDue and OnHeard give the datagrams released.
 */
#include "libs/i2p/PeerWays.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

constexpr auto NOW = 1h;

struct PeerWays : testing::Test {
	/// What goes out at once is not in the result.
	std::string Send(const std::string& names, std::chrono::milliseconds now)
	{
		std::string waiting;
		for (const char name : names) {
			if (!ways.MayGoOut({peer, {static_cast<uint8_t>(name)}}, now)) {
				waiting += name;
			}
		}
		return waiting;
	}

	static std::string Names(const std::vector<OutgoingDatagram>& datagrams)
	{
		std::string names;
		for (const OutgoingDatagram& datagram : datagrams) {
			names += static_cast<char>(datagram.payload.front());
		}
		return names;
	}

	CPeerWays ways;
	CI2PAddress peer = CI2PAddress::FromDestinationText(std::string(512, 'B') + "AAAA");
};

} // namespace

TEST_F(PeerWays, ASilentPeerGetsTheFirstDatagramTwice)
{
	EXPECT_EQ(Send("abc", NOW), "bc");
	EXPECT_EQ(Names(ways.TakeDue(NOW + CPeerWays::LOOKUP - 1ms)), "");
	// "a" went out at once but nobody answered, so it is sent again, ahead of those that waited.
	EXPECT_EQ(Names(ways.TakeDue(NOW + CPeerWays::LOOKUP)), "abc");
	EXPECT_FALSE(ways.IsLooking());
	EXPECT_EQ(Send("de", NOW + 1min), "");
	EXPECT_EQ(Send("fg", NOW + 3min), "g"); // the router may have forgotten the way
}

TEST_F(PeerWays, WhoAnswersGetsEachDatagramOnce)
{
	EXPECT_EQ(Send("abc", NOW), "bc");
	EXPECT_EQ(Names(ways.OnHeard(peer, NOW + 1s)), "bc");
	EXPECT_FALSE(ways.IsLooking());
	EXPECT_EQ(Names(ways.OnHeard(peer, NOW + 100s)), "");
	// Being heard at 100 s has renewed the way; counted from the first answer it would be 199 s
	// old.
	EXPECT_EQ(Send("de", NOW + 200s), "");
}

TEST_F(PeerWays, NobodyAnswersForAnother)
{
	// Differs in one character but has the same hash code, so only a comparison of the whole
	// address tells them apart.
	const CI2PAddress forged = CI2PAddress::FromDestinationText(std::string(511, 'B') + "CAAAA");
	ASSERT_EQ(forged.hashCode(), peer.hashCode());
	EXPECT_EQ(Send("ab", NOW), "b");
	EXPECT_EQ(Names(ways.OnHeard(forged, NOW + 1s)), "");
	EXPECT_EQ(Names(ways.TakeDue(NOW + CPeerWays::LOOKUP)), "ab");
}
