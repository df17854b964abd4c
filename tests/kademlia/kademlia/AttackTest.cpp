// One patient attacker with a few destinations among honest nodes.

#include <algorithm>

#include <gtest/gtest.h>

#include "data/MD4.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/HostileNodes.h"

using namespace std::chrono_literals;
using Kademlia::CContact;

namespace {

const CUInt128 SUNRISE = Kademlia::KadGetKeywordHash("sunrise");

/// Somebody has published a file with the word in its name.
void PublishSunrise(TestNetwork& network)
{
	// Node 3 is the giver in the tests that use this, and node 8 or a newcomer searches. The six
	// minutes pass in the test network and let the publication finish.
	TestNode& node = *network.nodes[3];
	node.Share("Sunrise over the harbour.avi", FileHashOf(7));
	node.Publish(FileHashOf(7));
	network.Run(6min);
}

bool FindsSunrise(TestNetwork& network, TestNode& node, std::chrono::seconds time = 3min)
{
	// Results of an earlier search must not count for this one.
	node.foundFiles.clear();
	node.kad.GetSearches().PrepareFindKeywords("sunrise", {}, node);
	network.Run(time);
	// Only the hash decides, so invented files with the same word in their names don't make the
	// search a success.
	return std::ranges::count(node.foundFiles, FileHashOf(7), &TestNode::File::hash) > 0;
}

// The parameter is the number of honest nodes.
class KadAttack : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(SmallAndLarge, KadAttack, testing::Values(10, 80));

TEST_P(KadAttack, TwoDestinationsWithEverCloserIdsKeepNoSearchForThemselves)
{
	TestNetwork network;
	network.Build(GetParam());
	PublishSunrise(network);
	HostileNodes attacker(network, 2);
	network.nodes[8]->isCutOff = true; // he who will search knows nothing of them
	attacker.Surround(SUNRISE);
	network.Run(2s);
	network.nodes[8]->isCutOff = false;
	// Each answer names the other of the two destinations, one step closer than the last: at
	// distance 99,998 from the target, then 99,997 and so on. A search that follows whoever is
	// closest would go back and forth between them.
	uint32_t invented = 1;
	attacker.whomToName = [&](const CI2PAddress& asked, const CUInt128& target) {
		const CI2PAddress other = attacker.DestOf(asked == attacker.DestOf(0) ? 1 : 0);
		// Distance is an exclusive or and undoes itself: the distance of the target and a number
		// is the id that lies that number away from the target. The other tests make their ids in
		// the same way.
		return HostileNodes::Contacts{
		    {Kademlia::Distance(target, CUInt128(100'000 - ++invented)), other, {}}};
	};
	network.Run(1min);
	EXPECT_TRUE(FindsSunrise(network, *network.nodes[8]));
}

TEST_P(KadAttack, TwentyAroundAKeywordNeitherHideFilesNorKeepOthersFromPublishing)
{
	TestNetwork network;
	network.Build(GetParam());
	HostileNodes attacker(network, 20);
	attacker.load = 100;
	// These 300 results match the word but have hashes of their own, so they can only crowd out
	// the real file.
	for (uint32_t i = 1; i <= 300; ++i) {
		attacker.results.push_back(
		    {CUInt128(i), {CTagString(TAG_FILENAME, "Sunrise.avi"), CTagInt64(TAG_FILESIZE, 1000)}});
	}
	// Closer than all others, but not so close that everybody sees it.
	uint32_t distance = UINT32_MAX / GetParam() * 2;
	// Finds how near the closest honest node is, by the highest 32 bits, but starts from a limit
	// that shrinks as the network grows: 858,993,458 for 10 nodes and 107,374,182 for 80. Half of
	// the result puts the crowd in front of all honest nodes.
	for (const auto& node : network.nodes) {
		distance = std::min(distance, Kademlia::Distance(*node->network.own.kadId, SUNRISE).Get32BitChunk(0));
	}
	CUInt128 first;
	first.Set32BitChunk(0, distance / 2);
	attacker.Surround(SUNRISE, first);
	network.Run(1min);
	// Published only now, so that the publication too has to get past the crowd.
	PublishSunrise(network);
	EXPECT_TRUE(FindsSunrise(network, *network.nodes[8], 2min));
	TestNode& publisher = *network.nodes[3];
	// The same node must be able to publish the word once more, in spite of what the crowd has
	// answered.
	EXPECT_TRUE(publisher.kad.GetSearches().PublishKeyword(SUNRISE, {FileHashOf(7)}, publisher));
}

/// Among as many as a download has room for, in a new network whose crowd names others.
bool IsGiverAmongSources()
{
	constexpr int ROOM = 300;
	TestNetwork network;
	network.Build(40);
	HostileNodes attacker(network, 20);
	// Fills the room exactly: the crowd has 300 invented sources, so a search that took theirs
	// first would have no place left for the giver.
	for (uint32_t i = 1; i <= ROOM; ++i) {
		attacker.results.push_back({CUInt128(i),
		    {CTagInt64(TAG_SOURCETYPE, 1), CTagAddress(TAG_SOURCEDEST, DestOf(0x50000000 + i))}});
	}
	// Sources are looked up under the hash of the file and not under a word, so this is where the
	// crowd has to stand.
	attacker.Surround(CUInt128(FileHashOf(7).GetHash()));
	network.Run(1min);
	PublishSunrise(network);
	TestNode& node = *network.nodes[8];
	node.Share("Sunrise over the harbour.avi", FileHashOf(7));
	node.kad.GetSearches().PrepareLookup(Kademlia::SearchType::File, CUInt128(FileHashOf(7).GetHash()), node);
	network.Run(5min);
	const CI2PAddress& giver = network.nodes[3]->network.own.streamDest;
	const auto found = std::ranges::find(node.foundSources, giver, &NamedSource::dest);
	// The giver must be among the first 300: position 299 is good enough, 300 is not. The second
	// condition is needed when fewer were found, because the end of a short list would pass the
	// first one.
	return found - node.foundSources.begin() < ROOM && found != node.foundSources.end();
}

TEST(KadCrowd, AroundAFileLeavesRoomForItsSources)
{
	int networks = 0;
	for (int i = 0; i < 3; ++i) {
		// Each network is built anew, and one of the three may fail.
		networks += IsGiverAmongSources();
	}
	EXPECT_GE(networks, 2); // where the honest nodes lie is left to chance: in one of forty he isn't
}

TEST(KadCrowd, OfTheLatestSourcesHidesNoOthersThatOlderNodesKnow)
{
	constexpr uint32_t SOURCES = 100;
	TestNetwork network;
	network.Build(40);
	HostileNodes older(network, 20); // these aren't hostile: all of them name the latest sources first
	for (uint32_t i = 1; i <= SOURCES; ++i) {
		older.results.push_back({CUInt128(i),
		    {CTagInt64(TAG_SOURCETYPE, 1), CTagAddress(TAG_SOURCEDEST, DestOf(0x50000000 + i))}});
	}
	older.Surround(CUInt128(FileHashOf(7).GetHash()));
	network.Run(1min);
	TestNode& node = *network.nodes[8];
	node.Share("Sunrise over the harbour.avi", FileHashOf(7));
	node.kad.GetSearches().PrepareLookup(Kademlia::SearchType::File, CUInt128(FileHashOf(7).GetHash()), node);
	network.Run(5min);
	// This source stands last in the list that all twenty nodes hold. It is found only if the
	// search gets beyond the front of their lists.
	const CI2PAddress first = DestOf(0x50000000 + SOURCES);
	EXPECT_NE(std::ranges::find(node.foundSources, first, &NamedSource::dest), node.foundSources.end());
}

TEST(KadCrowd, CannotBeNextToWhateverIsLookedFor)
{
	constexpr uint32_t DESTINATIONS = 20;
	TestNetwork network;
	network.Build(40);
	HostileNodes attacker(network, DESTINATIONS);
	uint32_t last = 0;
	attacker.whomToName = [&](const CI2PAddress&, const CUInt128& target) {
		HostileNodes::Contacts contacts;
		for (unsigned i = 0; i < 4; ++i) {
			// Goes round from 1 to 19 and then back to 1. Destination 0 is left out, since it is
			// the one that joins and leads to the others.
			last = last % (DESTINATIONS - 1) + 1;
			// Whatever the target is, the four who are named lie at most 19 away from it.
			contacts.push_back({Kademlia::Distance(target, CUInt128(last)), attacker.DestOf(last), {}});
		}
		return contacts;
	};
	CUInt128 far; // from the ids by which the others introduce themselves
	far.Set32BitChunk(0, UINT32_MAX);
	attacker.Join(far, attacker.DestOf(0));
	network.Run(1min);
	TestNode& node = *network.nodes[3];
	node.Share("Sunrise over the harbour.avi", FileHashOf(7));
	for (uint32_t word = 1; word <= 20; ++word) {
		// The shifted word changes only bits 20 to 24 of the id. All twenty targets are different,
		// yet so close to destination 0 that the searches come to it.
		node.kad.GetSearches().PublishKeyword(
		    Kademlia::Distance(far, CUInt128(word << 20U)), {FileHashOf(7)}, node);
		network.Run(3min);
	}
	// The lower limit shows that the hostile nodes were reached at all. The upper one is 80, while
	// ten for each of the 20 words would make 200.
	EXPECT_GE(attacker.asked[KADEMLIA2_PUBLISH_KEY_REQ], 20);
	EXPECT_LE(attacker.asked[KADEMLIA2_PUBLISH_KEY_REQ], 4 * DESTINATIONS) << "ten for each word";
}

TEST(KadCrowd, WhereEachNamesSomebodyCloserHidesNothing)
{
	TestNetwork network;
	network.Build(40);
	constexpr uint32_t DESTINATIONS = 300;
	HostileNodes attacker(network, DESTINATIONS);
	// A chain: destination 0 leads to 1, that one to 2, and so on up to 299.
	std::map<CI2PAddress, uint32_t> next;
	for (uint32_t i = 1; i < DESTINATIONS; ++i) {
		next[attacker.DestOf(i - 1)] = i;
	}
	attacker.whomToName = [&](const CI2PAddress& asked, const CUInt128& target) {
		// The last destination has no entry, so the map gives 0 and the chain starts over.
		// Destination 0 names number 1 at distance 299, number 298 names 299 at distance 1, and
		// 299 names number 0 at distance 300.
		const uint32_t closer = next[asked];
		return HostileNodes::Contacts{
		    {Kademlia::Distance(target, CUInt128(DESTINATIONS - closer)), attacker.DestOf(closer), {}}};
	};
	attacker.Join(SUNRISE, attacker.DestOf(0));
	network.Run(1min);
	PublishSunrise(network);
	// Both searches of the publisher must have ended, however long the chain is.
	EXPECT_EQ(network.nodes[3]->endedSearches.size(), 2) << "the word and the source";
	EXPECT_TRUE(FindsSunrise(network, *network.nodes[8]));
}

TEST(KadCrowd, NextToANodeDoesntMakeTheNetworkLookLarge)
{
	TestNetwork network;
	network.Build(30);
	// The estimate has to be right before the crowd comes, or the limit at the end would prove
	// little.
	EXPECT_NEAR(network.nodes[3]->kad.GetKademliaUsers(), 30, 3);
	constexpr uint32_t DESTINATIONS = 60;
	HostileNodes attacker(network, DESTINATIONS);
	for (uint32_t i = 0; i < DESTINATIONS; ++i) { // a few in each of ever smaller regions
		CUInt128 distance;
		// Five destinations share a region, and each region is half as wide as the one before: the
		// distances begin at 67,108,863 for the first and end at 32,708 for the last. Subtracting
		// i keeps those of one region apart.
		distance.Set32BitChunk(0, (UINT32_MAX >> (6 + i / 5)) - i);
		attacker.Join(Kademlia::Distance(*network.nodes[3]->network.own.kadId, distance), attacker.DestOf(i));
	}
	network.Run(1min);
	// There are 90 nodes in truth. Judged by the innermost region alone, five in a 131,072nd of
	// all ids, there would seem to be 655,360.
	EXPECT_LE(network.nodes[3]->kad.GetKademliaUsers(), 100);
}

TEST(KadInventor, KeepsNoNodeBusyWithNeighboursWhoDontExist)
{
	TestNetwork network;
	network.Build(10);
	TestNode& node = *network.nodes[3];
	HostileNodes attacker(network, 1);
	uint32_t invented = 0x50000000;
	attacker.whomToName = [&invented](const CI2PAddress&, const CUInt128& target) {
		HostileNodes::Contacts contacts;
		// Makes eleven contacts for each answer, with 20, 27 and so on up to 90 bits. Each has a
		// destination that wasn't named before, so knowing the earlier ones doesn't help the node.
		for (unsigned bits = 20; bits < 97; bits += 7) {
			contacts.push_back({CUInt128(target, bits), DestOf(++invented), {}});
		}
		return contacts;
	};
	attacker.Surround(*node.network.own.kadId);
	// Only what is sent from now on counts: 700 greetings in an hour are fewer than twelve a
	// minute.
	node.sent.clear();
	network.Run(1h);
	EXPECT_LE(node.sent[KADEMLIA2_HELLO_REQ], 700);
	EXPECT_LE(node.kad.GetKademliaUsers(), 50);
}

TEST(KadInventor, HasUsSendNobodyMuchMoreThanHeSaysOfHim)
{
	for (const uint8_t version : std::initializer_list<uint8_t>{1, 8}) {
		TestNetwork network;
		network.Build(10);
		HostileNodes attacker(network, 1);
		uint32_t invented = 0x50000000;
		attacker.whomToName = [&](const CI2PAddress&, const CUInt128& target) {
			return HostileNodes::Contacts{{CUInt128(target, 2), DestOf(++invented), {}, version}};
		};
		attacker.Surround(*network.nodes[3]->network.own.kadId);
		network.Run(1h);
		// Shows that more than 16 contacts were named. Without this the loop below could pass
		// because nothing had happened.
		EXPECT_GT(invented, 0x50000010);
		// The limit holds for each destination by itself: at most twice the size of the contact
		// that named it.
		for (const auto& [dest, bytes] : attacker.sentToOthers) {
			EXPECT_LE(bytes, 2 * CContact::GetSize(CContact::Form::Kad2)) << unsigned{version};
		}
	}
}

TEST(KadInventor, DoesntHaveAllSearchesWaitForOneWhoDoesntExist)
{
	TestNetwork network;
	TestNode& node = network.Add();
	HostileNodes attacker(network, 4);
	uint32_t invented = 0x50000000;
	// The first contact is the same for all searches and next to any target, but nobody is there.
	// The second gets a new destination each time, beginning at 0x50000001, so it can't be the
	// first one.
	attacker.whomToName = [&invented](const CI2PAddress&, const CUInt128& target) {
		return HostileNodes::Contacts{{Kademlia::Distance(target, CUInt128(1)), DestOf(0x50000000), {}},
		    {GetRandomUint128(), DestOf(++invented), {}}}; // there is always somebody new
	};
	attacker.Surround(SUNRISE);
	node.Share("Sunrise over the harbour.avi", FileHashOf(7));
	constexpr std::size_t WORDS = 200;
	// A new search starts every three seconds for ten minutes, so many can be waiting for the same
	// silent contact at once.
	for (std::size_t i = 0; i < WORDS; ++i) {
		node.kad.GetSearches().PublishKeyword(GetRandomUint128(), {FileHashOf(7)}, node);
		network.Run(3s);
	}
	network.Run(3min);
	EXPECT_EQ(node.endedSearches.size(), WORDS);
}

/// Whoever wants to know who is near to an id also says who he is.
void AskForTheWay(HostileNodes& stranger, const CI2PAddress& from, const OwnNode& asked)
{
	// The order is fixed: how many contacts are wanted, the target, the id of the node that is
	// asked, and the id of the one who asks. The third must be right, because nodes answer only
	// those who know their id.
	CMemFile request;
	request.WriteUInt8(2);
	request.WriteUInt128(SUNRISE);
	request.WriteUInt128(*asked.kadId);
	request.WriteUInt128(CUInt128(1));
	stranger.Answer(from, asked.datagramDest, KADEMLIA2_REQ, request);
}

TEST(KadStranger, BecomesKnownByAskingAlthoughNobodyNamesHim)
{
	TestNetwork network;
	network.Build(10);
	HostileNodes stranger(network, 1);
	AskForTheWay(stranger, stranger.DestOf(0), network.nodes[3]->network.own);
	network.Run(10s);
	EXPECT_TRUE(network.nodes[3]->kad.ExportNodesText().Contains(stranger.DestOf(0).GetDestinationText()));
}

TEST(KadStranger, IsGreetedOnceWhereNobodyIs)
{
	TestNetwork network;
	network.Build(10);
	HostileNodes stranger(network, 1);
	const CI2PAddress nobody = DestOf(0x50000000);
	// The request carries an address where nobody is, so the answer and the greeting go there and
	// not to the stranger.
	AskForTheWay(stranger, nobody, network.nodes[3]->network.own);
	network.Run(5min);
	// Something must have been sent, or the upper limit would mean nothing.
	EXPECT_GT(stranger.sentToOthers[nobody], 0);
	EXPECT_LE(stranger.sentToOthers[nobody], 4 * CContact::GetSize(CContact::Form::Kad2)) << "two are named";
}

TEST(KadStranger, IsNotShutOutByALiarWhileOneWordIsLookedForAndPublished)
{
	enum : uint8_t { TO_FIND = 2, TO_PUBLISH = 4 }; // so many nodes are asked for
	const CUInt128 id = Kademlia::Distance(SUNRISE, CUInt128(2));
	TestNetwork network;
	TestNode& node = network.Add();
	HostileNodes others(network, 2);
	const CI2PAddress liar = others.DestOf(0);
	const CI2PAddress honest = others.DestOf(1);
	uint8_t wanted = 0;
	unsigned questions = 0;
	// The handler that was there before is copied into the new one before it is replaced, and does
	// the answering when a message is let through.
	network.onStranger = [&, answer = network.onStranger](
	                         const CI2PAddress& to, const CI2PAddress& from, std::vector<uint8_t>& bytes) {
		// Skips two bytes, of which the second is the kind of message. What follows must be read
		// in the order in which AskForTheWay writes it, so the target is read only to get to the
		// id. Messages to the honest node that aren't such requests, or have the wrong id, are
		// dropped.
		CMemFile in(std::span<const uint8_t>(bytes).subspan(2));
		if (bytes[1] == KADEMLIA2_REQ) {
			wanted = in.ReadUInt8();
			(void)in.ReadUInt128();
		}
		// As all nodes do, he answers only who knows his id.
		if (to == liar || (bytes[1] == KADEMLIA2_REQ && in.ReadUInt128() == id)) {
			questions += to == honest ? 1 : 0;
			answer(to, from, bytes);
		}
	};
	// The number in wanted belongs to the request that is being answered, since onStranger sets it
	// first. The liar gives the honest node the false id 9 for a search until a question has
	// reached him, but his true id for a publication.
	others.whomToName = [&](const CI2PAddress& asked, const CUInt128&) {
		const bool isLying = wanted == TO_FIND && questions == 0;
		return asked == liar && (wanted == TO_FIND || wanted == TO_PUBLISH)
		           ? HostileNodes::Contacts{{isLying ? CUInt128(9) : id, honest, {}}}
		           : HostileNodes::Contacts{};
	};
	// The node knows only the liar at first, so it can hear of the honest one only through him.
	others.SayHello(node.network.own.datagramDest, {CUInt128(7), liar, {}});
	network.Run(10s);
	node.Share("Sunrise over the harbour.avi", FileHashOf(7));
	// The search comes first, so that the false id is known before the publication brings the true
	// one.
	node.kad.GetSearches().PrepareFindKeywords("sunrise", {}, node);
	network.Run(10s);
	node.Publish(FileHashOf(7));
	network.Run(20min);
	const unsigned before = questions;
	EXPECT_GT(before, 0);
	// Another word, after all that: the honest node must still be asked.
	node.kad.GetSearches().PrepareFindKeywords("harbour", {}, node);
	network.Run(3min);
	EXPECT_GT(questions, before);
}

/// Somebody knows where we are, and greets us before anybody else can.
class KadFalseFriend : public testing::Test {
protected:
	KadFalseFriend()
	{
		network.Build(30);
		PublishSunrise(network);
	}
	void Greet(TestNode& node)
	{
		attacker.SayHello(node.network.own.datagramDest, {CUInt128(7), attacker.DestOf(0), {}});
		network.Run(5s);
		// The node takes itself for connected although it knows only the false friend. The tests
		// check that it doesn't leave it at that.
		EXPECT_TRUE(node.kad.IsConnected());
	}
	[[nodiscard]] const CI2PAddress& HonestDest() const { return network.nodes[5]->network.own.datagramDest; }

	// Declared before the hostile node, which is built with it and must be gone before it.
	TestNetwork network;
	HostileNodes attacker{network, 1};
};

TEST_F(KadFalseFriend, IsNotTheOnlyOneOfAListWhoIsAsked)
{
	std::vector<CI2PAddress> list;
	for (uint32_t i = 0; i < 20; ++i) {
		list.push_back(DestOf(i)); // who have gone long ago
	}
	// The only one who still answers stands last of 21, so the node has to go on through the list
	// after the greeting.
	list.push_back(HonestDest());
	TestNode& node = network.AddWithList(list);
	Greet(node);
	network.Run(1min);
	EXPECT_TRUE(FindsSunrise(network, node));
}

TEST_F(KadFalseFriend, IsNotTakenForTheNodeWhomTheUserHasNamed)
{
	TestNode& node = network.Add();
	// The node named by the user is out of reach when the false friend greets. He comes back three
	// minutes later, and must still be asked then.
	network.nodes[5]->isCutOff = true;
	node.kad.KeepAsking(HonestDest());
	Greet(node);
	network.Run(3min);
	network.nodes[5]->isCutOff = false;
	network.Run(1h);
	EXPECT_TRUE(FindsSunrise(network, node));
}

TEST_F(KadFalseFriend, MakesNobodyForgetAtARestartWhomTheUserHasNamed)
{
	attacker.whomToName = [](const CI2PAddress&, const CUInt128&) {
		HostileNodes::Contacts contacts;
		// Eleven contacts that look like entries made by the user could push out the real one when
		// the nodes are saved.
		for (uint32_t i = 1; i <= 11; ++i) { // under the ids that "nodes.dat" has for those named by the user
			const CI2PAddress dest = ::DestOf(i);
			contacts.push_back({CUInt128(CalculateMD4(dest.GetRaw()).GetHash()), dest, {}});
		}
		return contacts;
	};
	TestNode& node = network.Add();
	network.nodes[5]->isCutOff = true;
	node.kad.KeepAsking(HonestDest());
	Greet(node);
	network.Run(3min);
	node.kad.Stop();
	// Starts from the node that was just stopped. The user names nobody again, so the honest
	// address can come only from what was kept.
	TestNode& restarted = network.Add(network.nodes.size() - 1);
	network.Run(3min);
	// He returns only after the restart, so the first node can't have reached him.
	network.nodes[5]->isCutOff = false;
	network.Run(1h);
	EXPECT_TRUE(FindsSunrise(network, restarted));
}

TEST_F(KadFalseFriend, DoesntKeepOtherPeersFromShowingTheWay)
{
	TestNode& node = network.Add();
	Greet(node);
	node.kad.Bootstrap(HonestDest());
	network.Run(1min);
	EXPECT_TRUE(FindsSunrise(network, node));
}

TEST_F(KadFalseFriend, CannotMakeOthersUnknownByGivingThemFalseIds)
{
	attacker.whomToName = [this](const CI2PAddress&, const CUInt128&) {
		HostileNodes::Contacts contacts;
		// Nodes 0 to 23 get a new random id in each answer. Node 25 isn't among them, and from him
		// the node can learn the true ids afterwards.
		for (std::size_t i = 0; i < 24; ++i) {
			contacts.push_back({GetRandomUint128(), network.nodes[i]->network.own.datagramDest, {}});
		}
		return contacts;
	};
	TestNode& node = network.Add();
	node.kad.Bootstrap(attacker.DestOf(0));
	network.Run(1min);
	node.kad.Bootstrap(network.nodes[25]->network.own.datagramDest);
	network.Run(10s);
	// So young a node may search in vain once, by chance.
	EXPECT_TRUE(FindsSunrise(network, node, 1min) || FindsSunrise(network, node, 1min));
}

/// A destination that begins as another one: that costs nothing.
CI2PAddress Imitate(const CI2PAddress& dest)
{
	CI2PAddress::Raw raw = dest.GetRaw();
	// The first 100 bytes stay as they are and one bit of the next is turned, so the two differ
	// only for those who compare more than the beginning.
	raw[100] ^= 1U;
	return CI2PAddress::FromBinary(raw);
}

// With true the thief takes the id of the absent node and keeps his own destination. With false he
// has the id 7 and a destination that begins like the other's.
class KadThief : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(OfTheIdOrTheFirstBytes, KadThief, testing::Bool());

TEST_P(KadThief, TakesNobodysPlaceWhileHeIsAwayForANight)
{
	TestNetwork network;
	network.Build(30);
	TestNode& away = *network.nodes[5];
	away.isCutOff = true;
	network.Run(8h);
	HostileNodes thief(network, 1);
	thief.Join(GetParam() ? *away.network.own.kadId : CUInt128(7),
	    GetParam() ? thief.DestOf(0) : Imitate(away.network.own.datagramDest));
	network.Run(1min);
	away.isCutOff = false;
	network.Run(3h);
	const wxString dest = wxString::FromAscii(away.network.own.datagramDest.GetDestinationText().c_str());
	const auto knowsHim = [&dest](const auto& node) { return node->kad.ExportNodesText().Contains(dest); };
	// Of the 30 nodes two may not list him, and one of these can be he himself.
	EXPECT_GE(std::ranges::count_if(network.nodes, knowsHim), 28);
}

} // namespace
