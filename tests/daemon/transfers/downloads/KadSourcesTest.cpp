/*
 * Checks when a download is searched for in Kad and how much of its room for sources the different
 * origins may take, all in a simulated network. The fixture puts one node with its servers and
 * transfers into that network and adds one download by its link. The tests then name sources, set
 * their states by hand and drive time themselves, by running the network or by handing a later
 * time to Process. Lookups are recognised by their log line, so the log category has to be enabled
 * and the capture begun before the step that may start one.
 */
#include <gtest/gtest.h>

#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/downloads/SharedContent.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/MemFile.h"
#include "data/NamedSource.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "libs/common/Format.h"
#include "prefs/Settings.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"

using namespace std::chrono_literals;

/// Somebody looks for a file in Kad.
class KadSources : public testing::Test {
protected:
	KadSources()
	{
		CPreferences::IpFilterClients = false; // there is no list here
		// This comes before AddLink, so that the directory is set when the download is made.
		CPreferences::TempDir = CPath(dir);
		kad.Build(20);
		EXPECT_TRUE(transfers.downloadqueue->AddLink(content.Link()));
	}
	// There is no check for null, so this works only while the download is in the queue.
	[[nodiscard]] CPartFile& GetFile() { return *transfers.downloadqueue->GetFileByID(content.hash); }
	/// How often he looks for it.
	/// @param meanwhile happens after each step
	std::ptrdiff_t CountSearches(
	    std::chrono::seconds duration, const std::function<void()>& meanwhile = [] {},
	    std::chrono::seconds step = 5s)
	{
		// Both objects live for this call only, so lookups from before it are not counted.
		const EnabledCategory searches(LogCategory::KadSearch);
		const CapturedLog log;
		for (std::chrono::seconds passed = 0s; passed < duration; passed += step) {
			meanwhile();
			// Start is called in every step, and it decides by itself whether a lookup really
			// begins. 15min in steps of 5s are 180 calls, and the count is how many of them led to
			// a log line.
			transfers.downloadqueue->kadSearches.Start(GetFile(), kad.now);
			kad.Run(step);
		}
		return std::ranges::count_if(log.Lines(),
		    [](const std::string& line) { return line.find("Kad lookup started") != line.npos; });
	}
	/// It makes the files of the download.
	void WaitForDisk()
	{
		EventLoop loop;
		CThreadScheduler::Start();
		// The condition drives the work that it waits for: the queue is processed each time the
		// loop evaluates it, until the file can take data. The scheduler runs only within this
		// method.
		EXPECT_TRUE(loop.RunUntil([this] {
			transfers.downloadqueue->Process(transfers.Now());
			return GetFile().IsReadyForData();
		}));
		CThreadScheduler::Terminate();
	}

	// The order of the members matters: the servers need the node and the directory, and the
	// transfers need the servers. They are destroyed the other way round.
	TestNetwork kad;
	Settings settings;
	const wxString dir = wxString::FromUTF8(settings.File(""));
	TestNode& node = kad.Add();
	Servers servers{node.network, node.kad, dir};
	CTransfers transfers{servers, settings.Prefs(), dir};
	const SharedContent content{9'000'000};
};

TEST_F(KadSources, ADownloadWithoutSourcesIsSearchedForAgainSoon)
{
	EXPECT_GE(CountSearches(15min), 3);
}

TEST_F(KadSources, ALiarDoesNotMakeOneUnreachableByNamingHimFirstWithAFalseUserHash)
{
	// Both calls name the same destination, so there is one source, and the hash returned is the
	// one that he has after this naming.
	const auto name = [this](uint8_t userHash) {
		const NamedSource source{.dest = DestOf(5), .userHash = FileHashOf(userHash)};
		transfers.downloadqueue->AddSources(GetFile(), {&source, 1}, SourceOrigin::Kad);
		return (*GetFile().GetSources().begin())->GetUserHash();
	};
	// If the first hash simply stayed, this would remain 0; if the newer one won half of the time,
	// it would be about 50. The limit of 20 leaves room for chance.
	unsigned right = 0;
	for (int search = 0; search < 100; ++search) {
		(void)name(1);
		right += name(2) == FileHashOf(2) ? 1 : 0;
	}
	EXPECT_GT(right, 20);
}

TEST_F(KadSources, WhoHasTheFileForAnHourIsNotMissedBecauseOfSomebodyWhoHasNothing)
{
	const NamedSource source{.dest = DestOf(5)};
	transfers.downloadqueue->AddSources(GetFile(), {&source, 1}, SourceOrigin::Kad);
	ASSERT_EQ(GetFile().GetSourceCount(), 1U);
	// The result is dropped on purpose: the frequent searches at the beginning shall not count in
	// the next three hours.
	CountSearches(3h);
	EXPECT_GE(CountSearches(3h), 5);
	// An empty status means that he has all parts. Until it arrives he is a source of whom nothing
	// is known, and searches go on at least five times in three hours.
	PartStatus all;
	(*GetFile().GetSources().begin())->Download().ProcessFileStatus(content.hash, all, true);
	EXPECT_LE(CountSearches(3h), 3) << "now he has something";
}

TEST_F(KadSources, WhoHasTheFileForAnHourIsNotMissedBecauseOfSomebodyWhoGivesNextToNothing)
{
	const NamedSource source{.dest = DestOf(5)};
	transfers.downloadqueue->AddSources(GetFile(), {&source, 1}, SourceOrigin::Kad);
	DownloadSide& download = (*GetFile().GetSources().begin())->Download();
	download.ProcessFileStatus(content.hash, {}, true);
	download.SetDownloadState(DS_ONQUEUE);
	// Twelve hours pass uncounted after each change of his state, so that what is measured is the
	// lasting rate and not the transition.
	CountSearches(12h);
	EXPECT_GE(CountSearches(6h), 5);
	download.SetDownloadState(DS_DOWNLOADING);
	CountSearches(12h);
	EXPECT_GE(CountSearches(6h), 5) << "he only drips";
	// Data can be handed over only when the files on the disk are ready.
	WaitForDisk();
	const std::vector<uint8_t> bytes(10'240);
	uint64_t start = 1; // from there nobody wants anything
	// One packet in a slot of its own: he goes back to the queue, gives a slot and sends 10,240
	// bytes. While start is 1 it stays there, and the same range comes again and again. From 0 it
	// moves on: 0, 10,240, 20,480 and so forth.
	const auto give = [&] {
		download.SetDownloadState(DS_ONQUEUE);
		download.OnSlot();
		download.OnFileData(PlainData{.file = content.hash, .start = start, .bytes = bytes});
		GetFile().Process(transfers.Now(), false);
		start += start == 1 ? 0 : bytes.size();
	};
	CountSearches(8h, give, 1min);
	EXPECT_GE(CountSearches(6h, give, 1min), 5) << "it is of no use";
	// From here on the bytes are new ones. 8h and 6h in steps of a minute are 840 packets, or
	// 8,601,600 bytes, which is less than the 9,000,000 of the file, so the download doesn't run
	// complete during the count.
	start = 0;
	CountSearches(8h, give, 1min);
	EXPECT_LE(CountSearches(6h, give, 1min), 2) << "now he gives something";
}

TEST_F(KadSources, OfVeryManyDownloadsEachHasItsTurn)
{
	constexpr unsigned COUNT = 150;
	std::vector<CPartFile*> files;
	for (unsigned i = 1; i <= COUNT; ++i) {
		// 32 hexadecimal digits make a valid hash, and counting from 1 avoids one that is all
		// zeros.
		const wxString hash = CFormat("%032X") % i;
		EXPECT_TRUE(transfers.downloadqueue->AddLink("ed2k://|file|" + hash + ".avi|1000|" + hash + "|/"));
		CMD4Hash id;
		EXPECT_TRUE(id.Decode(hash));
		files.push_back(transfers.downloadqueue->GetFileByID(id));
	}
	const EnabledCategory searches(LogCategory::KadSearch);
	const CapturedLog log;
	// 3600 steps for 150 files leave 24 seconds for each on average. The files are offered in the
	// same order every time, so a choice that favoured the first ones would leave the last without
	// a search.
	for (std::chrono::seconds passed = 0s; passed < 1h; passed += 1s) {
		for (CPartFile* file : files) {
			transfers.downloadqueue->kadSearches.Start(*file, kad.now);
		}
		kad.Run(1s);
	}
	std::set<std::string> searched;
	for (const std::string& line : log.Lines()) {
		if (const auto name = line.find("Kad lookup started"); name != line.npos) {
			// The text before the message is cut off, and the set keeps equal lines once. What is
			// left differs by file, so repeated lookups for one file don't raise the number.
			searched.insert(line.substr(name));
		}
	}
	EXPECT_EQ(searched.size(), COUNT);
}

// The source has the whole file, so searches would be rare. The lookup made while the node is cut
// off doesn't count as done: another one follows within ten minutes of its return, and after that
// one there is quiet for 40 minutes.
TEST_F(KadSources, ASearchOverADeadLineIsRepeatedSoon)
{
	const NamedSource source{.dest = DestOf(5)};
	transfers.downloadqueue->AddSources(GetFile(), {&source, 1}, SourceOrigin::Kad);
	(*GetFile().GetSources().begin())->Download().ProcessFileStatus(content.hash, {}, true);
	node.isCutOff = true;
	EXPECT_EQ(CountSearches(4min), 1);
	node.isCutOff = false;
	EXPECT_EQ(CountSearches(10min), 1);
	EXPECT_EQ(CountSearches(40min), 0);
}

TEST_F(KadSources, PeersWhoNameVeryManyLeaveRoomForThoseWhomOthersName)
{
	CPreferences::MaxSourcesPerFile = 20;
	std::vector<NamedSource> named;
	for (uint32_t i = 100; i < 130; ++i) {
		named.push_back({.dest = DestOf(i)});
	}
	for (int peer = 0; peer < 10; ++peer) {
		transfers.downloadqueue->AddSources(GetFile(), named, SourceOrigin::SourceExchange);
	}
	// 30 different sources are named ten times over, but this origin gets only half of the 20
	// places. The same names coming from Kad then fill the other half.
	EXPECT_EQ(GetFile().GetSourceCount(), 10U);
	transfers.downloadqueue->AddSources(GetFile(), named, SourceOrigin::Kad);
	EXPECT_EQ(GetFile().GetSourceCount(), 20U);
}

TEST_F(KadSources, ServersThatNameMoreAndMoreLeaveHalfOfTheRoomToOthers)
{
	CPreferences::MaxSourcesPerFile = 20;
	// Two origins take turns with different destinations, 100 to 199 and 200 to 299. They share
	// one half: 10 sources in all, not 10 for each.
	for (uint32_t i = 100; i < 200; ++i) { // as results of the search, and later
		const NamedSource source{.dest = DestOf(i)};
		transfers.downloadqueue->AddSources(GetFile(), {&source, 1}, SourceOrigin::SearchResult);
		const NamedSource later{.dest = DestOf(i + 100)};
		transfers.OnSourcesFound(GetFile().GetFileHash(), {&later, 1}, DestOf(1));
	}
	EXPECT_EQ(GetFile().GetSourceCount(), 10U);
}

TEST_F(KadSources, ADownloadThatGetsNothingIsSearchedForHoweverManySayThatTheyHaveIt)
{
	std::vector<NamedSource> named;
	for (uint32_t i = 100; i < 160; ++i) {
		named.push_back({.dest = DestOf(i)});
	}
	transfers.downloadqueue->AddSources(GetFile(), named, SourceOrigin::Kad);
	for (const CClientRef& source : GetFile().GetSources()) {
		source->Download().ProcessFileStatus(content.hash, {}, true);
		source->Download().SetDownloadState(DS_ONQUEUE);
	}
	(*GetFile().GetSources().begin())->Download().SetDownloadState(DS_DOWNLOADING); // and nothing comes
	const EnabledCategory searches(LogCategory::KadSearch);
	const CapturedLog log;
	// Here the file has to start the lookup by itself in Process; nobody calls Start for it.
	GetFile().Process(kad.now, true);
	EXPECT_TRUE(log.Contains("Kad lookup started"));
}

TEST_F(KadSources, ASourceWhoDripsAndInventsOthersKeepsUsFromNoSearch)
{
	std::vector<NamedSource> named;
	for (uint32_t i = 100; i < 220; ++i) {
		named.push_back({.dest = DestOf(i)});
	}
	transfers.downloadqueue->AddSources(GetFile(), named, SourceOrigin::SourceExchange);
	(*GetFile().GetSources().begin())->Download().SetDownloadState(DS_DOWNLOADING);
	const EnabledCategory searches(LogCategory::KadSearch);
	const CapturedLog log;
	GetFile().Process(kad.now, true);
	// This makes sure that the invented sources really got in; otherwise the lookup would prove
	// nothing.
	EXPECT_GT(GetFile().GetSourceCount(), 50U);
	EXPECT_TRUE(log.Contains("Kad lookup started"));
}

TEST_F(KadSources, ThoseWhoSendNothingMakeRoomForOthersAfterHoursAlsoWhenTheyGiveSlots)
{
	CPreferences::MaxSourcesPerFile = 20;
	kad.now += 5h;
	const std::chrono::milliseconds start = transfers.Now();
	const auto add = [&](uint32_t number) {
		const NamedSource named{.dest = DestOf(number)};
		// AddSources returns how many it has added, so 1 means that there was room for him.
		return transfers.downloadqueue->AddSources(GetFile(), {&named, 1}, SourceOrigin::Kad) == 1;
	};
	for (uint32_t i = 100; i < 120; ++i) {
		EXPECT_TRUE(add(i));
	}
	// After 2h all twenty keep their places and number 200 is refused; after 4h he gets in. In
	// between one source is set to downloading without sending a byte, which doesn't save the
	// places.
	for (const std::chrono::hours time : {2h, 4h}) {
		for (const CClientRef& source : GetFile().GetSources()) {
			source->Download().SetDownloadState(DS_ONQUEUE);
		}
		GetFile().Process(start + time, true);
		EXPECT_EQ(add(200), time > 3h);
		kad.now = start + time;
		(*GetFile().GetSources().begin())->Download().SetDownloadState(DS_DOWNLOADING);
	}
}

TEST_F(KadSources, WhoHasUsWaitForHoursMayKeepHisPlaceThoughOthersCome)
{
	CPreferences::MaxSourcesPerFile = 20;
	uint32_t number = 100;
	const auto fill = [&] {
		// This ends only because the sources named here are accepted as long as there is room. The
		// number goes on counting between calls, so a dropped source doesn't come back under his
		// old destination.
		for (; GetFile().GetSourceCount() < 20; ++number) {
			const NamedSource named{.dest = DestOf(number)};
			transfers.downloadqueue->AddSources(GetFile(), {&named, 1}, SourceOrigin::Kad);
		}
		for (const CClientRef& source : GetFile().GetSources()) {
			source->Download().SetDownloadState(DS_ONQUEUE);
		}
	};
	fill();
	const std::set<CClientRef> first = GetFile().GetSources();
	// 20 rounds, and each drops exactly one source, whom fill replaces. If the oldest had to go
	// first, none of the first twenty would be left at the end.
	for (std::chrono::minutes time = 4h; time < 4h + 40min; time += 2min) {
		GetFile().Process(kad.now + time, true);
		EXPECT_EQ(GetFile().GetSourceCount(), 19U);
		fill();
	}
	EXPECT_TRUE(std::ranges::any_of(
	    first, [this](const CClientRef& source) { return GetFile().GetSources().contains(source); }));
}

TEST_F(KadSources, AFullQueueMakesRoomForThoseWhomPeersName)
{
	CPreferences::MaxSourcesPerFile = 20;
	uint32_t number = 100;
	const auto add = [&] {
		const NamedSource named{.dest = DestOf(number++)};
		return transfers.downloadqueue->AddSources(GetFile(), {&named, 1}, SourceOrigin::SourceExchange) == 1;
	};
	// The loop ends with the first refusal. Before that, all sources are marked again as having
	// the file but a full queue, the newest included, and so 16 get in, where sources of this
	// origin without such marks stop at 10.
	while (add()) {
		for (const CClientRef& source : GetFile().GetSources()) {
			source->Download().ProcessFileStatus(content.hash, {}, true);
			source->Download().SetDownloadState(DS_ONQUEUE);
			source->Download().SetRemoteQueueFull(true);
		}
	}
	EXPECT_EQ(GetFile().GetSourceCount(), 16U);
	GetFile().Process(kad.now, true);
	EXPECT_TRUE(add());
}

TEST_F(KadSources, StrangersWhoFillTheIndexOfANodeHideNoSourceThatOthersName)
{
	CPreferences::MaxSourcesPerFile = 300;
	// 300 strangers publish themselves as sources of the file at our own node, one in a second. A
	// packet carries the hash of the file, the ID of the stranger, and tags with his destination.
	for (uint32_t stranger = 1'000; stranger < 1'300; ++stranger) {
		CMemFile out;
		out.WriteUInt8(OP_KADEMLIAHEADER);
		out.WriteUInt8(KADEMLIA2_PUBLISH_SOURCE_REQ);
		out.WriteUInt128(CUInt128(content.hash.GetHash()));
		out.WriteUInt128(CUInt128(stranger));
		out.WriteTagList({CTagInt64(TAG_SOURCETYPE, 1), CTagAddress(TAG_SOURCEDEST, DestOf(stranger))});
		kad.Send(
		    DestOf(stranger), node.network.own.datagramDest, {out.GetData().begin(), out.GetData().end()});
		kad.Run(1s);
	}
	TestNode& giver = *kad.nodes[3];
	giver.Share("Sunrise.avi", content.hash, content.bytes.size());
	giver.Publish(content.hash);
	kad.Run(3min);
	CountSearches(2min);
	EXPECT_GT(GetFile().GetSourceCount(), 10U);
	// The giver published after all the strangers, so he is found only if their entries don't
	// crowd out his.
	EXPECT_TRUE(std::ranges::any_of(GetFile().GetSources(),
	    [&](const CClientRef& source) { return source->GetConnectDest() == giver.network.own.streamDest; }));
}
