/*
 * Drives a CMirror against a daemon that runs as a program of its own, with a Router and, where
 * needed, fake servers, a second window or a second daemon. A test gives a command through one of
 * the mirror's lists and then calls WaitUntil, which keeps asking for news and running the event
 * loop until the mirror shows the effect. Nothing arrives outside that loop, so a result can't be
 * expected right after its command. The mirror shows what the daemon reports, which makes each
 * wait a check of the whole way there and back.
 */
#include "RealDaemon.h"
#include "WindowConfig.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "daemon/servers/FoundFile.h"

namespace {

// The members are built in the order in which they need each other: the folder before the
// configuration, and the settings, loop and router before the daemon that uses all three. They go
// in reverse, so the daemon ends before its router.
class RealDaemonTest : public testing::Test {
protected:
	/// The only object of a list, as it is now.
	template <typename T>
	static const T& Only(const CRemoteContainer<T>& list)
	{
		// A gtest ASSERT can't leave a function that returns a value, so a wrong count throws,
		// which fails the test as well.
		if (list.GetCount() != 1) {
			throw std::runtime_error(std::to_string(list.GetCount()) + " objects instead of one");
		}
		return *list.Find(list.GetIds().front());
	}
	// The cast throws if the only file is a plain shared one, so this also checks that the file is
	// still a download.
	const CPartFile& OnlyDownload() { return dynamic_cast<const CPartFile&>(Only(mirror.knownfiles)); }

	const Values settings{{"Pelda/ConnectToED2K", "1"}, {"Pelda/NewVersionCheck", "0"}};
	TempDir home;
	const WindowConfig config{home};
	EventLoop loop;
	Router router{0, FAST_MANNERS};
	RealDaemon daemon{loop, router, settings};
	CMirror& mirror = daemon.mirror;
};

// The third field is the size in bytes, which the first test expects to find again in the mirror.
const char* const LINK = "ed2k://|file|film.avi|12345678|0123456789ABCDEF0123456789ABCDEF|/";

TEST_F(RealDaemonTest, DoesWithADownloadWhatTheUserWants)
{
	CDownQueueRem& queue = mirror.downloadqueue;
	queue.AddLink(LINK);
	daemon.WaitUntil("The download", [&] { return mirror.knownfiles.GetCount() == 1; });
	EXPECT_EQ(OnlyDownload().size, 12'345'678U);
	// Nothing is downloaded yet, so the gaps add up to the whole size.
	EXPECT_EQ(OnlyDownload().gaps.GetGapSize(), 12'345'678U);
	// The name of the part file may come later than the download itself, so it gets a wait of its
	// own.
	daemon.WaitUntil("Its files", [&] { return OnlyDownload().GetPartMetName() == "001.part.met"; });

	for (const auto& [command, text] : std::vector<std::pair<ECOpCode, const char*>>{
	         {EC_OP_PARTFILE_PAUSE, "Paused"},
	         {EC_OP_PARTFILE_RESUME, "Waiting"},
	         {EC_OP_PARTFILE_STOP, "Stopped"},
	     }) {
		queue.SendFileCommand(OnlyDownload(), command);
		// Each state is awaited before the next command. Otherwise a state could be passed over
		// between two updates and its wait would run out.
		daemon.WaitUntil(text, [&] { return OnlyDownload().GetStatusText() == text; });
	}
	// The automatic priority shows as a flag, a fixed one as a text, so the two waits look at
	// different fields.
	queue.SetFilePrio(OnlyDownload(), PRIORITY_AUTO);
	daemon.WaitUntil("The automatic priority", [&] { return OnlyDownload().isAutoDownPriority; });
	queue.SetFilePrio(OnlyDownload(), PRIORITY_HIGH);
	daemon.WaitUntil("High", [&] { return OnlyDownload().GetDownPriorityText() == "High"; });
	queue.SendFileCommand(OnlyDownload(), EC_OP_PARTFILE_TOGGLE_A4AF_AUTO);
	daemon.WaitUntil("The automatic swap", [&] { return OnlyDownload().isA4AFAuto; });
	mirror.sharedfiles.RenameFile(OnlyDownload(), "Film.avi");
	daemon.WaitUntil("The new name", [&] { return OnlyDownload().name == "Film.avi"; });

	queue.SendFileCommand(OnlyDownload(), EC_OP_PARTFILE_DELETE);
	daemon.WaitUntil("The end of it", [&] { return mirror.knownfiles.GetCount() == 0; });
}

TEST_F(RealDaemonTest, DoesWithASharedFileWhatTheUserWants)
{
	std::filesystem::create_directory(daemon.File("Incoming"));
	WriteWholeFile(daemon.File("Incoming/a.txt"), "Hello");
	// The file was written without the daemon's doing, so it is asked to look through its folders
	// again.
	mirror.sharedfiles.Reload();
	daemon.WaitUntil("The file", [&] { return mirror.knownfiles.GetCount() == 1; });
	// Only is called afresh at each use instead of keeping its reference, so that a test looks at
	// the object that is in the list now.
	EXPECT_EQ(Only(mirror.knownfiles).place, daemon.File("Incoming"));

	mirror.sharedfiles.SetFilePrio(Only(mirror.knownfiles), PRIORITY_RELEASE);
	daemon.WaitUntil("Release", [&] { return Only(mirror.knownfiles).GetUpPriorityText() == "Release"; });
	mirror.sharedfiles.SetCommentAndRating(Only(mirror.knownfiles), "fine", 4);
	daemon.WaitUntil("The comment",
	    [&] { return Only(mirror.knownfiles).comment == "fine" && Only(mirror.knownfiles).rating == 4; });
	mirror.sharedfiles.RenameFile(Only(mirror.knownfiles), "b.txt");
	daemon.WaitUntil("The new name", [&] { return Only(mirror.knownfiles).name == "b.txt"; });
	// Checked without a wait: the daemon has to rename the file on disk before it reports the new
	// name.
	EXPECT_TRUE(std::filesystem::exists(daemon.File("Incoming/b.txt")));
}

TEST_F(RealDaemonTest, JoinsAndLeavesTheNetworks)
{
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	// A reference, not a copy: the waits below see each change that the updates make to it.
	const ConnectionState& state = mirror.serverconnect.GetState();
	daemon.WaitUntil("I2P", [&] { return state.isI2PReady; });
	EXPECT_TRUE(state.udpDest.IsValid() && state.tcpDest.IsValid());

	mirror.serverlist.AddServer(good.GetDestination(), "");
	daemon.WaitUntil("The server", [&] { return mirror.serverlist.GetCount() == 1; });
	EXPECT_FALSE(Only(mirror.serverlist).name.empty());
	mirror.serverlist.SetStaticServer(Only(mirror.serverlist), true);
	mirror.serverlist.SetServerPrio(Only(mirror.serverlist), CServer::HIGH);
	// Two commands were sent and their effects may arrive in separate updates, so the wait asks
	// for both.
	daemon.WaitUntil("Its priority", [&] {
		return Only(mirror.serverlist).isStatic && Only(mirror.serverlist).priority == CServer::HIGH;
	});
	mirror.serverconnect.ConnectToServer(Only(mirror.serverlist));
	daemon.WaitUntil("The connection", [&] { return state.isED2KConnected && state.clientId == 7; });
	// The state names the server by its id in the list; 0, awaited below, means that there is
	// none.
	EXPECT_EQ(state.currentServer, Only(mirror.serverlist).id);
	mirror.serverconnect.DisconnectED2K();
	daemon.WaitUntil("The end of it", [&] { return !state.isED2KConnected && state.currentServer == 0; });
	mirror.serverlist.RemoveServer(Only(mirror.serverlist));
	daemon.WaitUntil("No server", [&] { return mirror.serverlist.GetCount() == 0; });

	mirror.kademlia.StartKad();
	daemon.WaitUntil("Kad", [&] { return state.isKadRunning; });
	mirror.kademlia.ExportKadNodes(CPath(daemon.File("nodes.txt")));
	std::vector<CI2PAddress> nodes;
	// The export has no wait of its own. The nodes are requested after it, so the file must be
	// written by the time they arrive.
	mirror.kademlia.RequestNodes([&](const std::vector<CI2PAddress>& known) { nodes = known; });
	daemon.WaitUntil("The nodes", [&] { return !nodes.empty(); });
	// No other node has been introduced, so the daemon knows just itself, and the exported file is
	// one line with its own destination.
	EXPECT_EQ(nodes.front(), state.udpDest);
	EXPECT_EQ(ReadWholeFile(daemon.File("nodes.txt")), state.udpDest.GetDestinationText() + "\n");
	mirror.kademlia.StopKad();
	daemon.WaitUntil("No Kad", [&] { return !state.isKadRunning; });

	// Unlike DisconnectED2K above, this gives up I2P as a whole, and the destination becomes
	// invalid with it.
	mirror.serverconnect.Disconnect();
	daemon.WaitUntil("No I2P", [&] { return !state.isI2PReady && !state.udpDest.IsValid(); });
	mirror.serverconnect.Connect();
	daemon.WaitUntil("I2P again", [&] { return state.isI2PReady; });
}

TEST_F(RealDaemonTest, GraphsThatAreFollowedGrowAsFastAsTimePasses)
{
	constexpr std::chrono::seconds STEP{3};
	// Returns the total known so far; the answer to the request just sent shows up in a later
	// round.
	const auto ask = [&](CMirror& window) {
		window.statistics.RequestHistory(STEP);
		return window.statistics.GetHistory().total;
	};
	daemon.WaitUntil("Some points", [&] { return ask(mirror) >= 8; });
	WindowMirror other(loop, daemon.port); // gets all at once
	// The first window has collected its points bit by bit, the second gets them in one go, and
	// both must arrive at the same total.
	daemon.WaitUntil("The same for both", [&] {
		const uint64_t all = ask(other.mirror);
		const uint64_t followed = ask(mirror);
		// A new point may fall between the two answers, so a difference of one is allowed: 8 and 9
		// pass, 8 and 10 don't. Adding on both sides avoids a subtraction that would wrap below
		// zero.
		return all >= 8 && followed <= all + 1 && all <= followed + 1;
	});
}

TEST_F(RealDaemonTest, KeepsTheUsersFriends)
{
	// The destination and the hash are made up. They only have to come back from the daemon
	// unchanged.
	const CI2PAddress dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1});
	CMD4Hash hash;
	hash[0] = 7;
	mirror.friendlist.AddFriend(hash, dest, "Ann");
	daemon.WaitUntil("The friend", [&] { return mirror.friendlist.GetCount() == 1; });
	EXPECT_EQ(Only(mirror.friendlist).name, "Ann");
	EXPECT_EQ(Only(mirror.friendlist).dest, dest);
	mirror.friendlist.RemoveFriend(Only(mirror.friendlist));
	daemon.WaitUntil("Nobody", [&] { return mirror.friendlist.GetCount() == 0; });
}

TEST_F(RealDaemonTest, SaysWhyThereIsNoSearch)
{
	wxString reason;
	// No server has been added in this test, so a search on the local server has nobody to ask,
	// and the callback must get the reason.
	mirror.searchlist.StartNewSearch(
	    1, LocalSearch, {.text = "film"}, [&](const wxString& refusal) { reason = refusal; });
	daemon.WaitUntil("The reason", [&] { return !reason.empty(); });
	EXPECT_TRUE(reason.Contains("can't be done"));
}

TEST_F(RealDaemonTest, HasOneSearchForAllWindows)
{
	FakeServer server(router.GetPort(), "server", FakeServer::Good());
	daemon.WaitUntil("I2P", [&] { return mirror.serverconnect.GetState().isI2PReady; });
	mirror.serverlist.AddServer(server.GetDestination(), "");
	daemon.WaitUntil("The server", [&] { return mirror.serverlist.GetCount() == 1; });
	mirror.serverconnect.ConnectToServer(Only(mirror.serverlist));
	daemon.WaitUntil("The connection", [&] { return mirror.serverconnect.GetState().isED2KConnected; });

	CSearchListRem& searches = mirror.searchlist;
	const auto ignore = [](const wxString& /*refusal*/) {};
	searches.StartNewSearch(1, LocalSearch, {.text = "film"}, ignore);
	// The result is sent only once the search is known to run, so that it belongs to this search.
	daemon.WaitUntil("The search", [&] { return searches.GetProgress().isRunning; });
	server.Send(Found("film.avi"));
	daemon.WaitUntil("Its end",
	    [&] { return !searches.GetProgress().isRunning && searches.GetSearchResults(1).GetCount() == 1; });

	WindowMirror other(loop, daemon.port);
	// Both windows use the number 1 for their search. The first must notice that the daemon's
	// search is no longer its own, with 0 as the current one, and still keep the results it has.
	other.mirror.searchlist.StartNewSearch(1, LocalSearch, {.text = "song"}, ignore);
	daemon.WaitUntil("The other search", [&] { return searches.GetCurrentSearch() == 0; });
	EXPECT_EQ(Only(searches.GetSearchResults(1)).name, "film.avi");
}

/// The lines of the daemon's log that a window gets.
class LogLines : public CObserver<MirrorChanges> {
public:
	[[nodiscard]] bool Contain(const char* text) const { return m_text.Contains(text); }

private:
	void ReceiveNotification(CObservable<MirrorChanges>* /*mirror*/, const MirrorChanges& changes) override
	{
		// The lines are joined without a break and kept for the whole test. Contain therefore
		// finds old lines too, and a text to wait for must not have occurred before.
		for (const wxString& line : changes.log) {
			m_text += line;
		}
	}

	wxString m_text;
};

TEST_F(RealDaemonTest, SaysOnceWhyItRefusesALink)
{
	LogLines lines;
	mirror.AddObserver(&lines);
	const char* const links[] = {
	    "ed2k://|file|a|12x|0123|/", "http://a/", "last"}; // then the others are done
	const char* const reasons[] = {"Invalid file size 0", "Unknown protocol of link: http", "of link: last"};
	for (std::size_t i = 0; i < std::size(links); ++i) {
		mirror.downloadqueue.AddLink(links[i]);
		daemon.WaitUntil(reasons[i], [&] { return lines.Contain(reasons[i]); });
	}
	// A burst of refusals must not cost the window its later lines: the last link of the burst and
	// one sent after it both have to show up.
	for (int i = 0; i < 300; ++i) {
		mirror.downloadqueue.AddLink("many" + std::to_string(i));
	}
	for (const char* const link : {"many299", "end"}) {
		mirror.downloadqueue.AddLink(link);
		daemon.WaitUntil(link, [&] { return lines.Contain((std::string("of link: ") + link).c_str()); });
	}
	// The daemon's own reason is enough. The window must not add this general message to its log.
	EXPECT_FALSE(daemon.log.Contains("Invalid link or already on list."));
}

TEST_F(RealDaemonTest, FetchesListsFromTheWebAndLogsHowItWent)
{
	LogLines lines;
	mirror.AddObserver(&lines);
	// All three are started before the first wait. The waits look for the address alone, so a line
	// about a failed fetch will do as well as one about success.
	mirror.ipfilter.Update("http://a.i2p/filter");
	mirror.serverlist.UpdateServerMetFromURL("http://a.i2p/servers");
	mirror.kademlia.UpdateNodesFromURL("http://a.i2p/nodes");
	for (const char* const list : {"a.i2p/filter", "a.i2p/servers", "a.i2p/nodes"}) {
		daemon.WaitUntil(list, [&] { return lines.Contain(list); });
	}
	mirror.ResetLog();
	// Reads the file on disk, since the reset has to reach the daemon's log and not just what the
	// window shows.
	daemon.WaitUntil("An empty log",
	    [&] { return ReadWholeFile(daemon.File("logfile")).find("a.i2p") == std::string::npos; });
}

TEST_F(RealDaemonTest, TellsItsStatistics)
{
	mirror.statistics.RequestTree();
	// One request is enough for the tree. WaitUntil doesn't ask for graphs by itself, so the next
	// wait requests them in its condition.
	daemon.WaitUntil("The tree", [&] { return mirror.statistics.GetTree().HasChildren(); });
	EXPECT_TRUE(mirror.statistics.GetTree().children.front().label.StartsWith("Uptime: "));
	daemon.WaitUntil("The graphs", [&] {
		mirror.statistics.RequestHistory(std::chrono::seconds(1));
		return mirror.statistics.GetHistory().points.size() > 2;
	});
}

TEST_F(RealDaemonTest, ShowsBothSidesOfADownloadThatASearchHasFound)
{
	RealDaemon other(loop, router, settings);
	std::filesystem::create_directory(other.File("Incoming"));
	// Nine million bytes fit into a single ed2k part of 9728000 bytes, so part 0 is the whole
	// file.
	WriteWholeFile(other.File("Incoming/summer film.avi"), std::string(9'000'000, 'x'));
	other.mirror.sharedfiles.Reload();
	const ConnectionState& state = mirror.serverconnect.GetState();
	const ConnectionState& otherState = other.mirror.serverconnect.GetState();
	other.WaitUntil("I2P", [&] { return otherState.isI2PReady && otherState.isKadRunning; });
	daemon.WaitUntil("I2P", [&] { return state.isI2PReady && state.isKadRunning; });
	// The two daemons don't know each other yet; this one joins Kad through the other's
	// destination.
	mirror.kademlia.BootstrapKad(otherState.udpDest);
	daemon.WaitUntil("Kad", [&] { return state.isKadConnected; });
	const StatisticsValues& statistics = mirror.statistics.GetValues();
	// This daemon has to hold the source and both words of the name, "summer" and "film", before
	// the search. Started earlier, the search could end without a result.
	daemon.WaitUntil("The other's file and its words in Kad",
	    [&] { return statistics.kadIndexedSources > 0 && statistics.kadIndexedKeywords >= 2; });

	CSearchListRem& searches = mirror.searchlist;
	searches.StartNewSearch(1, KadSearch, {.text = "summer"}, [](const wxString& /*refusal*/) {});
	daemon.WaitUntil("The result", [&] { return searches.GetSearchResults(1).GetCount() == 1; });
	// At this rate the file takes about nine seconds, long enough for both windows to see the
	// transfer while it runs.
	router.SetFaults({.bytesPerSecond = 1'000'000});
	mirror.downloadqueue.AddSearchResult(1, Only(searches.GetSearchResults(1)));
	daemon.WaitUntil("The source", [&] {
		return mirror.clientlist.GetCount() == 1 && Only(mirror.clientlist).downloadState == DS_DOWNLOADING;
	});
	// Ids are compared within one mirror: the source points to this window's download, and further
	// down the peer points to the other window's shared file.
	EXPECT_EQ(Only(mirror.clientlist).requestFile, OnlyDownload().id);
	EXPECT_TRUE(Only(mirror.clientlist).parts.Has(0));
	EXPECT_EQ(Only(searches.GetSearchResults(1)).status, FoundFileState::Downloading);
	other.WaitUntil("The peer", [&] {
		return other.mirror.clientlist.GetCount() == 1 &&
		       Only(other.mirror.clientlist).uploadState == US_UPLOADING;
	});
	const CUpDownClient& peer = Only(other.mirror.clientlist);
	EXPECT_EQ(peer.uploadFile, Only(other.mirror.knownfiles).id);
	other.mirror.friendlist.AddFriend(peer);
	other.WaitUntil("The friend", [&] { return other.mirror.friendlist.FindByClient(peer.id) != nullptr; });
	other.mirror.friendlist.SetFriendSlot(Only(other.mirror.friendlist), true);
	// The slot is given to the friend but awaited on the client, so the daemon must have linked
	// the two.
	other.WaitUntil("His slot", [&] { return Only(other.mirror.clientlist).hasFriendSlot; });

	// Lifts the limit, since the states that needed a slow transfer have been seen.
	router.SetFaults({});
	daemon.WaitUntil("The whole file", [&] { return !OnlyDownload().IsPartFile(); });
	// Copied, because clearing replaces the download with a plain known file, for which
	// OnlyDownload would throw. A complete download remains a CPartFile until then, so IsPartFile
	// turns false before IsCPartFile does.
	const CMD4Hash hash = OnlyDownload().hash;
	mirror.downloadqueue.ClearCompletedDownloads({OnlyDownload().id});
	daemon.WaitUntil("No download", [&] { return !Only(mirror.knownfiles).IsCPartFile(); });
	EXPECT_EQ(Only(mirror.knownfiles).hash, hash);
	EXPECT_EQ(Only(mirror.knownfiles).place, daemon.File("Incoming"));
}

} // namespace
