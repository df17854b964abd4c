/*
 * Sends single requests through a logged-in client and checks the opcode, tags and texts of the
 * replies. Where a request is meant to change something, the tests also look at the server's own
 * objects, at the preferences or at the calls that FakeCore has noted. The fixture makes a new
 * server and a new login for each test. Work done by other threads or by the event loop is waited
 * for before it is checked.
 */
#include "LoggedInClient.h"
#include "daemon/net/IPFilter.h"
#include "daemon/runtime/HttpDownload.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "support/FullDisk.h"

namespace {

class Requests : public LoggedInClient {
protected:
	// Builds the tag for creating or changing a category. For a new one the tests pass 0, and the
	// server chooses the number.
	static CECTag Category(uint32_t index, const std::string& title, const std::string& path)
	{
		CECTag tag(EC_TAG_CATEGORY, index);
		tag.AddTag(CECTag(EC_TAG_CATEGORY_TITLE, title));
		tag.AddTag(CECTag(EC_TAG_CATEGORY_PATH, path));
		return tag;
	}
};

} // namespace

TEST_F(Requests, AnUnknownOneIsAnsweredAndTheNextOneServed)
{
	for (const int opcode : {0x00, 0x02, 0x07, 0x0c, 0x52, 0x5d, 0xff}) {
		const CECPacket reply = client.Ask(static_cast<ECOpCode>(opcode));
		EXPECT_EQ(reply.GetOpCode(), EC_OP_FAILED);
		EXPECT_EQ(TextOf(reply), "Invalid opcode (wrong protocol version?)");
	}
	// The log names the opcode, which the reply doesn't.
	EXPECT_TRUE(server.log.Contains("External Connection: invalid opcode received: 0xff"));
	EXPECT_EQ(client.Ask(EC_OP_I2P_CONNECT).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(server.core.calls, "connect ");
}

TEST_F(Requests, AnExceptionIsAFailedRequest)
{
	// FakeCore throws here. The text of the exception reaches the client, and the connection goes
	// on to serve the next request.
	const CECPacket reply = client.Ask(EC_OP_I2P_RECONNECT);
	EXPECT_EQ(reply.GetOpCode(), EC_OP_FAILED);
	EXPECT_NE(TextOf(reply).find("bad destination"), std::string::npos);
	EXPECT_EQ(client.Ask(EC_OP_I2P_DISCONNECT).GetOpCode(), EC_OP_NOOP);
}

TEST_F(Requests, StatisticsCountWhatServersHave)
{
	auto known = std::make_unique<CServer>(CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2, 3, 4}));
	known->users = 8;
	known->files = 9;
	// The list takes ownership, so the numbers are set beforehand. With a single server, the
	// totals are its own.
	server.servers.serverlist->AddServer(std::move(known));
	const CECPacket reply = client.Ask(EC_OP_GET_STATISTICS);
	EXPECT_EQ(reply.GetTagByNameSafe(EC_TAG_STATS_ED2K_USERS).GetInt(), 8U);
	EXPECT_EQ(reply.GetTagByNameSafe(EC_TAG_STATS_ED2K_FILES).GetInt(), 9U);
}

TEST_F(Requests, TellsWhatWasDoneWithTheNetworks)
{
	// FakeCore names no networks yet. To connect is then a failure with a text, while to
	// disconnect is simply done.
	EXPECT_EQ(TextOf(client.Ask(EC_OP_CONNECT)), "All networks are disabled.");
	EXPECT_EQ(client.Ask(EC_OP_DISCONNECT).GetOpCode(), EC_OP_NOOP);
	server.core.networks = {"one", "two"};
	for (const ECOpCode opcode : {EC_OP_CONNECT, EC_OP_DISCONNECT}) {
		const CECPacket reply = client.Ask(opcode);
		EXPECT_EQ(reply.GetOpCode(), EC_OP_STRINGS);
		EXPECT_EQ(TextOf(reply), "one");
		// Each line has a tag of its own, in the order in which the core gave them.
		EXPECT_EQ(Names(reply), (std::vector<uint16_t>{EC_TAG_STRING, EC_TAG_STRING}));
	}
}

TEST_F(Requests, ShutDownIsAcceptedOnce)
{
	EXPECT_EQ(client.Ask(EC_OP_SHUTDOWN).GetOpCode(), EC_OP_NOOP);
	// The first request left "exit " among the calls, by which FakeCore reports that it is
	// shutting down. The core is therefore not asked again.
	EXPECT_EQ(TextOf(client.Ask(EC_OP_SHUTDOWN)), "Already shutting down.");
	EXPECT_EQ(server.core.calls, "exit ");
}

TEST_F(Requests, TheConnectionStateShowsTheNetwork)
{
	const auto state = [this] { return client.Ask(EC_OP_GET_CONNSTATE).GetTagByNameSafe(EC_TAG_CONNSTATE); };
	// The state is a set of bits. Neither connecting nor ready gives 0, connecting 0x20 and ready
	// 0x40; a running Kademlia adds 0x10, as a later test shows.
	EXPECT_EQ(state(), CECTag(EC_TAG_CONNSTATE, 0U));
	server.core.i2p.connecting = true;
	EXPECT_EQ(state(), CECTag(EC_TAG_CONNSTATE, 0x20U));
	server.core.i2p.connecting = false;
	server.core.i2p.ready = true;
	// Only the number is compared, because the tag now has our two destinations as children.
	EXPECT_EQ(state().GetInt(), 0x40U);
	EXPECT_EQ(Names(state()), (std::vector<uint16_t>{EC_TAG_OWN_UDP_DEST, EC_TAG_OWN_TCP_DEST}));
}

TEST_F(Requests, TheIPFilterIsRenewedWhenTheUserWantsOrChangesIt)
{
	CIPFilter& filter = *server.network.ipfilter;
	CThreadScheduler::Start();
	unsigned loads = 0;
	server.network.onFilterLoaded = [&loads] { ++loads; };
	filter.Start(wxString::FromUTF8(server.settings.File("")));
	// Runs the event loop until that many loads have been reported in total. Waiting after each
	// step makes sure that the next load belongs to the next request.
	const auto isLoaded = [&](unsigned times) {
		return server.loop.RunUntil([&] { return loads >= times; });
	};
	ASSERT_TRUE(isLoaded(1));
	EXPECT_EQ(client.Ask(EC_OP_IPFILTER_RELOAD).GetOpCode(), EC_OP_NOOP);
	EXPECT_TRUE(isLoaded(2));
	CECEmptyTag security(EC_TAG_PREFS_SECURITY);
	// A new filter level is enough for a third load, without a request to reload.
	security.AddTag(CECTag(EC_TAG_SECURITY_FILTER_LEVEL, 10U));
	Ask(EC_OP_SET_PREFERENCES, security);
	EXPECT_TRUE(isLoaded(3));

	CPreferences::IPFilterURL = "http://usual.i2p/";
	// An empty address means the one from the preferences. The downloads fail, and the logged line
	// shows which address was tried.
	for (const std::string url : {"http://other.i2p/", ""}) {
		EXPECT_EQ(Ask(EC_OP_IPFILTER_UPDATE, CECTag(EC_TAG_STRING, url)).GetOpCode(), EC_OP_NOOP);
		const std::string line =
		    "Failed to download ipfilter.dat from " + (url.empty() ? "http://usual.i2p/" : url);
		EXPECT_TRUE(server.loop.RunUntil([&] { return server.log.Contains(line); })) << line;
	}
	// Downloads and scheduled work end here, before the counter and the server go away.
	CHTTPDownloadThread::StopAll();
	CThreadScheduler::Terminate();
}

TEST_F(Requests, SecureIdentificationBeginsAndEndsWithItsSetting)
{
	// The last step shows that it can be switched on again after it was off.
	for (const bool isWanted : {true, false, true}) {
		CECEmptyTag security(EC_TAG_PREFS_SECURITY);
		security.AddTag(CECTag(EC_TAG_SECURITY_USE_SEC_IDENT, isWanted));
		Ask(EC_OP_SET_PREFERENCES, security);
		EXPECT_EQ(server.transfers.clientcredits->CryptoAvailable(), isWanted);
	}
}

TEST_F(Requests, KademliaIsStartedAndStopped)
{
	// The contact is shown by its first two bytes, the second one first: CD AB becomes "abcd".
	CI2PAddress::Raw contact{0xCD, 0xAB, 1};
	const CECTag dest(EC_TAG_BOOTSTRAP_DEST, CI2PAddress::FromBinary(contact));
	// Switched on, all three requests reach the core. Switched off, starting and bootstrapping are
	// refused before they reach it, but stopping is still passed on, hence the two stops in a row
	// below.
	for (const bool isEnabled : {true, false}) {
		CPreferences::ConnectToKad = isEnabled;
		const ECOpCode answer = isEnabled ? EC_OP_NOOP : EC_OP_FAILED;
		EXPECT_EQ(client.Ask(EC_OP_KAD_START).GetOpCode(), answer);
		EXPECT_EQ(Ask(EC_OP_KAD_BOOTSTRAP_FROM_DEST, dest).GetOpCode(), answer);
		EXPECT_EQ(client.Ask(EC_OP_KAD_STOP).GetOpCode(), EC_OP_NOOP);
	}
	EXPECT_EQ(Ask(EC_OP_KAD_UPDATE_FROM_URL, CECTag(EC_TAG_STRING, "http://a.i2p/")).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(server.core.calls, "start bootstrap abcd stop stop update http://a.i2p/ ");
	// The loop left Kademlia disabled. Even a request that names no settings applies this and
	// stops it.
	Ask(EC_OP_SET_PREFERENCES); // it is switched off there
	EXPECT_TRUE(server.core.calls.ends_with("a.i2p/ stop "));

	const CECPacket nodes = Ask(EC_OP_GET_KAD_NODES, CECTag(EC_TAG_KAD_NODES_FILE, "x"));
	EXPECT_EQ(nodes.GetOpCode(), EC_OP_KAD_NODES);
	EXPECT_EQ(nodes.GetTagByNameSafe(EC_TAG_KAD_NODES_FILE).GetStringData(), "x");
	// Without the name of a file the request fails; with one, the name comes back in the reply.
	EXPECT_EQ(client.Ask(EC_OP_GET_KAD_NODES).GetOpCode(), EC_OP_FAILED);
}

TEST_F(Requests, NodesBeginWithOurselves)
{
	const CECTag file(EC_TAG_KAD_NODES_FILE, "x");
	const auto nodes = [&] {
		const CECPacket reply = Ask(EC_OP_GET_KAD_NODES, file);
		EXPECT_EQ(reply.GetTagByNameSafe(EC_TAG_KAD_NODES_FILE), file);
		return reply.GetTagByNameSafe(EC_TAG_KAD_NODES_TEXT).GetStringDataSTL();
	};
	const CI2PAddress self = CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2, 3, 4});
	server.network.own.datagramDest = self;
	// Our destination is known already, but there are no nodes to tell before Kademlia runs.
	EXPECT_EQ(nodes(), "");
	server.kademlia.Start(std::chrono::hours(500'000));
	EXPECT_EQ(nodes(), self.GetDestinationText() + "\n");
	// Only the bit for Kademlia is set, since FakeCore still reports no connection to I2P.
	EXPECT_EQ(Ask(EC_OP_GET_CONNSTATE).GetTagByNameSafe(EC_TAG_CONNSTATE).GetInt(), 0x10U);
	EXPECT_EQ(Ask(EC_OP_GET_KAD_NODES).GetOpCode(), EC_OP_FAILED);
}

TEST_F(Requests, TheLastLogLineEndsAtTheLastLineFeed)
{
	// One line feed at the end is dropped, then all up to the last remaining one. "A\n\n" becomes
	// "A\n", after which nothing is left, so the last line is empty.
	for (const auto& [log, line] : std::vector<std::pair<std::string, std::string>>{
	         {"A\nB\n", "B"}, {"A\nB", "B"}, {"A", "A"}, {"A\n\n", ""}, {"", ""}}) {
		server.core.log = log;
		const CECPacket reply = client.Ask(EC_OP_GET_LAST_LOG_ENTRY);
		EXPECT_EQ(reply.GetOpCode(), EC_OP_LOG);
		EXPECT_EQ(TextOf(reply), line);
	}
}

TEST_F(Requests, LogsAreReadEmptiedAndExtended)
{
	server.core.log = "A\nB\n";
	server.core.serverLog = "Welcome\n";
	EXPECT_EQ(TextOf(client.Ask(EC_OP_GET_LOG)), "A\nB\n");
	// Both requests read the same log, and the reset of the debug log below empties it.
	EXPECT_EQ(client.Ask(EC_OP_GET_DEBUG_LOG), client.Ask(EC_OP_GET_LOG));
	EXPECT_EQ(TextOf(client.Ask(EC_OP_GET_SERVER_LOG)), "Welcome\n");
	EXPECT_EQ(client.Ask(EC_OP_RESET_DEBUG_LOG).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(client.Ask(EC_OP_RESET_SERVER_LOG).GetOpCode(), EC_OP_NOOP);
	// Joined into one text, so that a single comparison shows both logs to be empty.
	EXPECT_EQ(TextOf(client.Ask(EC_OP_GET_LOG)) + TextOf(client.Ask(EC_OP_GET_SERVER_LOG)), "");

	EXPECT_EQ(Ask(EC_OP_ADD_LOG_LINE, CECTag(EC_TAG_STRING, "from afar")).GetOpCode(), EC_OP_NOOP);
	// A debug line is accepted like any other, but doesn't appear in the log.
	EXPECT_EQ(Ask(EC_OP_ADD_DEBUG_LOG_LINE, CECTag(EC_TAG_STRING, "too much")).GetOpCode(), EC_OP_NOOP);
	EXPECT_TRUE(server.log.Contains("from afar"));
	EXPECT_FALSE(server.log.Contains("too much"));
}

TEST_F(Requests, StatisticsCarryEachLogLineOnce)
{
	std::string log;
	for (int i = 0; i < 450; ++i) {
		log += " line " + std::to_string(i) + "\n";
	}
	// This is the file that the fake core names as its log. The last line has no line feed and
	// isn't told.
	WriteWholeFile(server.settings.File("logfile"), log + " unfinished");
	const auto newLines = [this] {
		return client.Ask(EC_OP_GET_STATISTICS).GetTagByNameSafe(EC_TAG_STATS_LOG_LINES).GetChildren().size();
	};
	// A reply carries at most 200 lines, and the next one goes on after them: 450 lines come as
	// 200, 200 and 50.
	EXPECT_EQ(newLines(), 200U);
	EXPECT_EQ(newLines(), 200U);
	EXPECT_EQ(newLines(), 50U);
	EXPECT_EQ(newLines(), 0U);
	// Reading starts again at the beginning of the file.
	server.listener->ResetLogReaders();
	EXPECT_EQ(newLines(), 200U);
}

TEST_F(Requests, StatisticsFollowTheDetailLevel)
{
	// Told only at full detail, where they come before the summary. The comparisons below include
	// the order of the tags.
	const std::vector<uint16_t> details{EC_TAG_STATS_UP_OVERHEAD, EC_TAG_STATS_DOWN_OVERHEAD,
	    EC_TAG_STATS_BANNED_COUNT, EC_TAG_STATS_TOTAL_SENT_BYTES, EC_TAG_STATS_TOTAL_RECEIVED_BYTES,
	    EC_TAG_STATS_SHARED_FILE_COUNT};
	std::vector<uint16_t> summary{EC_TAG_STATS_UL_SPEED, EC_TAG_STATS_DL_SPEED, EC_TAG_STATS_UL_SPEED_LIMIT,
	    EC_TAG_STATS_DL_SPEED_LIMIT, EC_TAG_STATS_UL_QUEUE_LEN, EC_TAG_STATS_FOUND_SOURCES,
	    EC_TAG_STATS_ED2K_USERS, EC_TAG_STATS_KAD_USERS, EC_TAG_STATS_ED2K_FILES, EC_TAG_STATS_KAD_FILES,
	    EC_TAG_CONNSTATE};
	CPreferences::MaxUpload = 100;

	const CECPacket minimal = client.Ask(CECPacket(EC_OP_GET_STATISTICS, EC_DETAIL_MINIMAL));
	EXPECT_EQ(Names(minimal), summary);
	// The preference counts in units of 1024 bytes: 100 * 1024 = 102400.
	EXPECT_EQ(minimal.GetTagByNameSafe(EC_TAG_STATS_UL_SPEED_LIMIT).GetInt(), 102400U);
	EXPECT_EQ(Names(client.Ask(CECPacket(EC_OP_GET_STATISTICS, EC_DETAIL_UPDATE))),
	    std::vector<uint16_t>{EC_TAG_CONNSTATE});
	summary.insert(summary.begin(), details.begin(), details.end());
	EXPECT_EQ(Names(client.Ask(EC_OP_GET_STATISTICS)), summary);
}

TEST_F(Requests, GraphsGoOnWhereTheyEnded)
{
	// Asks for a number of points, one second apart, that are later than the given time in
	// seconds.
	const auto ask = [this](unsigned points, double last) {
		CECPacket request(EC_OP_GET_STATSGRAPHS);
		request.AddTag(CECTag(EC_TAG_STATSGRAPH_POINTS, points));
		request.AddTag(CECTag(EC_TAG_STATSGRAPH_STEP, 1U));
		request.AddTag(CECTag(EC_TAG_STATSGRAPH_LAST, last, 17));
		return client.Ask(request);
	};
	EXPECT_EQ(TextOf(ask(0, 0)), "No points for graph.");
	server.now = std::chrono::hours(24 * 12);
	for (int second = 0; second < 10; ++second) {
		server.now += std::chrono::seconds(1);
		server.statistics.RecordHistory(0, 0);
	}
	// Ten seconds are on record, but only five points were asked for, at 16 bytes each.
	const CECPacket first = ask(5, 0);
	EXPECT_EQ(first.GetTagByNameSafe(EC_TAG_STATSGRAPH_DATA).GetTagDataLen(), 5U * 16);
	const double last = first.GetTagByNameSafe(EC_TAG_STATSGRAPH_LAST).GetDoubleData();
	// Twelve days are 1,036,800 seconds, and the ten recorded seconds follow.
	EXPECT_EQ(last, 24 * 12 * 3600 + 10);
	// Nothing newer has been recorded, and yet one point comes back.
	EXPECT_EQ(ask(5, last).GetTagByNameSafe(EC_TAG_STATSGRAPH_DATA).GetTagDataLen(), 16U);

	EXPECT_EQ(TextOf(client.Ask(CECPacket(EC_OP_GET_STATSGRAPHS, EC_DETAIL_UPDATE))),
	    "Your client is not configured for this detail level.");
}

TEST_F(Requests, TheTreeComesWithTheVersionAtNormalDetail)
{
	// A request that names no detail level gets the tree alone.
	EXPECT_EQ(Names(client.Ask(EC_OP_GET_STATSTREE)), std::vector<uint16_t>{EC_TAG_STATTREE_NODE});
	EXPECT_EQ(Names(client.Ask(CECPacket(EC_OP_GET_STATSTREE, EC_DETAIL_NORMAL))),
	    (std::vector<uint16_t>{EC_TAG_STATTREE_NODE, EC_TAG_SERVER_VERSION, EC_TAG_GENERAL_NICK}));
}

TEST_F(Requests, ChangedSettingsAreReadBack)
{
	CECTag general = CECEmptyTag(EC_TAG_PREFS_GENERAL);
	general.AddTag(CECTag(EC_TAG_GENERAL_NICK, "Ann"));
	EXPECT_EQ(Ask(EC_OP_SET_PREFERENCES, std::move(general)).GetOpCode(), EC_OP_NOOP);
	const CECPacket reply = Ask(EC_OP_GET_PREFERENCES, CECTag(EC_TAG_SELECT_PREFS, 2U));
	// Settings are told under the same opcode by which they are set.
	EXPECT_EQ(reply.GetOpCode(), EC_OP_SET_PREFERENCES);
	EXPECT_EQ(
	    reply.GetTagByNameSafe(EC_TAG_PREFS_GENERAL).GetTagByNameSafe(EC_TAG_GENERAL_NICK).GetStringData(),
	    "Ann");
}

TEST_F(Requests, WhoeverChangesASettingHearsWhenItCannotBeSaved)
{
	CECTag general = CECEmptyTag(EC_TAG_PREFS_GENERAL);
	general.AddTag(CECTag(EC_TAG_GENERAL_NICK, "Ann"));
	// Writing fails from here to the end of the test. The new name still takes effect in memory,
	// and the reply says that it wasn't saved.
	const FullDisk full(0);
	EXPECT_EQ(TextOf(Ask(EC_OP_SET_PREFERENCES, std::move(general))),
	    "The change holds for now, but it could not be saved. Orvex tries again.");
	EXPECT_EQ(CPreferences::Nick, "Ann");
}

TEST_F(Requests, CategoriesAreCreatedChangedAndRemoved)
{
	CPreferences& prefs = server.settings.Prefs();
	const std::string films = server.settings.File("films");
	// Becomes category 1, because category 0 exists from the start.
	EXPECT_EQ(Ask(EC_OP_CREATE_CATEGORY, Category(0, "Films", films)).GetOpCode(), EC_OP_NOOP);

	// The title is accepted but the directory isn't. The reply is a failure that carries the path
	// still in force, so the client can correct its own copy.
	const CECPacket kept = Ask(EC_OP_UPDATE_CATEGORY, Category(1, "Movies", "/proc/none"));
	EXPECT_EQ(kept.GetOpCode(), EC_OP_FAILED);
	EXPECT_EQ(kept.GetTagByNameSafe(EC_TAG_CATEGORY).GetInt(), 1U);
	EXPECT_EQ(kept.GetTagByNameSafe(EC_TAG_CATEGORY_PATH).GetStringDataSTL(), films);
	EXPECT_EQ(prefs.GetCategory(1).title, "Movies");

	for (const ECOpCode opcode : {EC_OP_CREATE_CATEGORY, EC_OP_UPDATE_CATEGORY}) {
		EXPECT_EQ(TextOf(Ask(opcode, Category(1, "", films))), "A category needs a title.");
	}
	// 257 is 0x101 and would turn into 1 if it were cut to eight bits. Neither request may touch
	// category 1; the count below confirms this for the deletion.
	EXPECT_EQ(TextOf(Ask(EC_OP_UPDATE_CATEGORY, Category(257, "x", films))), "There is no such category.");
	EXPECT_EQ(Ask(EC_OP_DELETE_CATEGORY, CECTag(EC_TAG_CATEGORY, 257U)).GetOpCode(), EC_OP_NOOP);
	// A title in the request states which category is meant. Number 1 is called "Movies" by now,
	// so the deletion is refused.
	CECTag meant(EC_TAG_CATEGORY, 1U);
	meant.AddTag(CECTag(EC_TAG_CATEGORY_TITLE, "Films"));
	EXPECT_EQ(TextOf(Ask(EC_OP_DELETE_CATEGORY, meant)),
	    "The categories have changed: 'Films' is gone, or has another place now. Nothing was done.");
	EXPECT_EQ(prefs.GetCatCount(), 2U);
	EXPECT_EQ(Ask(EC_OP_DELETE_CATEGORY, CECTag(EC_TAG_CATEGORY, 1U)).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(prefs.GetCatCount(), 1U);
}

TEST_F(Requests, ThereAreAtMost256Categories)
{
	// Includes the one that exists from the start. The numbers then run from 0 to 255, the full
	// range of the uint8_t that the core is given when a category is removed.
	while (server.settings.Prefs().GetCatCount() < 256) {
		server.settings.Prefs().AddCat({});
	}
	EXPECT_EQ(TextOf(Ask(EC_OP_CREATE_CATEGORY, Category(0, "x", server.settings.File("x")))),
	    "There are too many categories.");
	EXPECT_EQ(server.settings.Prefs().GetCatCount(), 256U);
}
