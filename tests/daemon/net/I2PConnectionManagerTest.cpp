/*
 * Runs the connection manager with both its endpoints, streams and datagrams, against a Router
 * inside the test that can be told to fall silent, answer wrongly, answer late or restart. A test
 * sets the faults, calls Connect or Reopen, and then runs the event loop until the endpoints are
 * ready or a log line or command turns up. TakeCommands hands out what the router has heard since
 * the last call, so repeated calls have to be added up. The retry delay given to Daemon matters: a
 * long one proves that something happened without a retry, a short one keeps tests that need
 * retries quick.
 */
#include <algorithm>
#include <array>

#include <gtest/gtest.h>

#include "daemon/net/I2PConnectionManager.h"
#include "daemon/net/Node.h"
#include "libs/i2p/I2PNetwork.h"
#include "libs/i2p/SamCommands.h"
#include "support/CapturedLog.h"
#include "support/OtherUser.h"
#include "support/SamClient.h"

using namespace std::chrono_literals;

namespace {

/// The part of a daemon that uses its two endpoints.
struct Daemon {
	// The members are built before this body runs, so the preferences set here replace those that
	// Settings brought. They must be in place before the first Connect.
	explicit Daemon(uint16_t routerPort, std::chrono::milliseconds retryDelay)
	    : manager(node.network, {.handler = &user, .onReady = [this] { ++timesReady; }}, retryDelay)
	{
		CPreferences::I2PServerInternal = false;
		CPreferences::I2PServerIP = "127.0.0.1";
		CPreferences::I2PSamTcpPort = routerPort;
		key_rest::SetLength({});
	}

	[[nodiscard]] bool RunUntilReady()
	{
		// Ready means both endpoints; one alone doesn't end the wait.
		return loop.RunUntil([&] { return endpoints.m_networkReady; });
	}

	Settings settings;
	CapturedLog log;
	EventLoop loop;
	SocketUser user;
	Node node{settings};
	I2PEndpoints& endpoints = node.network.endpoints;
	CClientUDPSocket& datagrams = *node.network.clientudp;
	int timesReady = 0;
	// Last, so that it is destroyed first, while the node, the loop and the handler that it works
	// with still exist.
	I2PConnectionManager manager;
};

long Count(const std::vector<std::string>& lines, const std::string& start)
{
	return std::ranges::count_if(lines, [&](const std::string& line) { return line.starts_with(start); });
}

// Finds the text anywhere in a line, unlike Count, which wants it at the start.
long CountOf(const CapturedLog& log, const std::string& text)
{
	const std::vector<std::string> lines = log.Lines();
	return std::ranges::count_if(
	    lines, [&](const std::string& line) { return line.find(text) != line.npos; });
}

} // namespace

TEST(I2PConnectionManager, BringsBothEndpointsBackUnderTheSameDestinations)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 10s);
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.RunUntilReady());
	const OwnNode& own = daemon.node.network.own;
	const CI2PAddress streams = own.streamDest;
	const CI2PAddress datagrams = own.datagramDest;
	EXPECT_NE(streams, datagrams);
	// One new key for each endpoint. Taking the commands here also empties the list, so the count
	// of 0 at the end covers just the reconnections.
	EXPECT_EQ(Count(router.TakeCommands(), "DEST GENERATE"), 2);

	// There is one session for each endpoint, so each of them is the one that gets lost once.
	for (const RouterSession& session : router.GetSessions()) {
		// Compared with the count before, so that the loss of an earlier round doesn't end the
		// wait.
		const int before = daemon.user.Count(wxSOCKET_LOST);
		router.DropSession(session.id);
		ASSERT_TRUE(daemon.loop.RunUntil([&] { return daemon.user.Count(wxSOCKET_LOST) > before; }));
		daemon.settings.Restart(); // the keys are in the file
		CPreferences::I2PServerInternal = false;
		CPreferences::I2PSamTcpPort = router.GetPort();
		daemon.manager.Disconnect();
		EXPECT_FALSE(daemon.endpoints.m_networkReady);
		// While disconnected the node must not take its former destination for its own.
		EXPECT_FALSE(own.IsOurs(streams));
		daemon.manager.Connect();
		ASSERT_TRUE(daemon.RunUntilReady());
		EXPECT_EQ(own.streamDest, streams);
		EXPECT_EQ(own.datagramDest, datagrams);
	}
	EXPECT_EQ(Count(router.TakeCommands(), "DEST GENERATE"), 0);
	// Once at the start and once after each of the two losses: a pair of endpoints counts once,
	// not twice.
	EXPECT_EQ(daemon.timesReady, 3);
	EXPECT_TRUE(daemon.log.Contains("Connection to the underlying I2P network successful"));
}

TEST(I2PConnectionManager, TheTunnelsOfBothEndpointsAreAsLongAsTheUserWants)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 10s);
	// Two different lengths, so that mixing up the directions would show.
	CPreferences::I2PInboundHops = 1;
	CPreferences::I2POutboundHops = 4;
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.RunUntilReady());
	EXPECT_EQ(std::ranges::count_if(router.TakeCommands(),
	              [](const std::string& command) {
		              // The spaces around belong to the search: without the last one, a length of
		              // 10 would pass for 1.
		              return command.starts_with("SESSION CREATE") &&
		                     command.find(" inbound.length=1 ") != command.npos &&
		                     command.find(" outbound.length=4 ") != command.npos;
	              }),
	    2);
}

TEST(I2PConnectionManager, NobodyKnowsANewDestinationByTheVerifyKeyOfTheOldOne)
{
	const Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 10s);
	std::vector<uint32_t> keys;
	// The second round keeps the private key and the third drops it, so the verify key has to stay
	// the same once and then change.
	for (const bool isNew : {true, false, true}) {
		if (isNew) {
			CPreferences::udpPrivKey.clear();
		}
		daemon.manager.Connect();
		ASSERT_TRUE(daemon.RunUntilReady());
		keys.push_back(CPreferences::CryptoKadUDPKey);
		daemon.manager.Disconnect();
	}
	EXPECT_EQ(keys[0], keys[1]);
	EXPECT_NE(keys[1], keys[2]);
}

TEST(I2PConnectionManager, TriesAgainUntilTheRouterIsWell)
{
	for (const auto& [command, answer] : std::vector<std::pair<const char*, const char*>>{
	         {"HELLO VERSION", ""},
	         {"HELLO VERSION", "HELLO REPLY RESULT=NOVERSION"},
	         {"DEST GENERATE", ""},
	         {"SESSION CREATE", "SESSION STATUS RESULT=DUPLICATED_DEST"},
	     }) {
		Router router(0, KIND_MANNERS);
		RouterFaults faults;
		// An empty line stands for a router that says nothing at all to this command.
		faults.answers[command].line = answer;
		router.SetFaults(faults);
		Daemon daemon(router.GetPort(), 200ms);
		daemon.manager.Connect();
		long tries = 0;
		ASSERT_TRUE(daemon.loop.RunUntil([&] {
			tries += Count(router.TakeCommands(), command);
			// The first try is the one that fails; the second shows that the manager doesn't give
			// up.
			return tries >= 2;
		})) << command;
		router.SetFaults({});
		ASSERT_TRUE(daemon.RunUntilReady()) << command;
	}
}

TEST(I2PConnectionManager, FindsARouterThatComesLater)
{
	Daemon daemon(1, 200ms); // nobody is there
	daemon.manager.Connect();
	// This line comes with the planning of the next try, when the reasons for the failure have
	// been logged.
	ASSERT_TRUE(daemon.loop.RunUntil([&] { return daemon.log.Contains("Next connection try"); }));
	EXPECT_TRUE(daemon.log.Contains("No I2P router answers at 127.0.0.1:1."));
	EXPECT_TRUE(daemon.log.Contains("If yours runs, its SAM bridge may be off"));
	EXPECT_TRUE(daemon.log.Contains("server cannot connect to the I2P network (Sam server is unreachable)"));
	const Router router(0, KIND_MANNERS);
	// Nobody calls Connect again, so the pending retry has to read the port afresh.
	CPreferences::I2PSamTcpPort = router.GetPort();
	ASSERT_TRUE(daemon.RunUntilReady());
}

TEST(I2PConnectionManager, LooksARouterUpByItsNameWithoutWaiting)
{
	Router router(0, KIND_MANNERS);
	// With a minute between tries, success in time can only come from the second Connect below.
	Daemon daemon(router.GetPort(), 60s);
	CPreferences::I2PServerIP = "";
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.loop.RunUntil([&] {
		return daemon.log.Contains("UDP server cannot connect to the I2P network (No corresponding host.)");
	}));
	EXPECT_TRUE(daemon.log.Contains("There is no machine called '': see I2PServerIP"));
	// The blanks have to be cut off before the name is looked up.
	CPreferences::I2PServerIP = " localhost ";
	daemon.manager.Connect();
	// Had Connect waited for the lookup, the socket would be there already.
	EXPECT_FALSE(daemon.datagrams.GetSocket()) << "the answer comes as an event";
	ASSERT_TRUE(daemon.RunUntilReady());
}

TEST(I2PConnectionManager, SaysWhatStandsInTheWay)
{
	const std::string noBridge = "is no SAM bridge of an I2P router: see I2PSamTcpPort";
	// The same silence means different things: at HELLO VERSION the router itself hangs, while at
	// SESSION CREATE it has answered before and just gets no tunnels. Where the router sends a
	// MESSAGE, the user gets to read its text.
	for (const auto& [command, answer, reason] : std::vector<std::array<std::string, 3>>{
	         {"HELLO VERSION", "HTTP/1.1 400 Bad Request", noBridge}, // a web page
	         {"HELLO VERSION", std::string(1'000'000, 'a'), noBridge},
	         {"HELLO VERSION", "", "doesn't answer. If it is the I2P router, it needs a restart"},
	         {"HELLO VERSION", "HELLO REPLY RESULT=NOVERSION", noBridge},
	         {"HELLO VERSION", "HELLO REPLY RESULT=I2P_ERROR MESSAGE=\"USER and PASSWORD required\"",
	             "into the network: \"USER and PASSWORD required\""},
	         {"SESSION CREATE", "SESSION STATUS RESULT=INVALID_KEY", "PrivKey in orvex.conf"},
	         {"SESSION CREATE", "SESSION STATUS RESULT=DUPLICATED_DEST", "Another program at the I2P router"},
	         {"SESSION CREATE", "SESSION STATUS RESULT=I2P_ERROR MESSAGE=full", "into the network: full"},
	         {"SESSION CREATE", "",
	             "The I2P router finds no other routers: is this machine online, and its clock right?"},
	     }) {
		Router router(0, KIND_MANNERS);
		RouterFaults faults;
		faults.answers[command].line = answer;
		router.SetFaults(faults);
		Daemon daemon(router.GetPort(), 200ms);
		daemon.manager.Connect();
		ASSERT_TRUE(daemon.loop.RunUntil([&] { return daemon.log.Contains(reason); })) << reason;
		// The answer of a million letters is the hard case: it must not fill the log.
		EXPECT_LT(daemon.log.Lines().size(), 100U) << "whoever is there may talk for ever";
		router.SetFaults({});
		// Whatever the reason was, the manager has to go on trying and succeed once the router
		// behaves.
		ASSERT_TRUE(daemon.RunUntilReady()) << reason;
	}
}

TEST(I2PConnectionManager, SaysItOnceHoweverOftenItTries)
{
	Router router(0, JAVA_MANNERS);
	Daemon daemon(router.GetPort(), 5s); // the pauses are shorter
	// Holds a session under the key that the daemon is about to use, and has to live to the end of
	// the test so that the router goes on refusing.
	const SamSession other(router.GetPort(), "DATAGRAM", "other");
	CPreferences::udpPrivKey = other.privateKey;
	daemon.manager.Connect();
	// Leaves out the SESSION CREATE that the other session itself has sent.
	long tries = -1; // the other one
	ASSERT_TRUE(daemon.loop.RunUntil([&] {
		tries += Count(router.TakeCommands(), "SESSION CREATE");
		return tries >= 3;
	}));
	for (const char* const line : {"Another program at the I2P router uses the address of this Orvex",
	         "UDP server cannot connect to the I2P network", "Next connection try"}) {
		// Several failures for the same reason must leave a single line each.
		EXPECT_EQ(CountOf(daemon.log, line), 1) << line;
	}
}

TEST(I2PConnectionManager, WhoTakesThePortOfARestartedRouterGetsNoKeys)
{
	// In an optional, so that the router can go away and another can be put on the same port.
	std::optional<Router> router(std::in_place, 0, KIND_MANNERS);
	const uint16_t port = router->GetPort();
	Daemon daemon(port, 200ms);
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.RunUntilReady());
	router.reset();
	{
		// What is opened while this object lives belongs to another user, so the router that is
		// put in place within this block is a stranger's.
		const OtherUser neighbour;
		if (!OtherUser::IsHere()) {
			GTEST_SKIP() << "only root can be somebody else";
		}
		router.emplace(port, KIND_MANNERS);
	}
	daemon.manager.Reopen();
	ASSERT_TRUE(daemon.loop.RunUntil([&] { return daemon.log.Contains("has taken the router's port"); }));
	// SESSION CREATE carries the private key, so the check of who owns the port has to come before
	// it.
	EXPECT_EQ(Count(router->TakeCommands(), "SESSION CREATE"), 0);
	router.reset();
	// The port is back with our own user, and the next retry has to accept it without a new
	// Connect.
	router.emplace(port, KIND_MANNERS);
	EXPECT_TRUE(daemon.RunUntilReady());
}

TEST(I2PConnectionManager, ARouterThatHangsIsLostAndNothingElse)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 200ms);
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.RunUntilReady());
	RouterFaults faults;
	// Set only after the daemon was ready: the manager already knows that a router was at this
	// port.
	faults.answers["HELLO VERSION"].line = "";
	router.SetFaults(faults);
	(void)router.TakeCommands();
	daemon.manager.Reopen();
	long tries = 0;
	ASSERT_TRUE(daemon.loop.RunUntil([&] {
		tries += Count(router.TakeCommands(), "HELLO VERSION");
		return tries > 4;
	}));
	EXPECT_TRUE(daemon.log.Contains("The connection to the I2P router is lost."));
	// Silence from a router that has answered before must be told as a loss, not as something
	// strange at the port.
	EXPECT_FALSE(daemon.log.Contains("What listens at"));
}

TEST(I2PConnectionManager, WhoseMachineIsOfflineHearsThatAndNothingOfHisRouter)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 2s);
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.RunUntilReady());
	RouterFaults faults;
	faults.answers["SESSION CREATE"].line = ""; // it finds nobody for its tunnels
	router.SetFaults(faults);
	(void)router.TakeCommands();
	// The caller passes on why it reopens, and that reason decides what the user reads.
	daemon.manager.Reopen(I2PError::NobodyAnswers);
	EXPECT_TRUE(
	    daemon.log.Lines().back().find("is this machine online, and its clock right?") != std::string::npos);
	// Once this command arrives, the router has answered the greeting, so the news checked for
	// next would have had its occasion.
	ASSERT_TRUE(daemon.loop.RunUntil([&] { return Count(router.TakeCommands(), "SESSION CREATE") > 0; }));
	// Here the wait is meant to run out: the router was never gone, so its return is no news.
	EXPECT_FALSE(daemon.loop.RunUntil([&] { return daemon.log.Contains("The I2P router answers"); }, 500ms));
	EXPECT_FALSE(daemon.log.Contains("The connection to the I2P router is lost."));
}

TEST(I2PConnectionManager, TheUserHearsThatTheRouterIsBackBeforeItHasTunnels)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 2s);
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.RunUntilReady());
	RouterFaults faults;
	// Sessions stay unanswered, so the line about tunnels below has to come before the endpoints
	// are ready.
	faults.answers["SESSION CREATE"].line = "";
	router.SetFaults(faults);
	router.Restart();
	daemon.manager.Reopen();
	EXPECT_TRUE(
	    daemon.log.Lines().back().find("The connection to the I2P router is lost.") != std::string::npos);
	ASSERT_TRUE(daemon.loop.RunUntil([&] { return daemon.log.Contains("It builds tunnels for Orvex now"); }));
	daemon.manager.Disconnect();
	// Read without running the loop: Disconnect and Connect have to write their lines before they
	// return.
	EXPECT_TRUE(daemon.log.Lines().back().find("Orvex has left the I2P network.") != std::string::npos);
	daemon.manager.Connect();
	EXPECT_TRUE(daemon.log.Lines().back().find("Orvex joins the I2P network again.") != std::string::npos);
}

TEST(I2PConnectionManager, AKeyThatNobodyBelievesIsReplacedOnce)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 60s);
	// The temporary session ends with this statement, so its key is free for the daemon to use.
	const wxString good = SamSession(router.GetPort(), "STREAM", "a").privateKey;
	CPreferences::tcpPrivKey = good;
	// Spoils only the tail of the key. The destination at its start stays as it was, so the two
	// parts no longer belong together.
	CPreferences::udpPrivKey = good.Left(good.length() - 4) + "AAAA";
	// The second start shows that the replacement was kept: a broken key would be reported and
	// replaced again.
	for (int start = 0; start < 2; ++start) {
		daemon.manager.Connect();
		ASSERT_TRUE(daemon.RunUntilReady());
		daemon.manager.Disconnect();
	}
	EXPECT_EQ(CountOf(daemon.log, "Orvex gets a new address."), 1);
	EXPECT_EQ(CPreferences::tcpPrivKey, good);
	// 516 characters of Base64 hold the 387 bytes of a destination, so this compares addresses,
	// not just the spoiled tail.
	EXPECT_NE(CPreferences::udpPrivKey.Left(516), good.Left(516));
}

TEST(I2PConnectionManager, LeavesARouterTheTimeThatItsTunnelsNeed)
{
	Router router(0, KIND_MANNERS);
	RouterFaults faults;
	// Longer than the retry delay of 600 ms. A manager that took the delay for a time limit would
	// start over, and more than two SESSION CREATE would be counted.
	faults.answers["SESSION CREATE"].delay = 700ms;
	router.SetFaults(faults);
	Daemon daemon(router.GetPort(), 600ms);
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.RunUntilReady());
	EXPECT_EQ(Count(router.TakeCommands(), "SESSION CREATE"), 2);
	EXPECT_TRUE(daemon.log.Contains("It builds tunnels for Orvex now"));
}

TEST(I2PConnectionManager, WaitsForTheTunnelsOfBothEndpointsAtOnce)
{
	Router router(0, KIND_MANNERS);
	RouterFaults faults;
	faults.answers["SESSION CREATE"].delay = 1s;
	router.SetFaults(faults);
	Daemon daemon(router.GetPort(), 60s);
	daemon.manager.Connect();
	const auto start = std::chrono::steady_clock::now();
	ASSERT_TRUE(daemon.RunUntilReady());
	// One after the other, the two sessions would take at least 2 seconds.
	EXPECT_LT(std::chrono::steady_clock::now() - start, 1900ms);
}

TEST(I2PConnectionManager, LosesNoEndpointWhileItOpensTheOther)
{
	Router router(0, KIND_MANNERS);
	RouterFaults faults;
	faults.answers["NAMING LOOKUP"].delay = 300ms; // the last step of both
	router.SetFaults(faults);
	Daemon daemon(router.GetPort(), 1s);
	daemon.manager.Connect();
	// Both sessions exist now, but the delayed lookup keeps the endpoints from being ready, so the
	// loss falls into the middle of opening.
	ASSERT_TRUE(daemon.loop.RunUntil([&] { return router.GetSessions().size() == 2; }));
	router.DropSession(router.GetSessions().at(0).id);
	ASSERT_TRUE(daemon.RunUntilReady());
	// Ready must mean that the endpoints are usable, not that they once were.
	EXPECT_TRUE(daemon.datagrams.Ok());
	EXPECT_TRUE(daemon.log.Contains("server cannot connect to the I2P network"));
}

TEST(I2PConnectionManager, GivesARouterAPauseThatDropsItAgainAndAgain)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 60s);
	daemon.manager.Connect();
	for (int losses = 1; losses <= 4; ++losses) {
		ASSERT_TRUE(daemon.RunUntilReady());
		// Holds in all four rounds, so the first three losses are followed by a new connection at
		// once. Only the fourth Reopen in such a short time leads to a pause.
		EXPECT_FALSE(daemon.log.Contains("Next connection try"));
		router.Restart();
		ASSERT_TRUE(daemon.loop.RunUntil([&] { return daemon.user.Count(wxSOCKET_LOST) >= losses; }));
		daemon.manager.Reopen();
	}
	EXPECT_TRUE(daemon.log.Contains("Next connection try in 60 seconds"));
}

TEST(I2PConnectionManager, TakesAnotherIdAtOnceWhenItsOwnIsTaken)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 60s);
	const std::string key = SamSession(router.GetPort(), "DATAGRAM", "a").privateKey;
	CPreferences::udpPrivKey = key;
	// Takes the very id that the manager derives from this key, so its first choice is refused.
	const SamSession old(router.GetPort(), "DATAGRAM", sam_command::MakeSessionId(key).utf8_string(), key);
	daemon.manager.Connect();
	ASSERT_TRUE(daemon.RunUntilReady());
	// With 60 seconds between tries, the new id has to be taken within the same try.
	EXPECT_FALSE(daemon.log.Contains("Next connection try"));
}

TEST(I2PConnectionManager, OpensNothingAfterTheEnd)
{
	Router router(0, KIND_MANNERS);
	Daemon daemon(router.GetPort(), 50ms);
	daemon.manager.Connect();
	daemon.manager.ShutDown();
	// Four times the retry delay, so a retry left over from Connect would have had time to show.
	EXPECT_FALSE(daemon.loop.RunUntil([&] { return daemon.endpoints.m_networkReady; }, 200ms));
	daemon.manager.Connect();
	// A Connect after ShutDown must not open anything, not even the listening socket.
	EXPECT_FALSE(daemon.endpoints.listensocket);
}
