/*
 * Runs the search for a server, and the keeping of the connection, against scripted FakeServers
 * that a Router makes reachable. A typical test adds servers to the list, starts a search through
 * ServerConnect, moves the clock test.now by hand past a limit and waits with RunUntil for a
 * state, a log line or an opcode at a fake server. The fixture goes online before each of its
 * tests, while the ServerConnectEarly tests do so themselves, after adding servers, to cover
 * requests that come too early. What was called is judged by the log lines and by the opcodes that
 * the fake servers have received.
 */
#include "daemon/servers/ServerConnect.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "TestServers.h"
#include "libs/i2p/KeyRest.h"

using namespace std::chrono_literals;

namespace {

/// A daemon in the network of a router, with as many servers as a test needs.
struct ServerConnect : testing::Test {
	// The starting point is one call at a time and a new search after a loss; tests that need two
	// calls side by side turn SafeServerConnect off.
	ServerConnect()
	{
		key_rest::SetLength({}); // this router takes a key back at once
		test.GoOnline(router);
		CPreferences::SafeServerConnect = true;
		CPreferences::Reconnect = true;
	}

	// Compares identity, not address, so it is also false while there is no current server.
	[[nodiscard]] bool IsConnectedTo(const CServer& server)
	{
		return test.servers.serverconnect->GetCurrentServer() == &server;
	}
	[[nodiscard]] bool Connect()
	{
		connection.ConnectToAnyServer();
		return test.RunUntil([&] { return connection.IsConnected(); });
	}
	[[nodiscard]] bool WaitForLine(const std::string& line)
	{
		// The whole log is searched, so a line that has already been written ends the wait at
		// once.
		return test.RunUntil([&] { return test.log.Contains(line); });
	}
	/// All servers have failed so many times.
	[[nodiscard]] bool WaitForPassEnd(std::ptrdiff_t count)
	{
		// The count runs from the start of the test and has to match exactly; a pass too many
		// fails the wait as well.
		return test.RunUntil([&] { return CountPassEnds() == count; });
	}
	[[nodiscard]] std::ptrdiff_t CountPassEnds() const
	{
		return std::ranges::count(
		    test.log.Lines(), "Failed to connect to all servers listed. Making another pass.");
	}
	[[nodiscard]] std::ptrdiff_t CountCalls() const
	{
		return std::ranges::count_if(
		    test.log.Lines(), [](const std::string& line) { return line.starts_with("Connecting to"); });
	}

	// The order of these members matters: the reference needs a finished TestServers, and the
	// router is destroyed after the daemon that uses it.
	Router router{0, KIND_MANNERS};
	TestServers test;
	CServerConnect& connection = *test.servers.serverconnect;
};

} // namespace

TEST_F(ServerConnect, FindsTheOnlyGoodServer)
{
	FakeServer silent(router.GetPort(), "silent", {});
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	CServer& first = test.Add(Destination(1), "unreachable");
	CServer& second = test.Add(silent.GetDest(), "silent");
	CServer& third = test.Add(good.GetDest(), "good");
	connection.ConnectToAnyServer();
	// As servers are called one at a time, a login at the second one shows that the first one has
	// been given up.
	ASSERT_TRUE(test.RunUntil([&] { return silent.GetOpcodes() == std::vector<uint8_t>{OP_LOGINREQUEST}; }));
	const std::vector<uint8_t> login = silent.GetLastPayload();
	// The address stands behind the hash in the login, so the hash has to be read to get there.
	CMemFile in{std::span<const uint8_t>(login)};
	(void)in.ReadHash();
	EXPECT_EQ(in.ReadAddress(), test.node.network.own.streamDest) << "where others call us";
	EXPECT_EQ(first.failedCount, 1U);
	// One millisecond past the head start is when a second call would join in if SafeServerConnect
	// were off. The two calls counted are those to "unreachable" and "silent".
	test.now += CServerConnect::HEAD_START + 1ms;
	test.servers.Process();
	EXPECT_EQ(CountCalls(), 2) << "the user wants one at a time";
	// Now the silent server has used up its time: it counts as failed and the search goes on to
	// the third.
	test.now += CServerConnect::PATIENCE;
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	EXPECT_TRUE(IsConnectedTo(third));
	EXPECT_EQ(second.failedCount, 1U);
	EXPECT_EQ(test.node.network.own.clientId, 7U);
	EXPECT_EQ(test.user.timesConnected, 1);
	EXPECT_FALSE(connection.IsConnecting());
}

TEST_F(ServerConnect, TriesASecondServerBesideASlowOne)
{
	FakeServer silent(router.GetPort(), "silent", {});
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	CPreferences::SafeServerConnect = false;
	test.Add(silent.GetDest());
	CServer& second = test.Add(good.GetDest());
	connection.ConnectToAnyServer();
	ASSERT_TRUE(test.RunUntil([&] { return !silent.GetOpcodes().empty(); }));
	// The second server must hear nothing until the head start of the first one is over.
	EXPECT_TRUE(good.GetOpcodes().empty());
	// The first call is still open at this time; the second one runs beside it and wins, without
	// waiting for PATIENCE to end.
	test.now += CServerConnect::HEAD_START + 1ms;
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	EXPECT_TRUE(IsConnectedTo(second));
}

TEST_F(ServerConnect, BeginsAnewWhenAllHaveFailed)
{
	test.Add(Destination(1));
	connection.ConnectToAnyServer();
	ASSERT_TRUE(WaitForPassEnd(1));
	// The pause between two passes still counts as connecting.
	EXPECT_TRUE(connection.IsConnecting());
	test.now += CServerConnect::RETRY_DELAY;
	ASSERT_TRUE(WaitForPassEnd(2));

	// Disconnect also has to cancel the retry that is already planned. After another full delay
	// one round of work is run, and the count must still be 2.
	connection.Disconnect();
	test.now += CServerConnect::RETRY_DELAY;
	test.servers.Process();
	test.loop.RunPending();
	EXPECT_EQ(CountPassEnds(), 2);
}

TEST_F(ServerConnect, ALongListOfDeadServersFillsNoLogButIsTriedAgainWithinTwoMinutes)
{
	std::ptrdiff_t passes = 0;
	// The pause grows with the list: 40 s for 200 servers is 200 ms each. At that rate 700 servers
	// would ask for 140 s, but LONGEST_RETRY_DELAY is expected instead.
	for (const auto& [servers, pause] : std::vector<std::pair<std::size_t, std::chrono::seconds>>{
	         {200, 40s}, {700, CServerConnect::LONGEST_RETRY_DELAY}}) {
		// The second round keeps the first 200 servers and adds only numbers 200 to 699.
		for (std::size_t i = test.servers.serverlist->GetCount(); i < servers; ++i) {
			// A number up to 699 needs two bytes: 699 becomes 0xBB, 0x02. The 1 behind them keeps
			// number 0 from being the null address, which the list refuses.
			test.Add(CI2PAddress::FromBinary(
			    CI2PAddress::Raw{static_cast<uint8_t>(i), static_cast<uint8_t>(i >> 8), 1}));
		}
		connection.ConnectToAnyServer();
		ASSERT_TRUE(WaitForPassEnd(++passes));
		const std::ptrdiff_t calls = CountCalls();
		// Checked from both sides: one second before the end of the pause nobody is called, and at
		// its end the calls begin again.
		test.now += pause - 1s;
		test.servers.Process();
		EXPECT_EQ(CountCalls(), calls);
		test.now += 1s;
		test.servers.Process();
		EXPECT_GT(CountCalls(), calls);
	}
}

TEST_F(ServerConnect, AnOutageOfOurOwnCostsNoServers)
{
	test.Add(Destination(1), "a");
	test.Add(Destination(2), "b");
	connection.ConnectToAnyServer();
	// In each of these passes nobody at all answers, which may as well be the fault of our own
	// network. So both servers must still be listed after failing five times.
	for (int pass = 1; pass <= 5; ++pass) {
		ASSERT_TRUE(WaitForPassEnd(pass));
		test.now += CServerConnect::RETRY_DELAY;
	}
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	test.Add(good.GetDest(), "c");
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	EXPECT_EQ(test.Names(), "a b c ");
}

TEST_F(ServerConnect, TriesHiddenStreamsFirst)
{
	FakeServer plain(router.GetPort(), "plain", FakeServer::Good());
	CServer& server = test.Add(plain.GetDest());
	server.obfuscationPortTCP = 1; // it says so, but it can't
	server.tcpFlags = CServer::TCP_OBFUSCATION;
	CPreferences::IsClientCryptLayerSupported = true;
	CPreferences::IsCryptLayerRequested = true;
	connection.ConnectToAnyServer();
	test.now += 1ms;
	ASSERT_TRUE(WaitForLine("using protocol obfuscation."));
	test.now += CServerConnect::PATIENCE;
	ASSERT_TRUE(
	    WaitForLine("Failed to connect to all obfuscated servers listed. Making another pass without "));
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	EXPECT_FALSE(connection.IsConnectedObfuscated());
}

TEST_F(ServerConnect, WhoWantsOnlyHiddenStreamsGetsNoOtherOne)
{
	FakeServer plain(router.GetPort(), "plain", FakeServer::Good());
	test.Add(plain.GetDest());
	CPreferences::IsClientCryptLayerSupported = true;
	CPreferences::IsCryptLayerRequested = true;
	CPreferences::IsClientCryptLayerRequired = true;
	FakeServer chosen(router.GetPort(), "chosen", FakeServer::Good());
	connection.ConnectToServer(test.Add(chosen.GetDest()));
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	chosen.HangUp();
	ASSERT_TRUE(WaitForLine("Connection lost"));
	// Either outcome ends the wait, so a wrong connection shows at once instead of after a
	// timeout. The empty opcodes then prove that the plain server wasn't even called.
	EXPECT_TRUE(test.RunUntil([&] { return CountPassEnds() == 1 || connection.IsConnected(); }));
	EXPECT_TRUE(plain.GetOpcodes().empty());

	connection.ConnectToAnyServer();
	ASSERT_TRUE(test.RunUntil([&] { return CountPassEnds() == 2 || connection.IsConnected(); }));
	EXPECT_TRUE(plain.GetOpcodes().empty());
}

TEST_F(ServerConnect, LooksForAnotherServerWhenItIsLost)
{
	FakeServer server(router.GetPort(), "server", FakeServer::Good());
	test.Add(server.GetDest());
	ASSERT_TRUE(Connect());
	// Having stayed this long, we weren't thrown out but lost the connection, so the same server,
	// the only one, may be called again.
	test.now += CServerConnect::SHORTEST_STAY;
	server.HangUp();
	ASSERT_TRUE(WaitForLine("Connection lost"));
	EXPECT_EQ(test.user.timesLost, 1);
	ASSERT_TRUE(test.RunUntil([&] { return test.user.timesConnected == 2; }));

	// Without Reconnect a loss ends in rest: no search follows, and the client id goes back to 0.
	CPreferences::Reconnect = false;
	server.HangUp();
	ASSERT_TRUE(test.RunUntil([&] { return test.user.timesLost == 2; }));
	EXPECT_FALSE(connection.IsConnecting());
	EXPECT_EQ(test.node.network.own.clientId, 0U);
}

TEST_F(ServerConnect, LeavesAServerThatThrowsUsOut)
{
	FakeServer rude(router.GetPort(), "rude", FakeServer::Good());
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	CServer& first = test.Add(rude.GetDest());
	CServer& second = test.Add(good.GetDest());
	ASSERT_TRUE(Connect());
	EXPECT_TRUE(IsConnectedTo(first));
	// The clock hasn't been moved since the connection was made, so this counts as being thrown
	// out: the server gets a failure and the search goes on behind it.
	rude.HangUp();
	ASSERT_TRUE(test.RunUntil([&] { return IsConnectedTo(second); }));
	EXPECT_EQ(first.failedCount, 1U);

	connection.ConnectToServer(second); // the last one of the list
	ASSERT_TRUE(test.RunUntil([&] { return IsConnectedTo(second); }));
	// The search has to wrap around from the end of the list to its beginning to find the other
	// server.
	good.HangUp();
	EXPECT_TRUE(test.RunUntil([&] { return IsConnectedTo(first); }));

	connection.ConnectToServer(first);
	ASSERT_TRUE(test.RunUntil([&] { return IsConnectedTo(first); }));
	rude.HangUp();
	// The end of the old connection has to be seen first, or the next wait would be satisfied by
	// it.
	ASSERT_TRUE(test.RunUntil([&] { return !connection.IsConnected(); }));
	EXPECT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	EXPECT_TRUE(IsConnectedTo(second)) << "the first one of the list isn't asked again";
}

TEST_F(ServerConnect, AServerThatLosesUsAgainAndAgainMustKeepUsLongerOrWeTryOthers)
{
	FakeServer fickle(router.GetPort(), "fickle", FakeServer::Good());
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	CServer& first = test.Add(fickle.GetDest());
	CServer& second = test.Add(good.GetDest());
	ASSERT_TRUE(Connect());
	// Both stays last equally long. After the first loss the same server is called again, as the
	// check at the top of the second round shows; after the second loss that stay is no longer
	// enough and the other server gets its turn.
	for (int time = 1; time <= 2; ++time) {
		ASSERT_TRUE(IsConnectedTo(first));
		test.now += CServerConnect::SHORTEST_STAY + 1s;
		fickle.HangUp();
		ASSERT_TRUE(test.RunUntil([&] { return test.user.timesConnected == time + 1; }));
	}
	EXPECT_TRUE(IsConnectedTo(second));
}

TEST_F(ServerConnect, AServerThatThrowsUsOutWinsNoRaceAgainstASlowOne)
{
	FakeServer slow(router.GetPort(), "slow", {});
	FakeServer rude(router.GetPort(), "rude", FakeServer::Good());
	CPreferences::SafeServerConnect = false;
	const CServer& first = test.Add(slow.GetDest());
	test.Add(rude.GetDest());
	connection.ConnectToAnyServer();
	ASSERT_TRUE(test.RunUntil([&] { return slow.GetOpcodes().size() == 1; }));
	test.now += CServerConnect::HEAD_START + 1ms;
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	// Hanging up at once marks the server as one that throws us out, which matters in the next
	// pass.
	rude.HangUp();
	ASSERT_TRUE(WaitForPassEnd(1));
	test.now += CServerConnect::RETRY_DELAY;
	ASSERT_TRUE(test.RunUntil([&] { return slow.GetOpcodes().size() == 2; }));
	test.now += CServerConnect::HEAD_START + 1ms;
	test.servers.Process();
	// The slow server has an empty script, so its answer to the login is sent by hand, after the
	// moment at which a rival would have been called.
	slow.Send(FakeServer::Good()[OP_LOGINREQUEST].front());
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	EXPECT_TRUE(IsConnectedTo(first));
	// The calls are slow, rude and slow again; in the second pass nobody is called beside the slow
	// one.
	EXPECT_EQ(CountCalls(), 3);
}

TEST_F(ServerConnect, AServerThatIsAwayForSomeMinutesStaysInTheList)
{
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	test.Add(Destination(1), "away");
	test.Add(good.GetDest(), "good");
	CPreferences::RemoveDeadServer = true;
	CPreferences::DeadServerRetry = 3;
	// Five searches give "away" more failures than the three allowed, but only eight minutes lie
	// between the first and the last. Removal takes both enough failures and enough time.
	for (int i = 0; i < 5; ++i) {
		ASSERT_TRUE(Connect());
		test.now += 2min;
	}
	EXPECT_EQ(test.Names(), "away good ");
	CPreferences::RemoveDeadServer = false;
	for (int i = 0; i < 5; ++i) {
		ASSERT_TRUE(Connect());
		test.now += 1h;
	}
	EXPECT_EQ(test.Names(), "away good ") << "the user wants to keep it";
	// With the permission back, the next failure is enough, as the server has been away for hours
	// by now.
	CPreferences::RemoveDeadServer = true;
	ASSERT_TRUE(Connect());
	EXPECT_EQ(test.Names(), "good ");
}

TEST_F(ServerConnect, SaysOnlyWhyItCannotBegin)
{
	connection.ConnectToAnyServer();
	EXPECT_TRUE(test.log.Contains("No valid servers to which to connect found in server list"));
	EXPECT_FALSE(connection.IsConnecting());
	CServer& server = test.Add(Destination(1));
	CPreferences::ConnectToED2K = false;
	connection.ConnectToServer(server);
	EXPECT_TRUE(test.log.Contains("eD2k network disabled on preferences, not connecting."));
	CPreferences::ConnectToED2K = true;
	CPreferences::AutoConnectStaticOnly = true;
	// The only server in the list isn't static, so there is nobody to call and the search doesn't
	// begin.
	connection.ConnectToAnyServer();
	EXPECT_FALSE(connection.IsConnecting());
	// Disconnect tells whether there was anything to end; here there was nothing.
	EXPECT_FALSE(connection.Disconnect());
}

TEST_F(ServerConnect, GivesUpAServerThatIsDeleted)
{
	FakeServer silent(router.GetPort(), "silent", {});
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	CServerList& list = *test.servers.serverlist;
	CServer& single = test.Add(silent.GetDest());
	connection.ConnectToServer(single);
	// The list owns its servers, so the reference mustn't be used after this. A call to a named
	// server has no successor, hence everything ends here.
	list.RemoveServer(single);
	EXPECT_FALSE(connection.IsConnecting());

	CServer& first = test.Add(silent.GetDest());
	CServer& second = test.Add(good.GetDest());
	connection.ConnectToAnyServer();
	// In a search the next server takes over at once; the test moves no clock, so it doesn't wait
	// for the deleted one to time out.
	list.RemoveServer(first);
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	EXPECT_TRUE(IsConnectedTo(second));
}

TEST_F(ServerConnect, CallsNoneOfTheServersThatAreDeletedTogether)
{
	for (uint8_t i = 1; i <= 20; ++i) {
		test.Add(Destination(i));
	}
	connection.ConnectToAnyServer();
	CServerList& list = *test.servers.serverlist;
	// Works on a copy because each removal changes the list itself.
	for (CServer* server : list.CopySnapshot()) {
		list.RemoveServer(*server);
	}
	EXPECT_FALSE(connection.IsConnecting());
	// Losing the called server mustn't call the next one on the spot, or this loop would cause a
	// call for nearly every server that is about to go too.
	EXPECT_EQ(CountCalls(), 1);
}

TEST_F(ServerConnect, WaitsForTheNetwork)
{
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	CServer& server = test.Add(good.GetDest());
	test.node.network.connection->Disconnect();
	// Without a network the wish is only remembered, which already counts as connecting; GoOn
	// takes it up later and needs the network to be ready.
	connection.ConnectToServer(server);
	EXPECT_TRUE(connection.IsConnecting());
	test.node.network.connection->Connect();
	ASSERT_TRUE(test.RunUntil([&] { return test.node.network.endpoints.m_networkReady; }));
	connection.GoOn();
	EXPECT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
}

TEST_F(ServerConnect, TriesAgainWhenTheNetworkIsLostMeanwhile)
{
	FakeServer silent(router.GetPort(), "silent", {});
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	test.Add(silent.GetDest());
	test.Add(good.GetDest());
	connection.ConnectToAnyServer();
	ASSERT_TRUE(test.RunUntil([&] { return !silent.GetOpcodes().empty(); }));
	// The good server hasn't been asked yet, but without a network it can't be reached either. The
	// search has to plan a retry rather than stop.
	test.node.network.connection->Disconnect();
	ASSERT_TRUE(WaitForLine("Automatic connection to server will retry in 30 seconds"));
}

TEST_F(ServerConnect, KeepsASilentConnectionAlive)
{
	FakeServer server(router.GetPort(), "server", FakeServer::Good());
	test.Add(server.GetDest());
	// Simulated time is set to the real clock here and again after connecting, so that the two
	// minutes below are measured from about the last traffic.
	test.now = platform::MonotonicNow();
	ASSERT_TRUE(Connect());
	test.now = platform::MonotonicNow();
	CPreferences::ServerKeepAliveTimeout = 2;
	test.servers.Process(); // it has just said something
	test.now += 2min;
	test.servers.Process();
	ASSERT_TRUE(test.loop.RunUntil([&] { return server.GetOpcodes().size() == 2; }));
	EXPECT_EQ(server.GetOpcodes().back(), OP_OFFERFILES);
	// Four zero bytes are a file count of zero: the message offers nothing and only causes
	// traffic.
	EXPECT_EQ(server.GetLastPayload(), std::vector<uint8_t>(4));
}

TEST_F(ServerConnect, SendsSomethingWhenTheMachineHasSlept)
{
	FakeServer server(router.GetPort(), "server", FakeServer::Good());
	test.Add(server.GetDest());
	CPreferences::ServerKeepAliveTimeout = 0;
	ASSERT_TRUE(Connect());
	// The keep-alive timeout is 0 here, so the reason to send is the jump of ten minutes between
	// two rounds of work.
	test.now += 10min;
	test.servers.Process();
	ASSERT_TRUE(test.loop.RunUntil([&] { return server.GetOpcodes().size() > 1; }));
	EXPECT_EQ(server.GetOpcodes().back(), OP_OFFERFILES);
}

TEST_F(ServerConnect, SendsSomethingWhenAServerNoLongerAnswersPings)
{
	FakeServer server(router.GetPort(), "server", FakeServer::Good());
	test.Add(server.GetDest());
	CPreferences::ServerKeepAliveTimeout = 0;
	ASSERT_TRUE(Connect());
	// Pings travel as datagrams, so the UDP socket has to be up before their answers can be
	// missed.
	ASSERT_TRUE(test.RunUntil([&] { return test.servers.serverudp->Ok(); }));
	test.now = platform::MonotonicNow() + 30min;
	for (int i = 0; i < 30; ++i) {
		test.now += 5s;
		test.servers.Process();
	}
	ASSERT_TRUE(test.loop.RunUntil([&] { return server.GetOpcodes().size() > 1; }));
	EXPECT_EQ(server.GetOpcodes().back(), OP_OFFERFILES);
	EXPECT_EQ(connection.GetCurrentServer()->failedCount, 0U) << "it may only have no datagrams";
}

TEST_F(ServerConnect, TakesOneListOfServersForEachQuestion)
{
	// Builds a list of two servers, the given one and number 2, with the count in front.
	const auto list = [](uint8_t first) {
		return FakeServer::Message{OP_SERVERLIST, Payload([&](CMemFile& out) {
			                           out.WriteUInt8(2);
			                           out.WriteAddress(Destination(first));
			                           out.WriteAddress(Destination(2));
		                           })};
	};
	FakeServer::Script script = FakeServer::Good();
	script[OP_GETSERVERLIST] = {list(1)};
	FakeServer server(router.GetPort(), "server", script);
	test.Add(server.GetDest());
	CPreferences::AddServerListFromServer = true;
	ASSERT_TRUE(Connect());
	ASSERT_TRUE(WaitForLine("Received 2 new servers"));
	// Nobody has asked for this second list, so server 3 must not be added.
	server.Send(list(3));
	server.Send({OP_SERVERSTATUS, {9, 0, 0, 0, 8, 0, 0, 0}});
	// One stream keeps its order, so once the status has arrived the unwanted list has been
	// handled too. The three servers are the connected one, 1 and 2; taking the second list would
	// make four.
	ASSERT_TRUE(test.RunUntil([&] { return connection.GetCurrentServer()->users == 9; }));
	EXPECT_EQ(test.servers.serverlist->GetCount(), 3U);
}

TEST(ServerConnectEarly, LeavesAServerAloneThatIsDeletedWhileTheFilterLoads)
{
	Router router;
	TestServers test;
	CServer& server = test.Add(Destination(1));
	test.servers.serverconnect->ConnectToServer(server);
	// The request was made before the network was there and is still waiting, so the removal has
	// to cancel it; GoOn must not find a server that no longer exists.
	test.servers.serverlist->RemoveServer(server);
	test.GoOnline(router);
	test.servers.serverconnect->GoOn();
	EXPECT_FALSE(test.servers.serverconnect->IsConnecting());
}

TEST(ServerConnectEarly, GoesOnWithTheListThatHasReplacedTheFirstOne)
{
	Router router;
	TestServers test;
	CServer& old = test.Add(Destination(1));
	// This request names no server, so it outlives the removal of all that were listed and picks
	// from whatever the list holds when GoOn is called.
	test.servers.serverconnect->ConnectToAnyServer();
	test.servers.serverlist->RemoveServer(old);
	const FakeServer good(router.GetPort(), "good", FakeServer::Good());
	test.Add(good.GetDest());
	test.GoOnline(router);
	test.servers.serverconnect->GoOn();
	EXPECT_TRUE(test.RunUntil([&] { return test.servers.serverconnect->IsConnected(); }));
}

TEST(ServerConnectEarly, TalksToNoServerThatTheFilterBlocks)
{
	Router router;
	TestServers test;
	CServer& blocked = test.Add(Destination(5));
	// Written before going online, so that the filter finds the range when it loads.
	WriteWholeFile(
	    test.settings.File("ipfilter_static.dat"), "005.000.000.000 - 005.255.255.255 , 000 , somebody\n");
	CPreferences::IpFilterServers = true;
	test.GoOnline(router);
	test.servers.serverconnect->ConnectToServer(blocked);
	EXPECT_FALSE(test.servers.serverconnect->IsConnecting());
	EXPECT_TRUE(test.log.Contains("is filtered.  Not connecting."));
	// The list refuses such a server as well: its address begins with 5, like the blocked range.
	EXPECT_FALSE(test.servers.serverlist->AddServer(
	    std::make_unique<CServer>(CI2PAddress::FromBinary(CI2PAddress::Raw{5, 1}))));
}
