/*
 * Lets two daemons find and call each other over an I2P network that the test itself holds, and
 * checks what each side then knows of the other. Usually Alice gets a client for Bob through Know,
 * and a call starts with TryToConnect or with a message that needs a connection. The test then
 * turns i2p.loop with RunUntil until a condition holds, so expectations about the far side come
 * after it. Time that has to pass is added to node.now by hand. The CPreferences values are
 * static: both peers share them, and they outlast a test.
 */
#include <gtest/gtest.h>

#include "daemon/transfers/Peer.h"
#include "support/CapturedLog.h"

namespace {

/// Two daemons that can reach each other.
struct TwoPeers {
	// Being static, the nick still has what an earlier test wrote. A test that wants another one
	// must set it after this constructor has run.
	TwoPeers() { CPreferences::Nick = "Somebody"; }

	// Both ends have to agree: a stream that only its caller takes for connected doesn't count.
	[[nodiscard]] bool AreConnected() const
	{
		// Either side may not know the other yet, so both references are tested with IsLinked
		// before anything is called through them.
		const CClientRef atAlice = alice.Find(bob);
		const CClientRef atBob = bob.Find(alice);
		return atAlice.IsLinked() && atBob.IsLinked() && atAlice->IsConnected() && atBob->IsConnected();
	}

	// Settings and network stand before the peers because they go into both constructors, and they
	// are destroyed after them.
	Settings settings;
	I2PNetwork i2p;
	Peer alice{i2p, settings, 1};
	Peer bob{i2p, settings, 2};
};

} // namespace

TEST(PeerConnection, WhateverTheUserCallsHimselfHasAFormThatOthersTake)
{
	// Each pair is a nick and the name that the other side shows. A nick that is empty or only
	// white space gives the fallback name, a line break becomes a space, and 100,000 characters
	// are cut to 250.
	for (const auto& [nick, shown] : std::vector<std::pair<wxString, wxString>>{
	         {"", "http://orvex.i2p"},
	         {" \n", "http://orvex.i2p"},
	         {"Zoe\nand Max", "Zoe and Max"},
	         {wxString('x', 100'000), wxString('x', 250)},
	     }) {
		TwoPeers peers;
		// Has to come after TwoPeers, whose constructor sets "Somebody", and before the call that
		// tells Bob the name.
		CPreferences::Nick = nick;
		EXPECT_TRUE(peers.alice.Know(peers.bob)->TryToConnect());
		ASSERT_TRUE(peers.i2p.loop.RunUntil([&] { return peers.AreConnected(); }));
		EXPECT_EQ(peers.bob.Find(peers.alice)->GetUserName(), shown);
	}
}

TEST(PeerConnection, BothSidesKnowWhoTheOtherOneIs)
{
	for (const bool isHidden : {false, true}) {
		TwoPeers peers;
		CPreferences::IsCryptLayerRequested = isHidden;
		const CClientRef bob = peers.alice.Know(peers.bob);
		// The hidden form needs the right hash of the one who is called, so Alice is given Bob's
		// before she calls.
		bob->SetUserHash(peers.bob.node.network.own.userHash);
		bob->SetConnectOptions(1);
		EXPECT_TRUE(bob->TryToConnect());
		ASSERT_TRUE(peers.i2p.loop.RunUntil([&] { return peers.AreConnected(); }));

		const CClientRef alice = peers.bob.Find(peers.alice);
		EXPECT_EQ(alice->GetUserHash(), peers.alice.node.network.own.userHash);
		EXPECT_EQ(alice->GetUserName(), "Somebody");
		EXPECT_EQ(alice->GetProgram().name, "Orvex SVN");
		EXPECT_EQ(alice->GetProgram().versionText, "v2.3.2.5");
		EXPECT_EQ(bob->GetProgram().versionText, "v2.3.2.5");
		EXPECT_EQ(bob->GetSocket()->IsStreamObfuscated(), isHidden);
		EXPECT_EQ(alice->GetSocket()->IsStreamObfuscated(), isHidden);
	}
}

TEST(PeerConnection, TwoWhoCallEachOtherHaveOneConnectionAfterwards)
{
	TwoPeers peers;
	const CClientRef bob = peers.alice.Know(peers.bob);
	const CClientRef alice = peers.bob.Know(peers.alice);
	// Both calls start before the loop turns, so neither side has heard of the other's call when
	// it makes its own.
	EXPECT_TRUE(bob->TryToConnect());
	EXPECT_TRUE(alice->TryToConnect());
	ASSERT_TRUE(peers.i2p.loop.RunUntil([&] { return peers.AreConnected(); }));
	EXPECT_EQ(peers.alice.transfers.clientlist->GetCount(), 1U);
	EXPECT_EQ(peers.bob.transfers.clientlist->GetCount(), 1U);
	// The clients may count as connected while a surplus socket is still open. This waits until
	// each side is down to one, and the last check makes sure that the remaining one serves both.
	ASSERT_TRUE(peers.i2p.loop.RunUntil([&] {
		return peers.alice.transfers.listensocket->GetOpenSockets() == 1 &&
		       peers.bob.transfers.listensocket->GetOpenSockets() == 1;
	}));
	EXPECT_TRUE(peers.AreConnected());
}

TEST(PeerConnection, BothSidesProveWhoTheyAre)
{
	TwoPeers peers;
	const CClientRef bob = peers.alice.Know(peers.bob);
	EXPECT_TRUE(bob->TryToConnect());
	EXPECT_TRUE(peers.i2p.loop.RunUntil([&] {
		// Looked up again in each turn, because Bob has no client for Alice until her call has
		// reached him.
		const CClientRef alice = peers.bob.Find(peers.alice);
		return bob->IsIdentified() && alice.IsLinked() && alice->IsIdentified();
	}));
}

TEST(PeerConnection, WhatIsSaidBeforeItStandsArrivesAsOneMessage)
{
	TwoPeers peers;
	// The test sees the arrival only in the log, so the category is switched on before anything is
	// said.
	const EnabledCategory on(LogCategory::Client);
	const CapturedLog log;
	const CClientRef bob = peers.alice.Know(peers.bob);
	// Neither message has a connection yet. "Hello" has 5 characters, the second text 3, and one
	// more between them makes 9. Counted in bytes it would be 12, as each of the three letters
	// takes two.
	bob->SendChatMessage("Hello");
	bob->SendChatMessage(wxString::FromUTF8("\xC3\xB6\xC3\xB6\xC3\xB6"));
	EXPECT_TRUE(peers.i2p.loop.RunUntil([&] { return log.Contains("): 9 characters"); }));
}

TEST(PeerConnection, WhoDoesNotAnswerIsSoonCalledAgainOverAnotherStream)
{
	TwoPeers peers;
	const EnabledCategory on(LogCategory::Client);
	const CapturedLog log;
	RouterFaults faults;
	// The router reports success though nobody is at the other end, so Alice's socket counts as
	// connected and no answer ever comes.
	faults.answers["STREAM CONNECT"] = {.line = "STREAM STATUS RESULT=OK", .staysOpen = true}; // to nobody
	peers.i2p.router.SetFaults(faults);
	const CClientRef bob = peers.alice.Know(peers.bob);
	bob->SendChatMessage("Hello");
	ASSERT_TRUE(peers.i2p.loop.RunUntil([&] { return bob->GetSocket()->IsConnected(); }));
	// The faults go first, so that the next call gets through. Then 21 seconds pass at once, and
	// Process finds the silent stream.
	peers.i2p.router.SetFaults({});
	peers.alice.node.now += std::chrono::seconds(21);
	peers.alice.transfers.listensocket->Process();
	EXPECT_TRUE(peers.i2p.loop.RunUntil([&] { return log.Contains("): 5 characters"); }));
}

TEST(PeerConnection, ThoseWhoDoNotAnswerKeepNobodyFromBeingCalledForTheFirstTime)
{
	TwoPeers peers;
	CPreferences::MaxConnectionsPerFiveSeconds = 2;
	RouterFaults faults;
	faults.answers["STREAM CONNECT"] = {.line = "STREAM STATUS RESULT=OK", .staysOpen = true}; // to nobody
	peers.i2p.router.SetFaults(faults);
	CListenSocket& listener = *peers.alice.transfers.listensocket;
	// Four calls to different destinations exceed the limit of two in five seconds, so the
	// listener has no room at first.
	for (uint8_t i = 1; i < 5; ++i) {
		peers.alice.transfers.clientlist->Call({.dest = CI2PAddress::FromBinary(CI2PAddress::Raw{i})});
	}
	ASSERT_TRUE(listener.TooManySockets());
	// Each round goes 11 seconds ahead, past the five-second window. If calling the silent ones
	// again used up the allowance, there would be no room after Process.
	for (int i = 0; i < 3; ++i) {
		peers.alice.node.now += std::chrono::seconds(11);
		listener.Process();
		EXPECT_FALSE(listener.TooManySockets());
	}
}

TEST(PeerConnection, AFriendIsCalledWhetherWeKnowMoreOfHimOrNot)
{
	for (const bool isKnown : {false, true}) {
		TwoPeers peers;
		const EnabledCategory on(LogCategory::Client);
		const CapturedLog log;
		// Held for the whole round, so that in the second case GetClientOf has a client to find.
		// The count of one below shows that it makes no second client for the same destination.
		const CClientRef known = isKnown ? peers.alice.Know(peers.bob) : CClientRef();
		CFriendList& friends = *peers.alice.transfers.friendlist;
		friends.AddFriend({.userHash = {}, .dest = peers.bob.GetDest(), .name = "Bob"});
		const CClientRef bob = friends.GetClientOf(*friends.GetFriends().front());
		EXPECT_EQ(peers.alice.transfers.clientlist->GetCount(), 1U);
		EXPECT_EQ(bob->GetUserName(), "Bob");
		bob->SendChatMessage("Hello");
		bob->RequestSharedFileList();
		EXPECT_TRUE(peers.i2p.loop.RunUntil(
		    [&] { return log.Contains("): 5 characters") && !bob->OwesSharedFiles(); }));
		EXPECT_TRUE(bob->IsFriend());
		// The entry was made without a user hash. The connection has filled it in.
		EXPECT_EQ(friends.GetFriends().front()->GetRecord().userHash, peers.bob.node.network.own.userHash);
	}
}

TEST(PeerConnection, WhoBecomesAFriendByHisDestinationIsOneAtOnce)
{
	TwoPeers peers;
	EXPECT_TRUE(peers.alice.Know(peers.bob)->TryToConnect());
	ASSERT_TRUE(peers.i2p.loop.RunUntil([&] { return peers.AreConnected(); }));
	// The record has no hash, so only the destination can match the connected client. The loop
	// doesn't turn before the check: the client must be a friend at once.
	peers.alice.transfers.friendlist->AddFriend({.userHash = {}, .dest = peers.bob.GetDest(), .name = "Bob"});
	EXPECT_TRUE(peers.alice.Find(peers.bob)->IsFriend());
}

TEST(PeerConnection, AFriendWhoIsInTheListTwiceCanBeCalledByBothEntries)
{
	const TwoPeers peers;
	CFriendList& friends = *peers.alice.transfers.friendlist;
	friends.AddFriend({.userHash = {}, .dest = peers.bob.GetDest(), .name = "Bob"});
	// AddFriend has already written the list, and loading adds to the entries that are there,
	// which makes two for the same destination.
	friends.LoadList(); // once more
	ASSERT_EQ(friends.GetFriends().size(), 2U);
	// Both entries get their client before it is deleted. If one of them held on to it, the loop
	// below would be given a deleted client.
	for (const auto& entry : friends.GetFriends()) {
		(void)friends.GetClientOf(*entry);
	}
	peers.alice.transfers.clientlist->FindClientByDest(peers.bob.GetDest())->SafeDelete();
	for (const auto& entry : friends.GetFriends()) {
		EXPECT_FALSE(friends.GetClientOf(*entry)->IsDeleted());
	}
}
