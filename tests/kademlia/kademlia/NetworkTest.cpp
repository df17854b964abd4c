/*
 * Runs whole Kad nodes in a simulated TestNetwork and checks what they find, send and remember. A
 * test sets up nodes, starts lookups or publishes something, lets time pass with Run and then
 * reads the node's records, such as sent, foundFiles, foundSources and endedSearches. Two hooks
 * let it interfere: tamper may change a datagram on its way, and onStranger gets those for
 * destinations that aren't nodes. The helpers at the top write raw datagrams in the name of
 * strangers. Some tests change static preferences, which have to be put back at the end.
 */
#include <algorithm>
#include <random>
#include <set>
#include <utility>

#include <gtest/gtest.h>

#include "daemon/net/Accounts.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "kademlia/net/SearchTerm.h"
#include "kademlia/routing/Contact.h"
#include "libs/platform/Clock.h"
#include "prefs/Preferences.h"
#include "support/Asserts.h"
#include "support/CapturedLog.h"

using namespace std::chrono_literals;
using Kademlia::SearchType;

namespace {

const CI2PAddress STRANGER = DestOf(7);

void Send(TestNetwork& network, const CI2PAddress& from, const CI2PAddress& to, const CMemFile& datagram)
{
	const auto bytes = datagram.GetData();
	network.Send(from, to, {bytes.begin(), bytes.end()});
}

/// Everybody is to keep an entry that says whatever a stranger likes.
void PublishTo(TestNetwork& network, uint8_t opcode, const CUInt128& target, const TagList& tags)
{
	CMemFile out;
	out.WriteUInt8(OP_KADEMLIAHEADER);
	out.WriteUInt8(opcode);
	out.WriteUInt128(target);
	// A request for keywords has a number of entries in front of them; one for a source has
	// exactly one entry and no number.
	if (opcode == KADEMLIA2_PUBLISH_KEY_REQ) {
		out.WriteUInt16(1);
	}
	out.WriteUInt128(CUInt128(1));
	tags.WriteTo(out);
	// Nodes far from the target get it, too, so the entry is there whomever a later search asks.
	for (const auto& node : network.nodes) {
		Send(network, STRANGER, node->network.own.datagramDest, out);
	}
	network.Run(1s);
}

// What strangers answer who aren't nodes.

using Contacts = std::vector<Kademlia::CContact::Identity>;

void AnswerBootstrap(
    TestNetwork& network, const CI2PAddress& from, const CI2PAddress& to, const Contacts& contacts)
{
	CMemFile out;
	out.WriteUInt8(OP_KADEMLIAHEADER);
	out.WriteUInt8(KADEMLIA2_BOOTSTRAP_RES);
	// Whoever answers gives 1 as his own id, also if others have named him under another one.
	out.WriteUInt128(CUInt128(1));
	out.WriteUInt8(8);
	out.WriteAddress(from);
	out.WriteUInt16(static_cast<uint16_t>(contacts.size()));
	for (const auto& contact : contacts) {
		Kademlia::CContact(contact, 0).Write(out, Kademlia::CContact::Form::Kad2);
	}
	Send(network, from, to, out);
}

/// Names who is near to the target.
void AnswerRequest(TestNetwork& network, const CI2PAddress& from, const CI2PAddress& to,
    std::span<const uint8_t> request, const Contacts& contacts)
{
	CMemFile out;
	out.WriteUInt8(OP_KADEMLIAHEADER);
	out.WriteUInt8(KADEMLIA2_RES);
	// Behind protocol, opcode and one more byte, the target takes bytes 3 to 18. It is sent back
	// unchanged, as it tells the asker which of his searches is answered.
	out.WriteBytes(request.subspan(3, 16));
	out.WriteUInt8(static_cast<uint8_t>(contacts.size()));
	for (const auto& contact : contacts) {
		Kademlia::CContact(contact, 0).Write(out, Kademlia::CContact::Form::Kad2);
	}
	Send(network, from, to, out);
}

CUInt128 TargetOf(std::span<const uint8_t> request)
{
	// Fits requests of the form of KADEMLIA2_REQ only, where one byte stands between opcode and
	// target.
	CMemFile in(request.subspan(3));
	return in.ReadUInt128();
}

/// A condition that looks for so many words, none of which is there: each costs as much as it can.
void WriteDearCondition(CMemFile& out, unsigned words)
{
	// Takes at least 1: with 0 the halving below would never end. 33 is split into 16 and 17 and
	// so on, down to 33 words joined by 32 ORs, each OR written before its two sides.
	if (words == 1) {
		out.WriteUInt8(1);
		// The names searched consist of the letter a only. Such a word agrees with them for 60
		// letters at almost every place and fails at the last one.
		out.WriteString(wxString('a', 60) + "b", EncodingUtf8);
		return;
	}
	out.WriteUInt8(0);
	out.WriteUInt8(Kademlia::SSearchTerm::TermOr);
	WriteDearCondition(out, words / 2);
	WriteDearCondition(out, words - words / 2);
}

std::size_t CountSent(const TestNode& node)
{
	std::size_t count = 0;
	for (const auto& [opcode, datagrams] : node.sent) {
		count += datagrams;
	}
	return count;
}

TEST(KadNetwork, NoSearchKeepsTheDaemonBusyForLong)
{
	TestNetwork network;
	const CI2PAddress node = network.Add().network.own.datagramDest;
	const CUInt128 keyword(5);
	// 25 datagrams with 150 files each make 3,750 files, and datagram * 150 + file gives each its
	// own id. The names of 1,000 letters make every comparison long.
	for (uint32_t datagram = 0; datagram < 25; ++datagram) {
		CMemFile out;
		out.WriteUInt8(OP_KADEMLIAHEADER);
		out.WriteUInt8(KADEMLIA2_PUBLISH_KEY_REQ);
		out.WriteUInt128(keyword);
		out.WriteUInt16(150);
		for (uint32_t file = 0; file < 150; ++file) {
			out.WriteUInt128(CUInt128(datagram * 150 + file));
			TagList{CTagString(TAG_FILENAME, wxString('a', 1'000)), CTagInt64(TAG_FILESIZE, 1)}.WriteTo(out);
		}
		Send(network, STRANGER, node, out);
	}
	network.Run(1s);
	ASSERT_GT(network.nodes[0]->kad.GetIndexCounts().keywords, 3'000);

	CMemFile search;
	search.WriteUInt8(OP_KADEMLIAHEADER);
	search.WriteUInt8(KADEMLIA2_SEARCH_KEY_REQ);
	search.WriteUInt128(keyword);
	search.WriteUInt16(Kademlia::HAS_CONDITION);
	WriteDearCondition(search, 33);
	// Time used by this thread, not time on the wall, so that other work on the machine doesn't
	// spoil the result.
	const std::chrono::microseconds start = platform::ThreadTime();
	Send(network, STRANGER, node, search);
	network.Run(1s);
	EXPECT_LT(platform::ThreadTime() - start, 400ms);
}

TEST(KadNetwork, ANodeFindsAllInItsOwnIndexWhateverStrangersCost)
{
	constexpr uint16_t FILES = 100;
	TestNetwork network;
	TestNode& node = network.Add();
	CMemFile out;
	out.WriteUInt8(OP_KADEMLIAHEADER);
	out.WriteUInt8(KADEMLIA2_PUBLISH_KEY_REQ);
	out.WriteUInt128(Kademlia::KadGetKeywordHash("sunrise"));
	out.WriteUInt16(FILES);
	for (uint32_t file = 1; file <= FILES; ++file) {
		out.WriteUInt128(CUInt128(file));
		TagList{CTagString(TAG_FILENAME, "Sunrise"), CTagInt64(TAG_FILESIZE, 1)}.WriteTo(out);
	}
	Send(network, STRANGER, node.network.own.datagramDest, out);
	network.Run(1s);
	// Books an hour of work on the stranger who published the files. The node's search in its own
	// index may not suffer from that: all 100 files have to be found.
	node.network.accounts->AddWork(CAccounts::Kind::Datagram, STRANGER, 1h, platform::MonotonicNow());
	node.kad.GetSearches().PrepareFindKeywords("sunrise", {}, node);
	network.Run(1min);
	EXPECT_EQ(node.foundFiles.size(), FILES);
}

TEST(KadNetwork, WhatOneNodePublishesAllOthersFind)
{
	TestNetwork network;
	network.losesFirstDatagrams = true;
	network.Build(30);
	const CMD4Hash hash = FileHashOf(7);
	TestNode& publisher = *network.nodes[3];
	publisher.Share("Sunrise over the harbour.avi", hash);
	publisher.files[hash]->SetCommentAndRating("a fine one", 4);
	publisher.Publish(hash);
	network.Run(6min);
	// The publisher learns this number from the answers of those who store the source.
	EXPECT_GT(publisher.files[hash]->GetTotalSources(), 0);
	publisher.kad.GetSearches().PrepareLookup(SearchType::StoreNotes, CUInt128(hash.GetHash()), publisher);
	network.Run(6min);

	network.Add(9);
	network.Run(6min);
	for (const auto& node : network.nodes) {
		if (node.get() != &publisher) {
			node->Share("x", hash); // as a download has it
		}
		node->kad.GetSearches().PrepareFindKeywords("sunrise harbour", {}, *node);
		node->kad.GetSearches().PrepareLookup(SearchType::File, CUInt128(hash.GetHash()), *node);
	}
	network.Run(6min);
	for (std::size_t i = 0; i < network.nodes.size(); ++i) {
		TestNode& node = *network.nodes[i];
		ASSERT_FALSE(node.foundFiles.empty()) << i;
		EXPECT_EQ(node.foundFiles[0].name, "Sunrise over the harbour.avi");
		ASSERT_FALSE(node.foundSources.empty()) << i;
		EXPECT_EQ(node.foundSources[0].dest, publisher.network.own.streamDest);
		EXPECT_EQ(node.foundSources[0].userHash, publisher.network.own.userHash);
		node.kad.GetSearches().PrepareLookup(SearchType::Notes, CUInt128(hash.GetHash()), node);
	}
	network.Run(6min);
	for (const auto& node : network.nodes) {
		ASSERT_EQ(node->files[hash]->GetNotes().size(), 1);
		EXPECT_EQ(node->files[hash]->GetNotes()[0].comment, "a fine one");
		// Publish starts two searches and StoreNotes a third. Then everybody runs three: for the
		// words, the sources and the notes. That makes 6 for the publisher and 3 for the others.
		EXPECT_EQ(node->endedSearches.size(), &*node == &publisher ? 6 : 3) << "every search ends";
	}
	EXPECT_EQ(network.errors, std::vector<std::string>());
}

TEST(KadNetwork, AWordCanBeLookedForWhileWePublishFilesUnderIt)
{
	TestNetwork network;
	network.Build(30);
	TestNode& other = *network.nodes[3];
	other.Share("Sunrise over the harbour.avi", FileHashOf(7));
	other.Publish(FileHashOf(7));
	network.Run(6min);

	TestNode& node = *network.nodes[8];
	node.Share("Sunrise in the mountains.avi", FileHashOf(8));
	node.Publish(FileHashOf(8));
	// The lookup that stores the file and the one that finds others go for the same word at the
	// same time. An empty refusal shows that the second may start, and the three ended searches
	// are two of Publish and this one.
	EXPECT_EQ(node.kad.GetSearches().PrepareFindKeywords("sunrise", {}, node).refusal, "");
	network.Run(6min);
	EXPECT_TRUE(std::ranges::count(node.foundFiles, FileHashOf(7), &TestNode::File::hash) > 0);
	EXPECT_EQ(node.endedSearches.size(), 3);
}

TEST(KadNetwork, WhoPublishesAFileIsOneOfItsSources)
{
	TestNetwork network;
	network.Build(10);
	TestNode& publisher = *network.nodes[3];
	publisher.Share("Sunrise over the harbour.avi", FileHashOf(7));
	// Hearsay of 60'000 sources may not get into what is published: the finder has to see 1, the
	// publisher himself.
	publisher.files[FileHashOf(7)]->UpdatePartsInfo({60'000}, 100); // says somebody who downloads it
	publisher.kad.GetSearches().PublishKeyword(
	    Kademlia::KadGetKeywordHash("sunrise"), {FileHashOf(7)}, publisher);
	network.Run(3min);
	TestNode& node = *network.nodes[8];
	node.kad.GetSearches().PrepareFindKeywords("sunrise", {}, node);
	network.Run(3min);
	ASSERT_FALSE(node.foundFiles.empty());
	EXPECT_EQ(node.foundFiles.front().sources, 1U);
	EXPECT_EQ(node.foundFiles.front().copies, 1U);
}

TEST(KadNetwork, WhoHasJustBegunToShareAFileKnowsHowManyOthersDo)
{
	constexpr uint64_t SHARERS = 15;
	TestNetwork network;
	network.Build(30);
	const CMD4Hash hash = FileHashOf(7);
	const auto publishSource = [&hash](TestNode& node) {
		node.Share("Sunrise over the harbour.avi", hash);
		node.kad.GetSearches().PrepareLookup(SearchType::StoreFile, CUInt128(hash.GetHash()), node);
	};
	for (std::size_t i = 0; i < SHARERS; ++i) {
		publishSource(*network.nodes[i]);
	}
	network.Run(6min);
	TestNode& latest = *network.nodes[20];
	publishSource(latest);
	// Waits for the moment at which the source goes out, and then two seconds for the first
	// answers. Only from these can the newcomer know of the other 15 before he publishes the
	// keyword.
	while (latest.sent[KADEMLIA2_PUBLISH_SOURCE_REQ] == 0) {
		network.Run(1s);
	}
	network.Run(2s);
	latest.kad.GetSearches().PublishKeyword(Kademlia::KadGetKeywordHash("sunrise"), {hash}, latest);
	network.Run(6min);
	TestNode& node = *network.nodes[21];
	node.kad.GetSearches().PrepareFindKeywords("sunrise", {}, node);
	network.Run(3min);
	ASSERT_FALSE(node.foundFiles.empty());
	// The finder may hear several numbers for the file, so the highest one counts.
	EXPECT_GE(std::ranges::max(node.foundFiles, {}, &TestNode::File::sources).sources, SHARERS);
}

TEST(KadNetwork, OurIndexDoesntTellStrangersWhatWeShare)
{
	TestNetwork network;
	network.Build(60);
	const CUInt128 keyword = Kademlia::KadGetKeywordHash("sunrise");
	// The node farthest from the keyword is the least likely to be chosen to store it. An entry in
	// its own index would thus come from its own publishing, which is what may not happen.
	const auto farthest = std::ranges::max_element(network.nodes, {},
	    [&](const auto& node) { return Kademlia::Distance(*node->network.own.kadId, keyword); });
	TestNode& node = **farthest;
	node.Share("Sunrise over the harbour.avi", FileHashOf(7));
	EXPECT_TRUE(node.kad.GetSearches().PublishKeyword(keyword, {FileHashOf(7)}, node));
	network.Run(6min);
	EXPECT_EQ(node.kad.GetIndexCounts().keywords, 0);
	EXPECT_GE(std::ranges::count_if(
	              network.nodes, [](const auto& other) { return other->kad.GetIndexCounts().keywords > 0; }),
	    10);
}

TEST(KadNetwork, WhoIsAloneIsToldSo)
{
	TestNetwork network;
	TestNode& first = network.Add();
	network.Run(2min);
	// Begins after the first two minutes, so earlier lines don't count. The second WarnIfAlone,
	// with a contact, may add none: there is still one line at the end.
	const CapturedLog log;
	first.kad.WarnIfAlone();
	EXPECT_TRUE(log.Contains("Kad doesn't know anybody yet."));
	EXPECT_EQ(first.kad.GetKademliaUsers(), 0);

	network.Add().kad.Bootstrap(first.network.own.datagramDest);
	network.Run(2min);
	first.kad.WarnIfAlone();
	EXPECT_EQ(log.Lines().size(), 1);
	EXPECT_GT(first.kad.GetKademliaUsers(), 0);
}

TEST(KadNetwork, ASearchWaitsForTheFirstContact)
{
	TestNetwork network;
	TestNode& other = network.Add();
	other.Share("Sunrise over the harbour.avi", FileHashOf(7));
	other.Publish(FileHashOf(7));
	network.Run(10s);
	TestNode& node = network.Add();
	// Started while the node knows nobody. The search has to survive 30 seconds without a contact
	// and then find the file within a minute after the bootstrap.
	node.kad.GetSearches().PrepareFindKeywords("sunrise", {}, node);
	network.Run(30s);
	node.kad.Bootstrap(other.network.own.datagramDest);
	network.Run(1min);
	EXPECT_EQ(node.foundFiles.size(), 1);
	EXPECT_EQ(node.endedSearches.size(), 1);
}

TEST(KadNetwork, WhomTheUserHasNamedIsAskedUntilHeComes)
{
	TestNetwork network;
	TestNode& friendOfHis = network.Add();
	TestNode& node = network.Add();
	TestNode& peer = network.Add();
	// Both can't be reached at first, so neither Bootstrap nor KeepAsking succeeds for 20 minutes.
	// The restart in between checks that the named destination is remembered over Stop and Start.
	friendOfHis.isCutOff = peer.isCutOff = true;
	node.kad.Bootstrap(peer.network.own.datagramDest); // has said hello in the same second
	node.kad.KeepAsking(friendOfHis.network.own.datagramDest);
	network.Run(10min);
	EXPECT_FALSE(node.kad.IsConnected());
	node.kad.Stop();
	node.kad.Start(network.now);
	network.Run(10min);
	friendOfHis.isCutOff = false;
	// Being connected after 70 seconds means that he is still asked about once a minute after all
	// this time.
	network.Run(70s);
	EXPECT_TRUE(node.kad.IsConnected());
	const uint32_t sent = node.sent[KADEMLIA2_BOOTSTRAP_REQ];
	network.Run(10min);
	EXPECT_LE(node.sent[KADEMLIA2_BOOTSTRAP_REQ], sent + 1) << "that was enough";
}

TEST(KadNetwork, WhoStartsAgainAndAgainIsAnsweredEachTime)
{
	TestNetwork network;
	network.Build(10);
	network.Add().kad.KeepAsking(network.nodes[5]->network.own.datagramDest);
	for (int start = 1; start <= 6; ++start) {
		network.Run(42s);
		EXPECT_TRUE(network.nodes.back()->kad.IsConnected()) << start;
		network.nodes.pop_back(); // killed: he knows only whom the user has named
		// This node is told nothing here, so being connected in the next round shows that the
		// named destination was stored before the last one was killed. Nothing calls Stop for it.
		network.Add();
	}
}

TEST(KadNetwork, WhatTheUserAsksForIsNotForgottenWhenSomebodySaysHelloJustThen)
{
	TestNetwork network;
	TestNode& friendOfHis = network.Add();
	TestNode& node = network.Add();
	// DestOf(7) belongs to no node and never answers. It is asked in the same second as the
	// friend, whose own request may not get lost because of that.
	node.kad.Bootstrap(DestOf(7));
	node.kad.KeepAsking(friendOfHis.network.own.datagramDest);
	network.Run(10s);
	EXPECT_TRUE(node.kad.IsConnected());
}

TEST(KadNetwork, NewNodesSoonHearOfOneAnother)
{
	TestNetwork network;
	for (int i = 0; i < 6; ++i) {
		// Add is evaluated before its argument, so nodes[0] exists even in the first round, where
		// the node is given its own destination. The others know nobody but this first one and
		// have to hear of one another through him.
		network.Add().kad.Bootstrap(network.nodes[0]->network.own.datagramDest);
		network.Run(2s);
	}
	network.Run(90s);
	for (const auto& node : network.nodes) {
		EXPECT_EQ(node->kad.ExportNodesText().Freq('\n'), 6);
	}
}

TEST(KadNetwork, ASearchAsksSomebodyAtOnce)
{
	TestNetwork network;
	network.Build(30);
	TestNode& node = *network.nodes[3];
	// Forgets what was sent while the network was built, so that only the new search counts.
	// Either opcode will do: somebody is asked for closer nodes or searched at once.
	node.sent.clear();
	node.kad.GetSearches().PrepareFindKeywords("sunrise", {}, node);
	network.Run(3s);
	EXPECT_GE(node.sent[KADEMLIA2_REQ] + node.sent[KADEMLIA2_SEARCH_KEY_REQ], 1);
}

TEST(KadNetwork, FewQuestionsLeadToTheNodesThatAreClosest)
{
	constexpr uint32_t NODES = 80;
	constexpr uint8_t FILES = 15;
	TestNetwork network;
	network.Build(NODES);
	network.Run(5min); // until nobody looks for his neighbours any more
	std::size_t closest = 0;
	unsigned questions = 0;
	for (uint8_t i = 0; i < FILES; ++i) {
		// Spreads the 15 publishers over the 80 nodes: i = 1 gives node 5, i = 14 gives node 74.
		// Each node stores one file, so its requests can be added up below.
		TestNode& node = *network.nodes[i * NODES / FILES];
		node.sent.clear();
		node.Share("x", FileHashOf(i * 17));
		node.kad.GetSearches().PrepareLookup(
		    SearchType::StoreFile, CUInt128(FileHashOf(i * 17).GetHash()), node);
	}
	network.Run(6min);
	for (uint8_t i = 0; i < FILES; ++i) {
		closest += network.CountClosest(FileHashOf(i * 17), 3);
		questions += network.nodes[i * NODES / FILES]->sent[KADEMLIA2_REQ];
	}
	// Three nearest nodes for each of 15 files make 45 places, of which 40 have to hold the file.
	// All lookups together may ask 180 questions.
	EXPECT_GE(closest, FILES * 3 * 9 / 10);
	EXPECT_LE(questions, FILES * 12) << "ten nodes that store it, and a few on the way";
}

TEST(KadNetwork, NoNodeInventsSourcesForTheFilesOfOthers)
{
	TestNetwork network;
	network.Build(30);
	unsigned answers = 0;
	network.tamper = [&](std::vector<uint8_t>& bytes) {
		constexpr std::size_t COUNTS = 18;      // behind the opcode and the file
		constexpr std::size_t OF_KEYWORDS = 19; // their answers have none
		// Keyword answers have 19 bytes, 2 + 16 and the load, and are left out. As answers is
		// counted last in the condition, it numbers source answers only, and the second one gets
		// two counts of 4,294,967,295.
		if (bytes[1] == KADEMLIA2_PUBLISH_RES && bytes.size() > OF_KEYWORDS && ++answers == 2) {
			std::fill_n(bytes.begin() + COUNTS, 2 * sizeof(uint32_t), uint8_t{0xFF});
		}
	};
	const CMD4Hash hash = FileHashOf(7);
	TestNode& node = *network.nodes[3];
	node.Share("Sunrise.avi", hash);
	node.Publish(hash);
	network.Run(6min);
	EXPECT_GE(answers, 8);
	// One absurd answer among at least eight changes nothing: the number stays at 1, the node
	// itself.
	EXPECT_EQ(node.files[hash]->GetTotalSources(), 1);
}

TEST(KadNetwork, AWordHasARestOnlyWhenNobodyHasRoomForIt)
{
	TestNetwork network;
	network.Build(30);
	unsigned answers = 0;
	bool hasOneRoom = true;
	network.tamper = [&](std::vector<uint8_t>& bytes) {
		// The load is the last byte of a keyword answer. In the first round each node but the
		// fifth says it is full, and that one is enough for the word to be published again. Then
		// hasOneRoom is false and nobody has room. The number goes up in either case, since it
		// stands on the left.
		if (bytes[1] == KADEMLIA2_PUBLISH_RES && (++answers != 5 || !hasOneRoom)) {
			bytes.back() = 255;
		}
	};
	TestNode& node = *network.nodes[3];
	node.Share("x", FileHashOf(7));
	const auto publish = [&] {
		return node.kad.GetSearches().PublishKeyword(CUInt128(7), {FileHashOf(7)}, node).has_value();
	};
	EXPECT_TRUE(publish());
	network.Run(6min);
	EXPECT_GE(answers, 8);
	EXPECT_TRUE(publish());
	hasOneRoom = false;
	network.Run(6min);
	EXPECT_FALSE(publish());
	// Sets the clock eight days on at one stroke instead of simulating them; the short Run lets
	// the node notice. By then the rest must be over.
	network.now += 8 * 24h;
	network.Run(1s);
	EXPECT_TRUE(publish());
}

TEST(KadNetwork, ANodeThatIsAloneIsQuiet)
{
	TestNetwork network;
	TestNode& node = network.Add();
	node.Share("Sunrise over the harbour.avi", FileHashOf(7));
	node.Publish(FileHashOf(7));
	network.Run(1h);
	// Nobody to ask means not one datagram in an hour, yet both searches of Publish have to end
	// instead of waiting for good.
	EXPECT_EQ(CountSent(node), 0);
	EXPECT_FALSE(node.kad.IsConnected());
	EXPECT_FALSE(node.kad.MayPublish());
	EXPECT_EQ(node.endedSearches.size(), 2);
}

TEST(KadNetwork, ANodeThatEverybodyHasLeftTriesAFewTimesAMinute)
{
	TestNetwork network;
	network.Build(30);
	TestNode& last = *network.nodes[0];
	for (std::size_t i = 1; i < network.nodes.size(); ++i) {
		network.Remove(i);
	}
	last.sent.clear();
	network.Run(10min);
	// Silence alone isn't taken for a loss too soon: after 10 minutes the node still counts as
	// connected, after 25 as lost. Up to then it may send fewer than 750 datagrams, 30 a minute.
	EXPECT_TRUE(last.kad.IsConnected());
	network.Run(15min);
	EXPECT_TRUE(last.kad.IsLost());
	EXPECT_LT(CountSent(last), 25 * 30);
}

TEST(KadNetwork, WhoStillAsksUsIsNotForgottenWhenOurPingsAreLost)
{
	TestNetwork network;
	network.Build(2);
	TestNode& node = *network.nodes[0];
	TestNode& other = *network.nodes[1];
	network.tamper = [](std::vector<uint8_t>& bytes) {
		if (bytes[1] == KADEMLIA2_HELLO_REQ || bytes[1] == KADEMLIA2_HELLO_RES) {
			// An opcode of 0xFF makes both greetings useless while other requests get through. Set
			// only after Build, when the two already know each other.
			bytes[1] = 0xFF;
		}
	};
	// Six hours in which the only sign of life is the other one's searches. The contact is checked
	// after each of the 60, so the message tells when it was lost.
	for (int i = 0; i < 60; ++i) {
		other.kad.GetSearches().PrepareFindKeywords("sunrise", {}, other);
		network.Run(6min);
		ASSERT_EQ(node.kad.GetContactCount(), 1) << i;
	}
}

TEST(KadNetwork, WhomTheUserBlocksLaterGetsNoAnswerAndLosesHisPlace)
{
	TestNetwork network;
	network.Build(5);
	TestNode& user = *network.nodes.front();
	ASSERT_GT(user.kad.GetContactCount(), 0U);
	// The preference is static and would stay on for later tests. No ASSERT may stand between here
	// and the line that resets it, because a failing one leaves the function at once.
	CPreferences::IpFilterClients = true; // before a list is loaded it blocks everybody
	user.sent.clear();
	CMemFile ping;
	ping.WriteUInt8(OP_KADEMLIAHEADER);
	ping.WriteUInt8(KADEMLIA2_PING);
	Send(network, STRANGER, user.network.own.datagramDest, ping);
	network.Run(2min);
	EXPECT_EQ(user.sent[KADEMLIA2_PONG], 0U);
	EXPECT_EQ(user.kad.GetContactCount(), 0U);
	CPreferences::IpFilterClients = false;
}

TEST(KadNetwork, ANodeComesBackWithItsContactsAndItsId)
{
	TestNetwork network;
	network.Build(40);
	TestNode& node = *network.nodes[5];
	const auto id = node.network.own.kadId;
	node.kad.Stop();
	EXPECT_FALSE(node.network.own.kadId);
	network.Run(1h);
	node.kad.Start(network.now);
	network.Run(5min);
	EXPECT_EQ(node.network.own.kadId, id);
	EXPECT_TRUE(node.kad.IsConnected());
	EXPECT_TRUE(node.kad.MayPublish());

	// Without a destination of its own the node can't be reached, so it isn't connected, though
	// its contacts are still there. Giving the old destination back is enough; no new start is
	// needed.
	const CI2PAddress own = std::exchange(node.network.own.datagramDest, CI2PAddress::null);
	EXPECT_FALSE(node.kad.IsConnected()) << "the I2P router is away";
	node.network.own.datagramDest = own;
	EXPECT_TRUE(node.kad.IsConnected());
}

TEST(KadNetwork, WhoWasAloneForLongSoonKeepsHisFirstContactsAlsoWhenHeIsKilled)
{
	TestNetwork network;
	const CI2PAddress first = network.Add().network.own.datagramDest;
	network.Run(6min);
	network.Add().kad.Bootstrap(first);
	network.Run(6min);
	// Nothing stops the first node before this, so the contacts must have been written while it
	// was running, and within six minutes after the first one came.
	const TestNode& restarted = network.Add(0);
	network.Run(1min);
	EXPECT_TRUE(restarted.kad.IsConnected());
}

TEST(KadNetwork, TheFileOfNodesThatMayBeGivenAwayNamesItsOwnerOnlyWhenHeWantsIt)
{
	const TempDir dir;
	TestNetwork network;
	for (const bool isWanted : {false, true}) {
		CPreferences::WriteMyselfToNodesDat = isWanted;
		TestNode node(network, 1, wxString::FromUTF8(dir.File("")));
		node.kad.KeepAsking(STRANGER);
		node.kad.Stop();
		const auto& own = node.network.own.datagramDest.GetRaw();
		// Looks for the raw bytes of the node's own destination anywhere in the saved file, and
		// expects them only when the preference is on.
		EXPECT_EQ(ReadWholeFile(dir.File("nodes.dat")).find(std::string(own.begin(), own.end())) !=
		              std::string::npos,
		    isWanted);
	}
	CPreferences::WriteMyselfToNodesDat = false;
}

TEST(KadNetwork, ANodeThatIsCutOffForHoursKeepsItsContacts)
{
	TestNetwork network;
	network.losesFirstDatagrams = true;
	network.Build(10);
	TestNode& node = *network.nodes[5];
	// Two kinds of outage: here the node has no destination and can tell that it is cut off, so it
	// keeps all nine contacts. With isCutOff below it still has one, and silence looks as if the
	// others were gone; then one contact may be lost in three hours.
	const CI2PAddress own = std::exchange(node.network.own.datagramDest, CI2PAddress::null);
	network.Run(3h);
	EXPECT_FALSE(node.kad.IsLost()) << "a new start wouldn't help";
	EXPECT_EQ(node.kad.ExportNodesText().Freq('\n'), 9);
	node.network.own.datagramDest = own;
	network.Run(30s);
	EXPECT_TRUE(node.kad.IsConnected());

	node.isCutOff = true;
	network.Run(3h);
	EXPECT_GE(node.kad.ExportNodesText().Freq('\n'), 8);
	node.isCutOff = false;
	network.Run(5min);
	EXPECT_TRUE(node.kad.IsConnected());
}

TEST(KadNetwork, AfterAnOutageOrARestartAllContactsHearFromTheNodeSoon)
{
	TestNetwork network;
	network.Build(30);
	TestNode& node = *network.nodes[5];
	// Both ways back have to lead to the same result: a hello for each contact within 35 seconds.
	// The counter is cleared after an hour of normal running, so earlier greetings don't count.
	for (const bool isRestart : {false, true}) {
		network.Run(1h);
		node.sent.clear();
		if (isRestart) {
			node.kad.Stop();
			node.kad.Start(network.now);
		} else {
			node.kad.GreetContacts();
		}
		network.Run(35s);
		EXPECT_GE(node.sent[KADEMLIA2_HELLO_REQ], node.kad.GetContactCount()) << isRestart;
	}
}

TEST(KadNetwork, WhoAsksUsMayNotHaveGotOurOwnRequestYet)
{
	TestNetwork network;
	TestNode& node = network.Add();
	const CI2PAddress other = DestOf(7);
	node.kad.Bootstrap(other);
	// A ping from the one who was asked isn't an answer to the bootstrap request. If it were taken
	// for one, the request wouldn't be repeated, and fewer than three would be counted.
	network.Send(other, node.network.own.datagramDest, {OP_KADEMLIAHEADER, KADEMLIA2_PING});
	network.Run(2min);
	EXPECT_EQ(node.sent[KADEMLIA2_BOOTSTRAP_REQ], 3) << "it is repeated all the same";
}

TEST(KadNetwork, LostDatagramsCostSecondsOnly)
{
	TestNetwork network;
	network.losesFirstDatagrams = true;
	TestNode& first = network.Add();
	TestNode& second = network.Add();
	second.kad.Bootstrap(first.network.own.datagramDest);
	network.Run(30s);
	EXPECT_TRUE(first.kad.IsConnected());
	EXPECT_TRUE(second.kad.IsConnected());
	network.Run(30s);
	// Being allowed to publish may take longer than being connected: with each first datagram
	// lost, the one has 30 seconds and the other a minute.
	EXPECT_TRUE(first.kad.MayPublish());
	EXPECT_TRUE(second.kad.MayPublish());

	second.kad.Stop();
	network.Run(1h);
	second.kad.Start(network.now);
	network.Run(5s);
	EXPECT_TRUE(second.kad.IsConnected()) << "knows only one other, and asks him at once";
}

TEST(KadNetwork, TheOnlyOneWhoAnswersFromAListIsKeptAlsoWhenGreetingsAreLost)
{
	TestNetwork network;
	network.tamper = [](std::vector<uint8_t>& datagram) {
		// Only this greeting is spoilt, by an opcode of 0; the other datagrams arrive. The single
		// entry of the list has to be kept on the strength of its other answers.
		if (datagram[1] == KADEMLIA_HELLO_REQ_DEPRECATED) {
			datagram[1] = 0;
		}
	};
	const CI2PAddress other = network.Add().network.own.datagramDest;
	const TestNode& node = network.AddWithList({other});
	network.Run(10s);
	EXPECT_TRUE(node.kad.MayPublish());
}

TEST(KadNetwork, WhoFindsNobodyAtHomeDoesNotKnockAllTheTime)
{
	TestNetwork network;
	network.Build(40);
	TestNode& node = *network.nodes[5];
	node.kad.Stop();
	for (std::size_t i = 0; i < network.nodes.size(); ++i) {
		if (i != 5) {
			network.Remove(i);
		}
	}
	// The contacts are still known from before, but each of them is gone. The first 10 minutes,
	// when many are tried, aren't counted.
	node.kad.Start(network.now);
	network.Run(10min);
	node.sent.clear();
	network.Run(1h);
	// For the hour after that, the bounds are fewer than 8 datagrams a minute and more than one.
	EXPECT_LT(CountSent(node), 60 * 8);
	EXPECT_GT(CountSent(node), 60) << "somebody may come back";
	EXPECT_FALSE(node.kad.IsConnected());
}

TEST(KadNetwork, ASearchEndsEvenIfSomebodyAlwaysKnowsOthersWhoAreCloser)
{
	TestNetwork network;
	TestNode& node = network.Add();
	uint32_t invented = 1000;
	const auto invent = [&invented](CUInt128 target) {
		++invented;
		// The distance from the target shrinks with each call: 98,999 for the first invented node,
		// then 98,998. Each is closer than the one before and has a destination of its own, so a
		// search that went on while it got closer would hardly ever end.
		return Kademlia::CContact::Identity{target.XOR(CUInt128(100'000 - invented)), DestOf(invented), {}};
	};
	network.onStranger = [&](const CI2PAddress& to, const CI2PAddress& from, std::vector<uint8_t>& bytes) {
		if (bytes[1] == KADEMLIA2_BOOTSTRAP_REQ) {
			AnswerBootstrap(network, to, from, {invent(CUInt128(1))});
		} else if (bytes[1] == KADEMLIA2_REQ) {
			AnswerRequest(network, to, from, bytes, {invent(TargetOf(bytes)), invent(TargetOf(bytes))});
		}
	};
	node.kad.Bootstrap(DestOf(999));
	network.Run(5s);
	node.kad.GetSearches().PrepareFindKeywords("harbour", {}, node);
	network.Run(10min);
	// Still running after 10 minutes, since there was always somebody closer, but ended after 16.
	// So it is time that ends it, not a lack of contacts.
	EXPECT_TRUE(node.endedSearches.empty());
	EXPECT_GT(invented, 1100);
	network.Run(6min);
	EXPECT_EQ(node.endedSearches.size(), 1);
}

TEST(KadNetwork, AnEntryThatMakesNoSenseHidesNoOthers)
{
	TestNetwork network;
	network.Build(20);
	TestNode& node = *network.nodes[3];
	node.Share("Sunrise.avi", FileHashOf(7));
	node.Publish(FileHashOf(7));
	network.Run(3min);
	// Comes from outside to each node, next to the real entry. Some values are of a kind that
	// doesn't suit the tag, such as a number for the file type and text for the publish info. The
	// finder has to pass over that and go on to the real file.
	PublishTo(network, KADEMLIA2_PUBLISH_KEY_REQ, Kademlia::KadGetKeywordHash("sunrise"),
	    {CTagString(TAG_FILENAME, "Sunrise.exe"), CTagInt64(TAG_FILESIZE, 1), CTagInt64(TAG_FILETYPE, 1),
	        CTagString(TAG_PUBLISHINFO, "x")});
	PublishTo(network, KADEMLIA2_PUBLISH_SOURCE_REQ, CUInt128(FileHashOf(7).GetHash()),
	    {CTagInt64(TAG_SOURCETYPE, 1), CTagAddress(TAG_SOURCEDEST, STRANGER), CTagInt64(TAG_SERVERDEST, 1),
	        CTagString(TAG_ENCRYPTION, "x")});

	TestNode& finder = *network.nodes[8];
	finder.Share("x", FileHashOf(7));
	finder.kad.GetSearches().PrepareFindKeywords("sunrise", {}, finder);
	finder.kad.GetSearches().PrepareLookup(SearchType::File, CUInt128(FileHashOf(7).GetHash()), finder);
	network.Run(3min);
	EXPECT_GT(std::ranges::count(finder.foundFiles, "Sunrise.avi", &TestNode::File::name), 0);
	EXPECT_GT(std::ranges::count(finder.foundSources, node.network.own.streamDest, &NamedSource::dest), 0);
	EXPECT_EQ(network.errors, std::vector<std::string>());
}

// With true, the liar names the real destination under a false id; with false, the real id under a
// stranger's destination.
class KadLiar : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(FalseIdOrDestination, KadLiar, testing::Bool());

TEST_P(KadLiar, HidesNobodyFromSearches)
{
	TestNetwork network;
	TestNode& other = network.Add();
	const CI2PAddress dest = other.network.own.datagramDest;
	other.Share("Sunrise.avi", FileHashOf(7));
	other.Publish(FileHashOf(7));
	network.Run(10s);

	const CI2PAddress liar = DestOf(998);
	const CI2PAddress honest = DestOf(997);
	std::set<CUInt128> lies;
	network.onStranger = [&](const CI2PAddress& to, const CI2PAddress& from, std::vector<uint8_t>& bytes) {
		if (bytes[1] == KADEMLIA2_BOOTSTRAP_REQ) {
			// Two contacts come back: the liar, nearer to 0, and an honest one. Whoever finds the
			// other node has to do so through these two.
			AnswerBootstrap(network, to, from, {{CUInt128(2), liar, {}}, {CUInt128(3), honest, {}}});
		} else if (bytes[1] == KADEMLIA2_REQ && to == liar) {
			lies.insert(TargetOf(bytes));
			// At distance 1 from the target there is hardly anything closer, so the search is
			// drawn to this contact first.
			const Kademlia::CContact::Identity falseId{TargetOf(bytes).XOR(CUInt128(1)), dest, {}};
			const Kademlia::CContact::Identity falseDest{*other.network.own.kadId, STRANGER, {}};
			AnswerRequest(network, to, from, bytes, {GetParam() ? falseId : falseDest});
		} else if (bytes[1] == KADEMLIA2_REQ && lies.contains(TargetOf(bytes))) {
			AnswerRequest(network, to, from, bytes, {{*other.network.own.kadId, dest, {}}});
		}
	};
	TestNode& node = network.Add();
	node.Share("x", FileHashOf(7));
	node.kad.Bootstrap(DestOf(999));
	network.Run(5s);
	node.kad.GetSearches().PrepareLookup(SearchType::File, CUInt128(FileHashOf(7).GetHash()), node);
	network.Run(90s);
	EXPECT_FALSE(node.foundSources.empty());
}

TEST(KadNetwork, NobodySpeaksForAnotherSource)
{
	TestNetwork network;
	network.Build(20);
	// The stranger claims the datagram destination of node 3 for a source of his own. If the index
	// believed the tag instead of the sender, he could take that node's place or speak in its
	// name.
	PublishTo(network, KADEMLIA2_PUBLISH_SOURCE_REQ, CUInt128(FileHashOf(7).GetHash()),
	    {CTagInt64(TAG_SOURCETYPE, 1), CTagAddress(TAG_SOURCEDEST, STRANGER),
	        CTagAddress(TAG_SOURCEUDEST, network.nodes[3]->network.own.datagramDest)});
	TestNode& node = *network.nodes[3];
	node.Share("Sunrise.avi", FileHashOf(7));
	node.Publish(FileHashOf(7));
	network.Run(3min);
	// Stopping and starting sends each index through its files, so the check below covers what was
	// saved and read again, too.
	for (const auto& each : network.nodes) {
		each->kad.Stop();
		each->kad.Start(network.now);
	}
	network.Run(1min);

	TestNode& finder = *network.nodes[8];
	finder.Share("x", FileHashOf(7));
	finder.kad.GetSearches().PrepareLookup(SearchType::File, CUInt128(FileHashOf(7).GetHash()), finder);
	network.Run(3min);
	unsigned found = 0;
	for (const NamedSource& source : finder.foundSources) {
		const bool isStranger = source.dest == STRANGER;
		// A source that leads to the stranger has to carry his own datagram destination, and the
		// one of node 3 its own. Finding only the stranger isn't enough either: found counts the
		// others.
		EXPECT_EQ(source.udpDest, isStranger ? STRANGER : node.network.own.datagramDest);
		found += isStranger ? 0 : 1;
	}
	EXPECT_GT(found, 0);
}

TEST(KadNetwork, DamagedDatagramsDoNoHarm)
{
	TestNetwork network;
	network.Build(20);
	const CapturedLog log;
	std::mt19937 random(1); // the same damage in every run
	std::map<uint8_t, unsigned> damaged;
	network.tamper = [&](std::vector<uint8_t>& bytes) {
		if (random() % 2 == 0) {
			return;
		}
		if (random() % 8 == 0) {
			// Changed before it is counted, so damaged goes by the opcode that arrives.
			bytes[1] = static_cast<uint8_t>(random() % KADEMLIA2_FIREWALLUDP); // older ones, too
		}
		++damaged[bytes[1]];
		if (random() % 4 == 0) {
			// Leaves at least the two bytes of the header and at most the whole: with 10 bytes the
			// new size is 2 to 10.
			bytes.resize(2 + random() % (bytes.size() - 1));
		}
		// Up to three bytes behind the header are overwritten, a third of them with 255, which
		// makes numbers and lengths as large as they can be. The check for more than 2 bytes also
		// keeps the remainder below from dividing by 0.
		for (unsigned i = random() % 4; i > 0 && bytes.size() > 2; --i) {
			bytes[2 + random() % (bytes.size() - 2)] =
			    static_cast<uint8_t>(random() % 3 == 0 ? 255 : random());
		}
	};
	for (uint8_t round = 0; round < 20; ++round) {
		for (const auto& node : network.nodes) {
			const CMD4Hash hash = FileHashOf(round);
			node->Share("Sunrise over the harbour.avi", hash);
			node->files[hash]->SetCommentAndRating("a fine one", 4);
			node->Publish(hash);
			Kademlia::CSearchManager& searches = node->kad.GetSearches();
			searches.PrepareFindKeywords("harbour", {}, *node);
			const SearchType type = round % 3 == 0   ? SearchType::Notes
			                        : round % 3 == 1 ? SearchType::StoreNotes
			                                         : SearchType::File;
			// round / 2 picks a file that has been shared in this round or an earlier one: round 7
			// looks for file 3.
			searches.PrepareLookup(type, CUInt128(FileHashOf(round / 2).GetHash()), *node);
		}
		network.Run(1min);
	}
	unsigned total = 0;
	for (const auto& [opcode, count] : damaged) {
		total += count;
	}
	EXPECT_GT(total, 10'000);
	// As many different opcodes as there are numbers below KADEMLIA2_FIREWALLUDP: each of them was
	// tried at least once, and no other one was on its way.
	EXPECT_EQ(damaged.size(), KADEMLIA2_FIREWALLUDP);
	EXPECT_EQ(TakeLastAssertion(), "");

	network.tamper = nullptr;
	network.Run(10min);
	// For 10 minutes the effects of earlier damage may still cause errors, and these are dropped.
	// In the 10 minutes after that there may be none.
	network.errors.clear();
	network.Run(10min);
	EXPECT_EQ(network.errors, std::vector<std::string>());
	EXPECT_TRUE(std::ranges::all_of(network.nodes, [](const auto& node) { return node->kad.IsConnected(); }));
}

} // namespace

TEST(KadNetwork, ManyFilesOrSourcesInAnOldRequestAreWorthOneAnswer)
{
	constexpr uint16_t ENTRIES = 100;
	const TagList file{CTagString(TAG_FILENAME, "Sunrise"), CTagInt64(TAG_FILESIZE, 1)};
	const TagList source{CTagInt64(TAG_SOURCETYPE, 1), CTagAddress(TAG_SOURCEDEST, STRANGER)};
	for (const TagList& tags : {file, source}) {
		// A new network for each kind of entry, so that the counts of files and sources don't mix.
		TestNetwork network;
		TestNode& node = network.Add();
		CMemFile out;
		out.WriteUInt8(OP_KADEMLIAHEADER);
		out.WriteUInt8(KADEMLIA_PUBLISH_REQ);
		out.WriteUInt128(CUInt128(7));
		out.WriteUInt16(ENTRIES);
		for (uint32_t entry = 1; entry <= ENTRIES; ++entry) {
			out.WriteUInt128(CUInt128(entry));
			tags.WriteTo(out);
		}
		Send(network, STRANGER, node.network.own.datagramDest, out);
		network.Run(3s);
		const Kademlia::IndexCounts stored = node.kad.GetIndexCounts();
		// The 100 files have different ids and are all kept. The 100 sources come from one sender,
		// who has one place for the file, so a single one stays. In both cases one answer goes
		// out, not one for each entry.
		EXPECT_EQ(stored.keywords + stored.sources, stored.keywords > 0 ? ENTRIES : 1);
		EXPECT_EQ(node.sent[KADEMLIA_PUBLISH_RES], 1U);
	}
}
