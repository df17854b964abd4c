/*
 * Follows requests that are repeated until an answer is heard. Each test adds requests at 0s,
 * reports datagrams with OnHeard, and sees from TakeDue which requests are still open. An answer
 * has to be matched by its peer, its opcode and the id in its payload, since several requests to
 * one peer can be open together.
 */
#include "kademlia/net/UnheardRequests.h"

#include <gtest/gtest.h>

#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/TestNetwork.h"

using namespace Kademlia;
using namespace std::chrono_literals;

namespace {

const CI2PAddress PEER = DestOf(1);

std::vector<uint8_t> IdWith(uint8_t byte)
{
	return std::vector<uint8_t>(16, byte);
}

std::vector<uint8_t> After(uint8_t first, std::vector<uint8_t> rest)
{
	rest.insert(rest.begin(), first);
	return rest;
}

TEST(KadUnheardRequests, AnAnswerEndsTheRepetitionOfItsOwnRequestOnly)
{
	CUnheardRequests requests;
	requests.Add({KADEMLIA2_REQ, After(11, IdWith(1)), PEER}, 0s);
	requests.Add({KADEMLIA2_REQ, After(11, IdWith(2)), PEER}, 0s);
	requests.Add({KADEMLIA2_SEARCH_KEY_REQ, IdWith(3), PEER}, 0s);
	requests.Add({KADEMLIA2_HELLO_REQ, {}, PEER}, 0s);

	requests.OnHeard(PEER, KADEMLIA2_RES, IdWith(1));
	requests.OnHeard(PEER, KADEMLIA2_PING, {});
	requests.OnHeard(PEER, KADEMLIA2_HELLO_RES, {});
	// Only one id of 16 bytes is there, where an answer to a search has two, so the search stays
	// open.
	requests.OnHeard(PEER, KADEMLIA2_SEARCH_RES, IdWith(3)); // cut off
	const auto due = requests.TakeDue(20s);
	ASSERT_EQ(due.size(), 2);
	EXPECT_EQ(due[0].payload, After(11, IdWith(2)));
	EXPECT_EQ(due[1].opcode, KADEMLIA2_SEARCH_KEY_REQ);

	std::vector<uint8_t> results = IdWith(9); // of the peer
	// The id that was searched for comes second, after the peer's own.
	results.insert(results.end(), 16, 3);
	requests.OnHeard(PEER, KADEMLIA2_SEARCH_RES, results);
	EXPECT_EQ(requests.TakeDue(65s).size(), 1);
	// Nobody has answered the request with id 2, yet after ten minutes it isn't repeated any more.
	EXPECT_EQ(requests.TakeDue(10min).size(), 0);
}

TEST(KadUnheardRequests, OfSeveralForOneKeywordTheFirstWasLost)
{
	// Both payloads begin with the same id, so the answer fits either. It is credited to the later
	// request, and the first is sent again.
	std::vector<uint8_t> second = IdWith(1);
	second.push_back(7);
	CUnheardRequests requests;
	requests.Add({KADEMLIA2_PUBLISH_KEY_REQ, IdWith(1), PEER}, 0s);
	requests.Add({KADEMLIA2_PUBLISH_KEY_REQ, second, PEER}, 0s);
	requests.OnHeard(PEER, KADEMLIA2_PUBLISH_RES, IdWith(1));
	const auto due = requests.TakeDue(20s);
	ASSERT_EQ(due.size(), 1);
	EXPECT_EQ(due[0].payload, IdWith(1));
}

} // namespace
