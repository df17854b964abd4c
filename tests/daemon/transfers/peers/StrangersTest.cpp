/*
 * Plays peers who break the rules, sit idle or ask too much, and checks how a daemon on a
 * simulated I2P network copes with them. A scripted peer sends raw packets, and the outcome is
 * read from the daemon's answers, its captured log, its client list and its number of open
 * sockets. Time is moved by hand through the node's clock, and where the listener has to act on
 * that, its periodic method is called afterwards. Limits are static preferences, so a test sets
 * them once its daemon and settings exist.
 */
#include <algorithm>
#include <filesystem>
#include <set>

#include <gtest/gtest.h>

#include "daemon/net/Accounts.h"
#include "daemon/net/BanList.h"
#include "daemon/transfers/ScriptedPeer.h"
#include "daemon/transfers/peers/MessageTable.h"
#include "libs/common/Exceptions.h"
#include "libs/platform/Clock.h"
#include "support/CapturedLog.h"
#include "support/DescriptorLimit.h"
#include "support/SamClient.h"

namespace {

// The payload may hold zero bytes, but a plain literal ends at its first one, so such a payload
// has to be passed together with its length.
CPacket MakePacket(uint8_t protocol, uint8_t opcode, std::string_view payload)
{
	CMemFile out;
	out.WriteBytes(AsBytes(payload));
	return {out, protocol, opcode};
}

// The hash is the identity that the daemon ties to a connection; two hellos with different hashes
// stand for two users, even from the same destination.
CPacket HelloOf(const CMD4Hash& userHash, const wxString& name = "Stranger")
{
	CMemFile out;
	WriteHello(out, {.userHash = userHash, .nick = name, .udpDest = {}});
	return {out, OP_EDONKEYPROT, OP_HELLO};
}

// The order of the members matters: the daemon and the stranger are built from the network, and
// the daemon from the settings too, so these come first and are destroyed last.
struct DaemonAndStranger {
	DaemonAndStranger() { CPreferences::Nick = "Daemon"; }

	/// He has said hello, and was answered.
	[[nodiscard]] CClientRef Meet(const CMD4Hash& userHash)
	{
		// Each call makes a new connection from the same destination, so a second call plays the
		// same stranger coming back.
		stranger.Connect(daemon);
		stranger.Send(HelloOf(userHash));
		// The size is checked so that an empty or badly shortened answer doesn't pass for a real
		// one.
		EXPECT_GT(stranger.WaitFor(OP_HELLOANSWER).size(), 100U);
		// The client is looked up by destination, not by hash; the reference stays empty when the
		// daemon has nobody listed there.
		CUpDownClient* client = daemon.transfers.clientlist->FindClientByDest(stranger.GetDest());
		return client == nullptr ? CClientRef() : client->GetRef();
	}
	/// They only hold their connections.
	[[nodiscard]] std::deque<ScriptedPeer> ConnectOthers(std::size_t count)
	{
		// A deque leaves its elements where they are when it grows, so the peers that are already
		// connected are not moved.
		std::deque<ScriptedPeer> others;
		for (std::size_t i = 0; i < count; ++i) {
			others.emplace_back(i2p).Connect(daemon);
		}
		const CListenSocket& listener = *daemon.transfers.listensocket;
		// This compares with the number of all open sockets, so it needs a daemon that has no
		// connection yet.
		EXPECT_TRUE(i2p.loop.RunUntil([&] { return listener.GetOpenSockets() == count; }));
		return others;
	}

	Settings settings;
	I2PNetwork i2p;
	Peer daemon{i2p, settings, 1};
	ScriptedPeer stranger{i2p};
};

} // namespace

// The three packets of the loop arrive before a valid hello: one gives a hash size of 15, one
// promises 16 bytes and then ends, and one is a message from somebody who hasn't introduced
// himself.
TEST(Strangers, WhatMakesNoSenseEndsTheConnectionWithItsReason)
{
	DaemonAndStranger net;
	const EnabledCategory errors(LogCategory::PacketErrors);
	for (const auto& [packet, reason] : std::vector<std::pair<CPacket, std::string>>{
	         {MakePacket(OP_EDONKEYPROT, OP_HELLO, "\x0F"),
	             "Other userhash sizes than 16 are not implemented"},
	         {MakePacket(OP_EDONKEYPROT, OP_HELLO, "\x10"), "EOF"},
	         {MakePacket(OP_EDONKEYPROT, OP_MESSAGE, "x"), "Asks for something without saying hello"},
	     }) {
		// A fresh log for each packet, so that the reason of an earlier one can't satisfy the
		// check.
		const CapturedLog log;
		net.stranger.Connect(net.daemon);
		net.stranger.Send(packet);
		EXPECT_TRUE(net.stranger.WaitForClose()) << reason;
		EXPECT_TRUE(log.Contains(reason)) << reason;
	}
	// A failed hello must not leave a client behind, or strangers could make the list grow without
	// ever introducing themselves.
	EXPECT_EQ(net.daemon.transfers.clientlist->GetCount(), 0U);

	const CapturedLog log;
	(void)net.Meet(HashOf(7));
	// The first two bytes, low one first, say 3, but just two characters follow. The explicit 4
	// keeps the zero byte from ending the payload.
	net.stranger.Send(MakePacket(OP_EDONKEYPROT, OP_MESSAGE, {"\x03\0ab", 4}));
	EXPECT_TRUE(net.stranger.WaitForClose());
	EXPECT_TRUE(log.Contains("invalid message packet"));

	(void)net.Meet(HashOf(7));
	// Hash 7 was accepted on this connection, so a hello with hash 8 would turn one user into
	// another halfway.
	net.stranger.Send(HelloOf(HashOf(8)));
	EXPECT_TRUE(net.stranger.WaitForClose());
	EXPECT_TRUE(log.Contains("another user hash on the same connection"));
}

// The daemon has to refuse on the announced length alone. If it waited for the rest, each
// connection could tie up a buffer for a million bytes at the cost of sending a thousand.
TEST(Strangers, CannotFillTheMemoryWithHalvesOfLongMessages)
{
	DaemonAndStranger net;
	(void)net.Meet(HashOf(7));
	const std::string whole = std::string(
	    AsCharacters(MakePacket(OP_EDONKEYPROT, OP_MESSAGE, std::string(1'000'000, 'x')).GetPacket()));
	// This part includes the header, and with it the length of the whole message; the remainder is
	// not sent.
	net.stranger.Send(whole.substr(0, 1'000));
	EXPECT_TRUE(net.stranger.WaitForClose());
}

// A server could otherwise use many daemons to flood a victim with calls. Five requests come a
// minute apart, and the log may show one attempt.
TEST(Strangers, AServerCannotHaveUsCallSomebodyAgainAndAgain)
{
	DaemonAndStranger net;
	const CI2PAddress victim = CI2PAddress::FromBinary(CI2PAddress::Raw{5});
	const EnabledCategory clients(LogCategory::Client);
	const CapturedLog log;
	for (int minute = 0; minute < 5; ++minute) {
		net.daemon.transfers.OnCallbackRequested({.dest = victim});
		// Waits until the client for the victim is gone again. The next request therefore finds no
		// client object, and the memory of the earlier call has to be kept elsewhere.
		EXPECT_TRUE(net.i2p.loop.RunUntil(
		    [&] { return net.daemon.transfers.clientlist->FindClientByDest(victim) == nullptr; }));
		net.daemon.node.now += std::chrono::minutes(1);
	}
	EXPECT_EQ(std::ranges::count_if(log.Lines(),
	              [](const std::string& line) { return line.ends_with("Trying to connect to 5"); }),
	    1);
}

// Calls made at a peer's wish and calls made for our server must not use up the same allowance, or
// one peer could cut us off from those who reach us through the server.
TEST(Strangers, APeerWhoHasUsCallManyLeavesUsFreeToCallForOurServer)
{
	DaemonAndStranger net;
	CPreferences::MaxConnectionsPerFiveSeconds = 1; // that is for calls that can wait
	CClientList& clients = *net.daemon.transfers.clientlist;
	const EnabledCategory on(LogCategory::Client);
	const CapturedLog log;
	// Asks for destinations 1 to 8 without letting time pass. The fifth call still goes out and
	// the sixth doesn't, although the general limit is set to 1.
	for (uint8_t i = 1; i < 9; ++i) {
		clients.CallForPeer(CI2PAddress::FromBinary(CI2PAddress::Raw{i}));
	}
	EXPECT_TRUE(log.Contains("Trying to connect to 5"));
	EXPECT_FALSE(log.Contains("Trying to connect to 6"));
	net.daemon.transfers.OnCallbackRequested({.dest = CI2PAddress::FromBinary(CI2PAddress::Raw{9})});
	EXPECT_TRUE(log.Contains("Trying to connect to 9"));
}

// A caller beyond the limit is neither counted nor closed; he stays in the queue, with his hello
// already sent, until somebody leaves.
TEST(Strangers, OneMoreThanTheLimitWaitsForRoom)
{
	DaemonAndStranger net;
	CPreferences::MaxConnections = 3;
	std::deque<ScriptedPeer> others = net.ConnectOthers(3);
	const CListenSocket& listener = *net.daemon.transfers.listensocket;
	net.stranger.Connect(net.daemon);
	net.stranger.Send(HelloOf(HashOf(9)));
	// Handles what has arrived by now; the count of 3 after it shows that the fourth caller was
	// not taken in.
	net.i2p.loop.RunPending();
	EXPECT_EQ(listener.GetOpenSockets(), 3U);

	// Destroying a peer ends his connection, which makes the one free place: 3 - 1 + 1 is 3 again
	// at the end.
	others.pop_back();
	// The condition has a side effect on purpose: the listener starts to accept again in its
	// periodic method, so each try has to call it.
	ASSERT_TRUE(net.i2p.loop.RunUntil([&] {
		net.daemon.transfers.listensocket->UpdateAverageConnections(); // as every second
		return net.daemon.transfers.clientlist->FindClientByDest(net.stranger.GetDest()) != nullptr;
	}));
	EXPECT_EQ(listener.GetOpenSockets(), 3U);
}

// The one place is taken by the stranger before the server comes. The server must get in on top of
// him and not instead of him, which the last check shows.
TEST(Strangers, OnlyTheServerComesInBeyondTheLimitWhileItTestsUs)
{
	DaemonAndStranger net;
	CPreferences::MaxConnections = 1;
	const CClientRef client = net.Meet(HashOf(7));
	ScriptedPeer server(net.i2p);
	// With a test going on, the listener has to take callers beyond the limit to see who they are.
	// An outsider is thus closed at once and not left waiting.
	net.daemon.node.network.own.serversTestingUs = {server.GetDest()};
	ScriptedPeer other(net.i2p);
	other.Connect(net.daemon);
	EXPECT_TRUE(other.WaitForClose());
	server.Introduce(net.daemon, HashOf(8));
	EXPECT_TRUE(client->IsConnected());
}

// The limit of 3 is used up by a friend and two idle peers. For the newcomer the daemon has to
// give up one of them: the idle one who has been there longest.
TEST(Strangers, NobodyIsKeptOutByThoseWhoOnlyHoldTheirConnections)
{
	DaemonAndStranger net;
	CPreferences::MaxConnections = 3;
	CTransfers& transfers = net.daemon.transfers;
	transfers.friendlist->AddFriend(*net.Meet(HashOf(7)));
	std::deque<ScriptedPeer> idle;
	for (uint8_t i = 0; i < 2; ++i) {
		idle.emplace_back(net.i2p).Introduce(net.daemon, HashOf(i));
		// The second between them makes the first idle peer the older one, so that it is certain
		// who has to go.
		net.daemon.node.now += std::chrono::seconds(1);
	}
	ScriptedPeer newcomer(net.i2p);
	newcomer.Connect(net.daemon);
	newcomer.Send(HelloOf(HashOf(9)));
	// The idle peers have now been silent for a minute; before the clock moves, nobody has been
	// quiet long enough to be a fair choice.
	net.daemon.node.now += std::chrono::minutes(1);
	transfers.listensocket->UpdateAverageConnections(); // as every second
	EXPECT_GT(newcomer.WaitFor(OP_HELLOANSWER).size(), 100U);
	EXPECT_TRUE(idle.front().WaitForClose());
	// The friend has the oldest connection of all and still keeps it. The second idle peer stays
	// as well, since one free place was enough.
	net.stranger.WaitUntilRead(); // the friend
	idle.back().WaitUntilRead();
}

// The listener must stop before callers have used up the whole limit, or a daemon that many people
// call could no longer call anybody itself.
TEST(Strangers, LeaveRoomForOurOwnCalls)
{
	DaemonAndStranger net;
	CPreferences::MaxConnections = 20;
	const EnabledCategory on(LogCategory::ListenSocket);
	const CapturedLog log;
	std::deque<ScriptedPeer> callers;
	for (int i = 0; i < 20; ++i) {
		callers.emplace_back(net.i2p).Connect(net.daemon);
	}
	// Only from here on is the listener full; calls made earlier would prove nothing.
	ASSERT_TRUE(net.i2p.loop.RunUntil([&] { return log.Contains("StopListening"); }));
	for (const CI2PAddress::Raw& dest : {CI2PAddress::Raw{1}, CI2PAddress::Raw{2}}) {
		const CClientRef called = net.daemon.transfers.clientlist->GetClientAt(CI2PAddress::FromBinary(dest));
		EXPECT_TRUE(called->TryToConnect());
		EXPECT_NE(called->GetSocket(), nullptr);
	}
}

// Six connections come in at once, three times the allowance for five seconds. They must not count
// towards it, because it is meant to slow down our own calls.
TEST(Strangers, DoNotMakeOurOwnCallsRarerByCallingUs)
{
	DaemonAndStranger net;
	CPreferences::MaxConnectionsPerFiveSeconds = 2;
	const std::deque<ScriptedPeer> callers = net.ConnectOthers(6);
	const CI2PAddress called = CI2PAddress::FromBinary(CI2PAddress::Raw{1});
	EXPECT_TRUE(net.daemon.transfers.clientlist->GetClientAt(called)->TryToConnect());
	EXPECT_FALSE(net.daemon.transfers.listensocket->TooManySockets());
}

// Every connection needs a descriptor, and so does every open file. The listener therefore has to
// leave a caller waiting when descriptors run short, even if the limit for connections would allow
// him.
TEST(Strangers, LeaveDescriptorsForTheFilesOfDownloads)
{
	DaemonAndStranger net;
	CListenSocket& listener = *net.daemon.transfers.listensocket;
	(void)net.Meet(HashOf(1));
	CPreferences::MaxConnections = 1;
	ScriptedPeer second(net.i2p);
	const EnabledCategory on(LogCategory::ListenSocket);
	const CapturedLog log;
	second.Connect(net.daemon);
	ASSERT_TRUE(net.i2p.loop.RunUntil([&] { return log.Contains("StopListening"); }));
	// Raised far beyond the two connections, so that from now on the descriptors alone can hold
	// the second caller back.
	CPreferences::MaxConnections = 500;

	for (const rlim_t few : {30, 61}) {
		// The low limit lasts for one turn of the loop. After the loop the same periodic call
		// takes the waiting peer in at once.
		const DescriptorLimit limit(few);
		listener.UpdateAverageConnections(); // as every second
		EXPECT_EQ(listener.GetOpenSockets(), 1U) << few;
	}
	listener.UpdateAverageConnections();
	EXPECT_EQ(listener.GetOpenSockets(), 2U);
}

// A slot belongs to the friend's entry, not to a connection. It has to survive a new connection
// from his destination, but a hash, which anybody can copy, must not be enough to claim it.
TEST(Strangers, AFriendKeepsHisSlotWhenHeComesBackAndNobodyTakesItWithHisHash)
{
	DaemonAndStranger net;
	CTransfers& transfers = net.daemon.transfers;
	const CMD4Hash hash = HashOf(5);
	transfers.friendlist->AddFriend(*net.Meet(hash));
	CFriend& entry = *transfers.friendlist->GetFriends().front();
	transfers.friendlist->SetFriendSlot(entry, true);

	EXPECT_TRUE(net.Meet(hash)->GetFriendSlot());

	ScriptedPeer impostor(net.i2p);
	impostor.Connect(net.daemon);
	// The same hash from another destination: he gets his answer like any stranger, but the entry
	// must not be linked to him or take over his destination.
	impostor.Send(HelloOf(hash));
	EXPECT_GT(impostor.WaitFor(OP_HELLOANSWER).size(), 100U);
	const CUpDownClient* other = transfers.clientlist->FindClientByDest(impostor.GetDest());
	ASSERT_NE(other, nullptr);
	EXPECT_FALSE(other->IsFriend());
	EXPECT_EQ(entry.GetRecord().dest, net.stranger.GetDest());

	// Without a linked client the change can reach just the entry, so the next meeting shows
	// whether the slot is read from there.
	entry.GetLinkedClient()->SafeDelete();
	transfers.friendlist->SetFriendSlot(entry, false);
	EXPECT_FALSE(net.Meet(hash)->GetFriendSlot()) << "the user has taken it from him while he was away";
}

// Each hello brings a new name and would be a reason to save the list. Saving has to be put off,
// while the name in memory must follow at once.
TEST(Strangers, AFriendWhoChangesHisNameAgainAndAgainDoesNotKeepTheDiskBusy)
{
	DaemonAndStranger net;
	CFriendList& friends = *net.daemon.transfers.friendlist;
	friends.AddFriend(*net.Meet(HashOf(7)));
	std::set<std::string> saved;
	for (int i = 0; i < 100; ++i) {
		net.stranger.Send(HelloOf(HashOf(7), std::to_string(i)));
		EXPECT_GT(net.stranger.WaitFor(OP_HELLOANSWER).size(), 100U);
		// The set holds different contents, so its size tells how often the file was written with
		// something new. Saving after each hello would give about 100.
		saved.insert(ReadWholeFile(net.daemon.File("zqfriends.met")));
	}
	EXPECT_LT(saved.size(), 20U);
	EXPECT_EQ(friends.GetFriends().front()->GetRecord().name, "99");
}

TEST(Strangers, WhoIsNoFriendAnyMoreStaysNoneThoughHeWasInTheListTwice)
{
	DaemonAndStranger net;
	CFriendList& friends = *net.daemon.transfers.friendlist;
	// With an empty hash, this friend can be recognized by his destination alone.
	friends.AddFriend({.userHash = {}, .dest = net.stranger.GetDest(), .name = "Bob"});
	// Loading adds to the entries in memory and doesn't replace them, so the friend who has just
	// been saved is now listed twice.
	friends.LoadList(); // once more
	ASSERT_EQ(friends.GetFriends().size(), 2U);
	EXPECT_TRUE(net.Meet(HashOf(7))->IsFriend());
	// One of the two entries is removed; the other must not make him a friend again when he comes
	// back.
	friends.RemoveFriend(*friends.GetFriends().front());
	EXPECT_FALSE(net.Meet(HashOf(7))->IsFriend());
}

// A list that can't be read loads as if there were few friends or none. Saving that would destroy
// the user's file, so the old one has to be set aside first.
TEST(Strangers, AFriendsFileThatCannotBeReadIsKept)
{
	DaemonAndStranger net;
	CFriendList& friends = *net.daemon.transfers.friendlist;
	// One content starts with another version byte, the other breaks off within an entry. The
	// second turn also shows that an older damaged file gives way to a newer one.
	for (const std::string content : {"\x0D of another version", "\x0E with half a friend"}) {
		WriteWholeFile(net.daemon.File("zqfriends.met"), content);
		friends.LoadList();
		friends.SaveList();
		EXPECT_EQ(ReadWholeFile(net.daemon.File("zqfriends.met.damaged")), content);
	}
	std::filesystem::remove(net.daemon.File("zqfriends.met.damaged"));
	// A directory with something in it can't be replaced by a file, so setting the list aside
	// fails, and then saving must leave the unreadable file alone.
	std::filesystem::create_directories(net.daemon.File("zqfriends.met.damaged/in the way"));
	WriteWholeFile(net.daemon.File("zqfriends.met"), "damaged");
	friends.LoadList();
	friends.SaveList();
	EXPECT_EQ(ReadWholeFile(net.daemon.File("zqfriends.met")), "damaged") << "It could not be kept";
}

// Both the hello and the info that follows give the daemon a reason to ask for his identity, and
// it must do so once.
TEST(Strangers, AreAskedOnceWhoTheyAre)
{
	DaemonAndStranger net;
	net.stranger.Introduce(net.daemon, HashOf(3));
	CMemFile info;
	WritePeldaInfo(info, {.userHash = HashOf(3), .nick = "Stranger", .udpDest = {}, .hasIdentity = true});
	net.stranger.Send({info, OP_PELDAPROT, OP_PELDAINFO});
	// The answer to this comes after whatever the daemon sent before, so it marks where counting
	// can end.
	net.stranger.Send(MakePacket(OP_PELDAPROT, OP_PUBLICIP_REQ, ""));
	EXPECT_EQ(net.stranger.CountUntil(OP_SECIDENTSTATE, OP_PUBLICIP_ANSWER), 1U);
}

// The daemon must choose the kind of signature by what the peer says he understands, and sign the
// peer's key together with his challenge.
TEST(Strangers, TheDaemonProvesWhoItIs)
{
	DaemonAndStranger net;
	const RSAIdentity identity(RSAIdentity::Create());
	const std::vector<uint8_t> ownKey = net.daemon.transfers.clientcredits->GetIdentity()->GetPublicKey();
	for (const auto& [versions, binding] :
	    std::vector<std::pair<uint8_t, IdentBinding>>{{TAKES_UNBOUND, IdentBinding::None},
	        {TAKES_HASH_CODE, IdentBinding::Signer}, {ALL_SIGNATURES, IdentBinding::WholeSigner}}) {
		ScriptedPeer peer(net.i2p);
		// The version flags also serve as the number of the user hash, so each round is a
		// different user.
		peer.Introduce(net.daemon, HashOf(versions), versions);
		// This has to come before the question, because the daemon's signature covers the public
		// key of the one who asks.
		peer.Prove(net.daemon, identity);

		constexpr uint32_t CHALLENGE = 0x01020304;
		CMemFile question;
		WriteIdentRequest(question, {.need = IdentNeed::Signature, .challenge = CHALLENGE});
		peer.Send({question, OP_PELDAPROT, OP_SECIDENTSTATE});
		const std::string answer = peer.WaitFor(OP_SIGNATURE);
		CMemFile in(AsBytes(answer));
		// A signature that can't be read becomes an empty one, so the test fails in the checks
		// below and doesn't crash.
		const IdentSignature signature = ReadSignature(in).value_or(IdentSignature());
		EXPECT_EQ(signature.binding, binding);
		EXPECT_TRUE(RSAIdentity::Verify(ownKey,
		    GetSignedBytes(identity.GetPublicKey(), CHALLENGE, binding, net.daemon.GetDest()),
		    signature.bytes));
	}
}

// Three silent streams come from one destination. They may hold one socket between them, and must
// not count against the allowance for our own calls, which is 2 here.
TEST(Strangers, WhoDoesNotSayWhoHeIsHoldsOneConnectionAndNotForLong)
{
	DaemonAndStranger net;
	const EnabledCategory on(LogCategory::Client);
	const CapturedLog log;
	CListenSocket& listener = *net.daemon.transfers.listensocket;
	CPreferences::MaxConnectionsPerFiveSeconds = 2;
	const SamSession silent(net.i2p.router.GetPort(), "STREAM", "silent");
	// The streams are kept open at this end, so it is the daemon that lets go of them.
	std::vector<SamClient> streams;
	for (std::ptrdiff_t accepted = 1; accepted <= 3; ++accepted) {
		streams.push_back(silent.Connect(net.daemon.GetDest().GetDestinationText()));
		// Waits for each stream to be accepted before the next one is opened; otherwise the count
		// of sockets could be right just because the others hadn't arrived.
		ASSERT_TRUE(net.i2p.loop.RunUntil([&] {
			return std::ranges::count_if(log.Lines(), [](const std::string& line) {
				return line.find("Accepted connection") != std::string::npos;
			}) == accepted;
		}));
	}
	EXPECT_EQ(listener.GetOpenSockets(), 1U);
	EXPECT_FALSE(listener.TooManySockets()) << "strangers stop our own calls";
	// Exactly two minutes are still allowed; one second more is too long.
	net.daemon.node.now += std::chrono::minutes(2);
	listener.Process();
	EXPECT_EQ(listener.GetOpenSockets(), 1U);
	net.daemon.node.now += std::chrono::seconds(1);
	listener.Process();
	EXPECT_EQ(listener.GetOpenSockets(), 0U);
}

// The peer disappears without the daemon noticing and then calls by himself. The daemon has two
// streams to him and would keep the dead one, so it has to turn to the new one when its own stays
// silent.
TEST(Strangers, WhoComesBackIsAnsweredThoughOurOldCallToHimLooksAlive)
{
	DaemonAndStranger net;
	std::deque<ScriptedPeer> strangers;
	// Drawn again until the stranger's destination is not the smaller one; otherwise his stream
	// would win at once and the case would not arise.
	do { // of two streams, the daemon prefers its own to somebody with a larger destination
		strangers.emplace_back(net.i2p);
	} while (strangers.back().GetDest() < net.daemon.GetDest());
	ScriptedPeer& stranger = strangers.back();
	const CClientRef client = net.daemon.transfers.clientlist->GetClientAt(stranger.GetDest());
	EXPECT_TRUE(client->TryToConnect());
	stranger.Accept();
	EXPECT_GT(stranger.WaitFor(OP_HELLO).size(), 100U);
	stranger.Vanish();

	const EnabledCategory on(LogCategory::RemoteClientProtocol);
	const CapturedLog log;
	stranger.Connect(net.daemon);
	stranger.Send(HelloOf(HashOf(7)));
	ASSERT_TRUE(net.i2p.loop.RunUntil([&] { return log.Contains("OP_HELLO from"); }));
	// His hello has been read, but the client still waits on the old call, which was never
	// answered.
	EXPECT_FALSE(client->IsConnected());
	// Half a minute without an answer is enough for the listener to give up the old call and take
	// the hello that has been waiting.
	net.daemon.node.now += std::chrono::seconds(30);
	net.daemon.transfers.listensocket->Process();
	EXPECT_TRUE(client->IsConnected());
	EXPECT_GT(stranger.WaitFor(OP_HELLOANSWER).size(), 100U);
}

// Bans must compare whole destinations. The altered copy shares bytes 0 to 99 with the stranger's,
// so a comparison of a shorter beginning would hit him too.
TEST(Strangers, ABanHitsNobodyWhoseDestinationOnlyBeginsAlike)
{
	DaemonAndStranger net;
	CBanList& bans = *net.daemon.node.network.bans;
	CI2PAddress::Raw bytes = net.stranger.GetDest().GetRaw();
	++bytes[100];
	bans.AddBannedClient(CI2PAddress::FromBinary(bytes));
	EXPECT_FALSE(net.Meet(HashOf(7))->Upload().IsBanned());
	bans.AddBannedClient(net.stranger.GetDest());
	net.stranger.Connect(net.daemon);
	EXPECT_TRUE(net.stranger.WaitForClose());
}

// Answers that can't leave pile up in memory. Beyond some amount the daemon has to stop reading
// his questions, and go on without losing one as soon as answers flow again.
TEST(Strangers, WhoeverTakesNoAnswersGetsNoMoreUntilHeDoes)
{
	constexpr unsigned QUESTIONS = 5'000;
	DaemonAndStranger net;
	const CClientRef client = net.Meet(HashOf(7));
	net.daemon.node.network.throttler->EndThread(); // nothing leaves
	for (unsigned i = 0; i < QUESTIONS; ++i) {
		net.stranger.Send(MakePacket(OP_PELDAPROT, OP_PUBLICIP_REQ, ""));
	}
	const auto countBytes = [&] { return client->GetSocket()->GetWaitingControl(); };
	ASSERT_TRUE(net.i2p.loop.RunUntil([&] { return countBytes() > 500'000; }));
	const std::size_t bytes = countBytes();
	// Here success means that the time runs out: for 700 milliseconds the waiting bytes must not
	// grow, although questions are left.
	EXPECT_FALSE(net.i2p.loop.RunUntil([&] { return countBytes() > bytes; }, std::chrono::milliseconds(700)));
	net.daemon.node.network.throttler->StartThread();
	// This question is behind all the others, so its answer ends the count, and 5,000 answers
	// before it show that reading went on where it had stopped.
	net.stranger.Send(MakePacket(OP_EDONKEYPROT, OP_ASKSHAREDDIRS, ""));
	EXPECT_EQ(net.stranger.CountUntil(OP_PUBLICIP_ANSWER, OP_ASKSHAREDDIRSANS), QUESTIONS);
}

TEST(Strangers, WhoeverNeverTakesAnAnswerHasToGoThoughHeGoesOnTalking)
{
	DaemonAndStranger net;
	const CClientRef client = net.Meet(HashOf(7));
	CListenSocket& listener = *net.daemon.transfers.listensocket;
	net.daemon.node.network.throttler->EndThread(); // nothing leaves
	net.stranger.Send(MakePacket(OP_PELDAPROT, OP_PUBLICIP_REQ, ""));
	ASSERT_TRUE(net.i2p.loop.RunUntil([&] { return client->GetSocket()->HasControl(); }));
	// The times add up: after 20 minutes the connection is still there, after 21 it is gone.
	for (const auto& [time, count] : {std::pair(20, 1U), std::pair(1, 0U)}) {
		net.daemon.node.now += std::chrono::minutes(time);
		listener.Process();
		EXPECT_EQ(listener.GetOpenSockets(), count) << time;
	}
	net.daemon.node.network.throttler->StartThread();
}

// Another destination, which never connects, is charged with a minute of work in both accounts.
// What is used up there must not keep the daemon from reading what a friend sends.
TEST(Strangers, AFriendIsAnsweredWhateverOthersCost)
{
	DaemonAndStranger net;
	net.daemon.transfers.friendlist->AddFriend(*net.Meet(HashOf(7)));
	const ScriptedPeer dearOne(net.i2p);
	for (const auto kind : {CAccounts::Kind::Stream, CAccounts::Kind::Chosen}) {
		net.daemon.node.network.accounts->AddWork(
		    kind, dearOne.GetDest(), std::chrono::minutes(1), platform::MonotonicNow());
	}
	net.stranger.WaitUntilRead();
}

// Feeds the handler directly, 5,000 times for each kind of message, so that nothing on the way
// through the network slows the flood down.
TEST(Strangers, NobodyFillsTheLog)
{
	DaemonAndStranger net;
	const CClientRef client = net.Meet(HashOf(7));
	// The last payload has zero bytes inside and is therefore given its length: 6 bytes and the 7
	// characters after them make 13.
	for (const auto& [protocol, opcode, payload] :
	    std::vector<std::tuple<uint8_t, uint8_t, std::string>>{{OP_EDONKEYPROT, OP_ASKSHAREDDENIEDANS, ""},
	        {OP_EDONKEYPROT, OP_ASKSHAREDDIRS, ""}, {OP_EDONKEYPROT, OP_ASKSHAREDDIRSANS, std::string(4, 0)},
	        {OP_EDONKEYPROT, OP_ASKSHAREDFILESDIRANS, std::string(2, 0)},
	        {OP_EDONKEYPROT, OP_HASHSETREQUEST, std::string(16, 'x')},
	        {OP_PELDAPROT, OP_PELDAINFO, std::string("\x47\x01\x01\0\0\0 no tag", 13)}}) {
		const CapturedLog log;
		for (int i = 0; i < 5'000; ++i) {
			// Reading uses the payload up, so each message needs a new file over the same bytes.
			CMemFile in(AsBytes(payload));
			try {
				HandleMessage(*client, protocol, opcode, in);
			} catch (const CVarkException&) { // ends his connection; the next one is soon there
			}
		}
		EXPECT_LT(log.Lines().size(), 100U) << unsigned{opcode};
	}
}
