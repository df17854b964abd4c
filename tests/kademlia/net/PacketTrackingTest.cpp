/*
 * Checks how datagrams are tracked by peer, opcode and time: whether an answer was asked for, how
 * often a peer may ask, and which contact a challenge belongs to. Each call is given its time, so
 * minutes and hours pass without waiting. One test sets two trackers against each other, one for
 * the asker and one for the asked, because their limits have to fit together.
 */
#include "kademlia/net/PacketTracking.h"

#include <gtest/gtest.h>

#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/TestNetwork.h"

using namespace Kademlia;
using namespace std::chrono_literals;

namespace {

using enum CPacketTracking::Verdict;

const CI2PAddress PEER = DestOf(1);

/// Anybody can choose his first bytes.
CI2PAddress TwinOf(const CI2PAddress& dest)
{
	// DestOf puts its number into the first bytes, so a change in byte 100 gives a destination
	// that looks the same at its beginning.
	CI2PAddress::Raw raw = dest.GetRaw();
	raw[100] ^= 1U;
	return CI2PAddress::FromBinary(raw);
}

TEST(KadPacketTracking, EachRequestAllowsOneAnswer)
{
	CPacketTracking tracking;
	tracking.AddTrackedOutPacket(PEER, KADEMLIA2_REQ, 0s);
	// A wrong opcode or a twin must not use up the entry, or the match at 179s would fail.
	EXPECT_FALSE(tracking.IsOnOutTrackList(PEER, KADEMLIA2_HELLO_REQ, 1s));
	EXPECT_FALSE(tracking.IsOnOutTrackList(TwinOf(PEER), KADEMLIA2_REQ, 1s));
	EXPECT_TRUE(tracking.IsOnOutTrackList(PEER, KADEMLIA2_REQ, 179s));
	EXPECT_FALSE(tracking.IsOnOutTrackList(PEER, KADEMLIA2_REQ, 179s));

	// At 380s this request is 180 seconds old and no longer counts, while 179 seconds were still
	// accepted above.
	tracking.AddTrackedOutPacket(PEER, KADEMLIA2_REQ, 200s);
	EXPECT_FALSE(tracking.IsOnOutTrackList(PEER, KADEMLIA2_REQ, 380s));
}

TEST(KadPacketTracking, AFloodIsDroppedAndAMassiveOneBanned)
{
	CPacketTracking tracking;
	EXPECT_EQ(tracking.InTrackListIsAllowedPacket(PEER, KADEMLIA2_BOOTSTRAP_REQ, 100s), Allowed);
	EXPECT_EQ(tracking.InTrackListIsAllowedPacket(PEER, KADEMLIA_BOOTSTRAP_REQ_DEPRECATED, 100s), Allowed);
	EXPECT_EQ(tracking.InTrackListIsAllowedPacket(PEER, KADEMLIA2_BOOTSTRAP_REQ, 100s), Drop);
	EXPECT_EQ(tracking.InTrackListIsAllowedPacket(TwinOf(PEER), KADEMLIA2_BOOTSTRAP_REQ, 100s), Allowed);
	EXPECT_EQ(tracking.InTrackListIsAllowedPacket(PEER, KADEMLIA2_BOOTSTRAP_REQ, 200s), Allowed);

	// Ten pings in one second may be dropped but don't lead to a ban. The eleventh does.
	for (int i = 0; i < 10; ++i) {
		EXPECT_NE(tracking.InTrackListIsAllowedPacket(PEER, KADEMLIA2_PING, 300s), Ban) << i;
	}
	EXPECT_EQ(tracking.InTrackListIsAllowedPacket(PEER, KADEMLIA2_PING, 300s), Ban);
}

TEST(KadPacketTracking, WhoAsksAsOftenAsHeMayIsAlwaysAnswered)
{
	for (const uint8_t opcode : {KADEMLIA2_REQ, KADEMLIA2_PUBLISH_KEY_REQ}) {
		CPacketTracking own;
		CPacketTracking other;
		int asked = 0;
		for (auto now = 1000s; now < 1000s + 1h; now += 1s) {
			while (own.MayAsk(PEER, opcode, now)) {
				own.AddTrackedOutPacket(PEER, opcode, now);
				++asked;
				// Rounds up to the next multiple of ten: what is sent from 1000s to 1009s arrives
				// at 1010s all at once.
				const auto arrival = now + 10s - now % 10s; // datagrams come in bunches
				ASSERT_EQ(other.InTrackListIsAllowedPacket(PEER, opcode, arrival), Allowed) << asked;
			}
		}
		// Without a lower bound, a MayAsk that refuses nearly everything would pass as well.
		EXPECT_GE(asked, 1400);
		EXPECT_TRUE(own.MayAsk(TwinOf(PEER), opcode, 1000s + 1h));
	}
}

TEST(KadPacketTracking, AChallengeProvesItsContactOnce)
{
	CPacketTracking tracking;
	const CUInt128 contact(7);
	tracking.AddLegacyChallenge(contact, CUInt128(99), PEER, KADEMLIA2_REQ, 0s);
	EXPECT_TRUE(tracking.HasActiveLegacyChallenge(PEER, 1s));
	// A wrong answer leaves the challenge open. The right one returns the contact's id and closes
	// it.
	EXPECT_FALSE(tracking.IsLegacyChallenge(CUInt128(98), PEER, KADEMLIA2_REQ, 1s));
	EXPECT_EQ(tracking.IsLegacyChallenge(CUInt128(99), PEER, KADEMLIA2_REQ, 1s), contact);
	EXPECT_FALSE(tracking.IsLegacyChallenge(CUInt128(99), PEER, KADEMLIA2_REQ, 1s));
}

} // namespace
