/*
 * Checks the download queue by what its user sees: which links it takes, what files and sources
 * come of them, in which order files are loaded and which one starts next. Helpers make links with
 * hashes of one repeated digit, and time passes only by Tick(), so hours or days can be tried out
 * at once. Many tests add a file by link or by Download(), change a preference or the clock, and
 * look at the file in the queue. The later ones follow the sources named in links, which the queue
 * remembers and tries again.
 */
#include "daemon/servers/SearchFile.h"
#include "daemon/servers/SearchList.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "daemon/transfers/downloads/PartChoice.h"
#include "data/MemFile.h"
#include "data/NamedSource.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"

namespace {

// The digit, repeated 32 times, is the file hash, so files with different digits are different
// files; the size is 1000 for all. The rest follows the last bar: the default closes the link, and
// an empty one leaves the closing slash away.
wxString LinkTo(const char* name, char digit, const char* rest = "/")
{
	return CFormat("ed2k://|file|%s|1000|%s|%s") % name % wxString(digit, 32) % rest;
}

// Keeps the order of the list and puts a space behind each name, the last one too.
std::string NamesOf(const std::vector<CPartFile*>& files)
{
	std::string names;
	for (const CPartFile* file : files) {
		names += file->GetFileName().GetPrintable().utf8_string() + " ";
	}
	return names;
}

} // namespace

TEST(SourceThresholds, TellRareFilesFromCommonOnes)
{
	const auto find = [](std::vector<std::size_t> counts) {
		const SourceThresholds thresholds = FindSourceThresholds(std::move(counts));
		return std::pair(thresholds.rare, thresholds.common);
	};
	using Pair = std::pair<std::size_t, std::size_t>;
	EXPECT_EQ(find({}), Pair(50, 100));
	// With few files the limits are one and two above the average: 7 gives 8 and 9, and 7 and 3
	// with the average 5 give 6 and 7.
	EXPECT_EQ(find({7}), Pair(8, 9));
	EXPECT_EQ(find({7, 3}), Pair(6, 7));
	EXPECT_EQ(find({0, 0}), Pair(1, 2));
	// The counts come in falling order, so the result can't depend on their being sorted already.
	EXPECT_EQ(find({8, 7, 6, 5, 4, 3, 2, 1}), Pair(2, 5));
}

TEST(PartChoice, PrefersRareThenPreviewedThenBegunParts)
{
	// With 100 sources, up to 10 are very few, and up to 20 are few.
	const std::vector<PartCandidate> inOrder{
	    {.part = 0, .sources = 1, .filled = 50},
	    {.part = 1, .sources = 1, .filled = 0},
	    {.part = 2, .sources = 10, .filled = 0},
	    {.part = 3, .sources = 50, .filled = 0, .isForPreview = true},
	    {.part = 4, .sources = 15, .filled = 0},
	    {.part = 5, .sources = 50, .filled = 90},
	    {.part = 6, .sources = 50, .filled = 0},
	    {.part = 7, .sources = 50, .filled = 0, .isForPreview = true, .isRequested = true},
	    {.part = 8, .sources = 15, .filled = 0, .isRequested = true},
	    {.part = 9, .sources = 50, .filled = 0, .isRequested = true},
	    {.part = 10, .sources = 50, .filled = 90, .isRequested = true},
	};
	// Drops the best candidate each time, and the next one has to win among the rest. They are
	// reversed, so the winner stands last and taking simply the first would fail. Part 3, for
	// instance, wins over part 4, though it has 50 sources and the other 15: preview goes before
	// few sources, but not before very few.
	for (std::size_t i = 0; i < inOrder.size(); ++i) {
		std::vector<PartCandidate> rest(inOrder.begin() + static_cast<std::ptrdiff_t>(i), inOrder.end());
		std::ranges::reverse(rest);
		EXPECT_EQ(ChoosePart(rest, 100, 32'767), i);
	}
	EXPECT_EQ(ChoosePart({}, 100, 0), std::nullopt);
}

TEST(DownloadFolders, FollowAHomeThatHasMoved)
{
	const TempDir homes;
	const std::string ann = homes.File("ann");
	const std::string bob = homes.File("bob");
	// The folders exist only in the new home; the old one is just a name in the list.
	for (const char* const folder : {"/.Orvex/Temp", "/Older"}) {
		std::filesystem::create_directories(bob + folder);
	}
	WriteWholeFile(bob + "/.Orvex/tempdirs.dat", ann + "/.Orvex/Temp\n" + ann + "/Older\n");
	CDownloadFolders::FollowMove(
	    CPath(wxString::FromUTF8(ann + "/.Orvex")), wxString::FromUTF8(bob + "/.Orvex/"));
	const std::string list = ReadWholeFile(bob + "/.Orvex/tempdirs.dat");
	// The second folder lies outside the settings folder but inside the old home, and has to
	// follow as well.
	EXPECT_TRUE(list.ends_with(bob + "/.Orvex/Temp\r\n" + bob + "/Older")) << list;
}

TEST_F(Downloader, LinksOfEveryKindAreTaken)
{
	EXPECT_TRUE(Queue().AddLink(LinkTo("One", '1')));
	// Counts as success, yet makes no second file, as the list of names below shows.
	EXPECT_TRUE(Queue().AddLink(LinkTo("One", '1'))); // for its sources
	EXPECT_TRUE(Queue().AddLink(LinkTo("Two", '2', "")));
	EXPECT_TRUE(Queue().AddLink("magnet:?dn=Three&xl=1000&xt=urn:ed2k:" + wxString('3', 32)));
	EXPECT_EQ(NamesOf(Queue().CopyFileList()), "One Two Three ");
	const wxString server =
	    "ed2k://|server|" + CI2PAddress::FromBinary(CI2PAddress::Raw{1}).GetDestinationText() + "|1|/";
	EXPECT_TRUE(Queue().AddLink(server));
	EXPECT_FALSE(Queue().AddLink(server)) << "it is in the list already";

	// Another protocol, a magnet without a hash, a file link that breaks off, a server with a
	// malformed address, and nothing at all: none may add a file.
	for (const wxString& link : {wxString("http://nowhere"), wxString("magnet:?dn=Nothing"),
	         wxString("ed2k://|file|x|"), "ed2k://|server|" + wxString('-', 516) + "|1|/", wxString()}) {
		EXPECT_FALSE(Queue().AddLink(link)) << link;
	}
	EXPECT_EQ(Queue().GetFileCount(), 3U);
	EXPECT_TRUE(log.Contains("Invalid eD2k link! ERROR: "));
}

TEST_F(Downloader, ALinkBringsTheTreeHashOfANewDownloadOrOfAKnownOne)
{
	const wxString tree('B', 32);
	const std::string rest = "h=" + tree.utf8_string() + "|/";
	EXPECT_TRUE(Queue().AddLink(LinkTo("known", '1')));
	// The file is there already; this link has to add the tree hash to it.
	EXPECT_TRUE(Queue().AddLink(LinkTo("known", '1', rest.c_str())));
	EXPECT_TRUE(Queue().AddLink(LinkTo("new", '2', rest.c_str())));
	for (const CPartFile* file : Queue().CopyFileList()) {
		EXPECT_EQ(file->GetAICHHashSet().GetMasterHash().GetString(), tree) << file->GetFileName().GetRaw();
	}
	EXPECT_EQ(Queue().GetFileCount(), 2U);
}

TEST_F(Downloader, OneWithAWrongSizeIsTheReasonWhyTheRightOneIsRefused)
{
	EXPECT_TRUE(Queue().AddLink("ed2k://|file|film|999|" + wxString('1', 32) + "|/"));
	// Taken as a link, but it makes no second file, because the hash is in the queue with another
	// size. The log has to name both sizes.
	EXPECT_TRUE(Queue().AddLink(LinkTo("film", '1')));
	EXPECT_EQ(Queue().GetFileCount(), 1U);
	EXPECT_TRUE(log.Contains("another size there (999 bytes instead of 1000)"));
}

TEST_F(Downloader, ALinkWithAnEndlessNameIsTakenLikeOthers)
{
	EXPECT_TRUE(Queue().AddLink(LinkTo(std::string(100'000, 'n').c_str(), '1')));
	// The name is cut to 255 characters, and the log doesn't complain about its length.
	EXPECT_EQ(NamesOf(Queue().CopyFileList()), std::string(255, 'n') + " ");
	EXPECT_FALSE(log.Contains("too long"));
}

TEST_F(Downloader, ALinkWritesNoLinesIntoDialogs)
{
	EXPECT_TRUE(Queue().AddLink(LinkTo("film%0A%0AYour player is too old. Get the new one:", '1')));
	// Each encoded line break becomes a space, so the two in the link give two spaces.
	EXPECT_EQ(Queue().CopyFileList().front()->GetFileName().GetRaw(),
	    "film  Your player is too old. Get the new one:");
}

TEST_F(Downloader, ALinkWithThousandsOfSourcesFillsNoLog)
{
	// None of the 5'000 sources is valid, and they mustn't cost a line each in the log.
	std::string sources = "/|sources";
	for (unsigned number = 0; number < 5'000; ++number) {
		sources += ",x:0";
	}
	EXPECT_TRUE(Queue().AddLink(LinkTo("One", '1', (sources + "|/").c_str())));
	EXPECT_LT(log.Lines().size(), 1'000U);
}

TEST_F(Downloader, TakeTheSourcesThatASearchHasNamed)
{
	const SharedContent content(1000);
	// Makes the answer to a search: one file with its hash and two tags, name and size. The giver
	// is the one who has sent it.
	const auto find = [&](uint32_t searcher, const CI2PAddress& giver) {
		CMemFile offer;
		offer.WriteUInt32(1);
		offer.WriteHash(content.hash);
		offer.WriteUInt32(0);
		offer.WriteUInt32(2);
		offer.WriteTag(CTagString(TAG_FILENAME, "a"));
		offer.WriteTag(CTagInt64(TAG_FILESIZE, content.bytes.size()));
		// Without going back to the start there would be nothing left to read.
		offer.Seek(0);
		(void)peer.servers.searchlist->results.ProcessSharedFileList(offer, searcher, giver);
	};
	find(1, CI2PAddress::FromBinary(CI2PAddress::Raw{1}));
	find(2, CI2PAddress::FromBinary(CI2PAddress::Raw{2}));
	const CPartFile& file = Download(content);
	EXPECT_EQ(file.GetSourceCount(), 2U) << "of both searches";
	find(3, CI2PAddress::FromBinary(CI2PAddress::Raw{3}));
	// Choosing the result again makes no new download but adds the giver that has been found
	// since.
	Queue().AddSearchResult(*peer.servers.searchlist->results.FindResult(content.hash));
	EXPECT_EQ(file.GetSourceCount(), 3U) << "though it is in the list already";
}

TEST_F(Downloader, AFileIsStillNewInSearchesWhenALiarsWrongSizeOfItIsDownloaded)
{
	ASSERT_TRUE(Queue().AddLink(LinkTo("a", '1')));
	const CPartFile& file = *Queue().CopyFileList().front();
	const uint64_t size = file.GetFileSize();
	EXPECT_EQ(peer.transfers.GetFileState(file.GetFileHash(), size), FoundFileState::Downloading);
	// Hash and size together decide, so the same hash with one byte more is another file.
	EXPECT_EQ(peer.transfers.GetFileState(file.GetFileHash(), size + 1), FoundFileState::New);
}

TEST_F(Downloader, HaveThePriorityOfTheirCategory)
{
	// Category 0 exists already, so these get the numbers 1, 2 and 3. Their priorities mean: leave
	// as it is, high, and automatic.
	for (const uint8_t priority : std::vector<uint8_t>{0, 3, 4}) {
		CCategory category;
		category.title = wxString("Films") << int{priority};
		category.incomingDir = CPreferences::IncomingDir;
		category.priority = priority;
		ASSERT_TRUE(settings.Prefs().CreateCategory(category));
	}
	ASSERT_TRUE(Queue().AddLink(LinkTo("a", '1'), 2));
	CPartFile& file = *Queue().CopyFileList().front();
	EXPECT_EQ(file.GetDownPriority(), PRIORITY_HIGH);
	file.SetDownPriority(PRIORITY_LOW);
	file.SetCategory(1);
	EXPECT_EQ(file.GetDownPriority(), PRIORITY_LOW) << "that one leaves it as it is";
	file.SetCategory(3);
	EXPECT_TRUE(file.IsAutoDownPriority());
	file.SetDownPriority(PRIORITY_LOW);
	// The file is in category 3, which moves down to number 2 when the first is removed. Only the
	// number changes, so the priority set by hand has to stay.
	file.OnCategoryRemoved(1);
	EXPECT_EQ(file.GetCategory(), 2);
	EXPECT_EQ(file.GetDownPriority(), PRIORITY_LOW) << "it is still in the same one";
	// Now its own category goes. The file falls back to 0 instead of slipping into the one that
	// takes over the number.
	file.OnCategoryRemoved(2);
	EXPECT_EQ(file.GetCategory(), 0) << "not in the one that has its number now";
}

TEST_F(Downloader, ComeInTheOrderOfTheirPriority)
{
	for (const auto& [name, digit, priority] : std::vector<std::tuple<const char*, char, FilePriority>>{
	         {"Low", '1', PRIORITY_LOW}, {"High", '2', PRIORITY_HIGH}, {"Normal", '3', PRIORITY_NORMAL}}) {
		ASSERT_TRUE(Queue().AddLink(LinkTo(name, digit)));
		CMD4Hash hash;
		ASSERT_TRUE(hash.Decode(wxString(digit, 32)));
		Queue().GetFileByID(hash)->SetDownPriority(priority);
	}
	// The files were added in another order; the list is looked at after the clock has gone on.
	Tick(std::chrono::seconds(11));
	EXPECT_EQ(NamesOf(Queue().CopyFileList()), "High Normal Low ");
}

TEST_F(Downloader, ThePausedOneThatTheUserWantsMostStartsNext)
{
	const SharedContent content(1000);
	CPartFile& done = Download(content);
	// Set only after the first download was added, so that one runs and the next three wait.
	CPreferences::AddNewFilesPaused = true;
	ASSERT_TRUE(Queue().AddLink(LinkTo("C", '1')));
	ASSERT_TRUE(Queue().AddLink(LinkTo("B", '2')));
	ASSERT_TRUE(settings.Prefs().CreateCategory(
	    {.incomingDir = CPreferences::IncomingDir, .title = "Other", .comment = {}}));
	ASSERT_TRUE(Queue().AddLink(LinkTo("A, of another category", '3'), 1));
	// The three settings together leave one choice: A comes first by name but is in another
	// category, and B goes before C.
	CPreferences::StartNextFile = true;
	CPreferences::StartNextFileSameCat = true;
	CPreferences::StartNextFileAlpha = true;
	Receive(done, content, 0, 1000);
	ASSERT_TRUE(TickUntil([&] { return !done.IsPartFile(); }));
	for (const CPartFile* file : Queue().CopyFileList()) {
		EXPECT_EQ(file->IsPaused(), file->GetFileName().GetRaw() != "B") << file->GetFileName().GetRaw();
	}
}

TEST_F(Downloader, OnlyPartsThatASourceStillHasAreAskedFor)
{
	CPartFile& file = Download(SharedContent(PARTSIZE + 1000));
	Peer other(i2p, settings, 2);
	ASSERT_TRUE(Queue().AddNewSource(file, *MakeClient(peer.transfers, other.GetDest())));
	const CClientRef client = *file.GetSources().begin();
	// The source reports a single part each time, first 0 and then 1. The second report has to
	// replace the first, so the next block starts at PARTSIZE.
	for (const std::size_t part : {0U, 1U}) {
		PartStatus parts(2, false);
		parts.set(part, true);
		client->Download().ProcessFileStatus(file.GetFileHash(), parts, true);
		const std::vector<ByteRange> blocks = file.ReserveBlocks(*client, 1);
		ASSERT_EQ(blocks.size(), 1U);
		EXPECT_EQ(blocks[0].start, part * PARTSIZE);
	}
	client->Download().SetDownloadState(DS_DOWNLOADING);
	// A source that has just begun hasn't shown his speed yet. After 31 seconds without data he
	// counts as slower.
	EXPECT_EQ(file.Sources().FindSlower(1000, *source), nullptr) << "he has just begun";
	peer.node.now += std::chrono::seconds(31);
	EXPECT_EQ(file.Sources().FindSlower(1000, *source), client.Get());
}

TEST_F(Downloader, ASourceIsNotForgottenBeforeItIsHisTurn)
{
	CPartFile& file = Download(SharedContent(1000));
	const NamedSource giver{.dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1})};
	ASSERT_EQ(Queue().AddSources(file, {&giver, 1}, SourceOrigin::Kad), 1U);
	// An hour has passed for the list of clients, but nobody has asked this source yet, so he has
	// to stay.
	peer.transfers.clientlist->Process(std::chrono::hours(1));
	EXPECT_EQ(file.GetSourceCount(), 1U);
}

TEST_F(Downloader, AFilmBeginsAtItsEndsWhenTheUserWantsToPreviewIt)
{
	const wxString hash('1', 32);
	ASSERT_TRUE(Queue().AddLink(CFormat("ed2k://|file|Film.avi|%u|%s|/") % (400 * PARTSIZE) % hash));
	CPartFile& file = *Queue().CopyFileList().front();
	// No block can be reserved before the file is ready to take data.
	ASSERT_TRUE(TickUntil([&] { return file.IsReadyForData(); }));
	const NamedSource giver{.dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1})};
	ASSERT_EQ(Queue().AddSources(file, {&giver, 1}, SourceOrigin::Kad), 1U);
	const CClientRef client = *file.GetSources().begin();
	// The empty status stands for a source that has the whole file, so the choice is limited only
	// by the preview.
	client->Download().ProcessFileStatus(file.GetFileHash(), {}, true);
	CPreferences::PreviewPrio = true;
	const std::vector<ByteRange> blocks = file.ReserveBlocks(*client, 1);
	ASSERT_EQ(blocks.size(), 1U);
	const uint64_t part = blocks[0].start / PARTSIZE;
	// The parts are 0 to 399; allowed are the first one and the last two.
	EXPECT_TRUE(part == 0 || part >= 398) << part;
}

TEST_F(Downloader, AStrangerAloneIsBelievedAboutTheTreeHashOnlyWhenTheUserWantsIt)
{
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	const NamedSource stranger{.dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1})};
	ASSERT_EQ(Queue().AddSources(file, {&stranger, 1}, SourceOrigin::Kad), 1U);
	const CClientRef client = *file.GetSources().begin();
	// The same stranger says the same twice. Only the preference differs, and with it the status
	// of the hash.
	for (const bool trustsAll : {false, true}) {
		CPreferences::AICHTrust = trustsAll;
		client->Download().ProcessAICHFileHash(content.hash, content.TreeHash());
		EXPECT_EQ(file.GetAICHHashSet().GetStatus(), trustsAll ? AICHSET_TRUSTED : AICHSET_UNTRUSTED);
	}
}

TEST_F(Downloader, TheSourceOfALinkIsTriedAgainWhenThereIsNoOther)
{
	const Peer other(i2p, settings, 2);
	const SharedContent content(1000);
	EXPECT_TRUE(Queue().AddLink(content.Link() + "|sources," + other.GetDest().GetDestinationText() + "|/"));
	const CPartFile& file = WaitForFiles(content);
	ASSERT_EQ(file.GetSourceCount(), 1U);
	// Loses the source as if he couldn't be reached: he is noted as dead first and then dropped.
	// The reference keeps the client alive long enough to ask whether he has been deleted.
	const auto lose = [&] {
		const CClientRef client = *file.GetSources().begin();
		peer.transfers.clientlist->AddDeadSource(*client);
		Queue().DropSource(*client);
		EXPECT_TRUE(client->IsDeleted());
	};
	lose();
	EXPECT_EQ(file.GetSourceCount(), 0U);
	Tick(std::chrono::minutes(5));
	EXPECT_EQ(file.GetSourceCount(), 1U);

	// Goes through a day in 288 steps of five minutes, loses the source whenever he is back, and
	// counts how often that was. With isThere false, the queue is also told that nobody answered
	// at his address.
	const auto countCallsOfADay = [&](bool isThere) {
		unsigned times = 0;
		for (std::chrono::minutes time{0}; time < std::chrono::hours(24); time += std::chrono::minutes(5)) {
			if (file.GetSourceCount() > 0) {
				lose();
				++times;
				if (!isThere) {
					Queue().linkSources.OnAbsent(other.GetDest());
				}
			}
			Tick(std::chrono::minutes(5));
		}
		return times;
	};
	const unsigned times = countCallsOfADay(true);
	// About once an hour for one who is there but of no use.
	EXPECT_GE(times, 24U) << "he may have it later";
	EXPECT_LT(times, 30U) << "the link may lie";
	// More than 250 of the 288 steps: an absent one is tried again nearly each time.
	EXPECT_GT(countCallsOfADay(false), 250U) << "he may come for half an hour";

	// He must be gone now, or the last check would prove nothing.
	if (file.GetSourceCount() > 0) {
		lose();
	}
	peer.node.network.own.datagramDest = peer.GetDest();
	peer.kademlia.Start(peer.transfers.Now());
	const std::array<uint8_t, 2> ping{OP_KADEMLIAHEADER, KADEMLIA2_PING};
	// A ping from outside is enough to make the daemon count as connected, and that has to bring
	// the source back at once instead of after his waiting time.
	peer.kademlia.ProcessPacket({.bytes = ping, .sender = other.GetDest()});
	ASSERT_TRUE(peer.transfers.IsConnected());
	Tick();
	EXPECT_EQ(file.GetSourceCount(), 1U) << "perhaps only we were out of reach";
}

/// The router asks half a dozen others for each of them, one after another.
TEST_F(Downloader, TheSourceOfALinkDoesNotWaitForAllTheUnknownNamesOfAnotherOne)
{
	// The test reads the log to see which names have been looked up, so this category has to be
	// on.
	const EnabledCategory category(LogCategory::General);
	const Peer other(i2p, settings, 2);
	CPreferences::I2PSamTcpPort = i2p.router.GetPort();
	i2p.router.AddName("friend.i2p", other.GetDest().GetDestinationText());
	std::string names = "|sources";
	for (int i = 0; i < 100; ++i) {
		names += ",nobody" + std::to_string(i) + ".i2p";
	}
	EXPECT_TRUE(Queue().AddLink(LinkTo("Strange", '1', names.c_str()) + "|/"));
	const SharedContent content(1000);
	EXPECT_TRUE(Queue().AddLink(content.Link() + "|sources," + other.GetDest().GetDestinationText() + "|/"));
	// A full destination needs no lookup, so this source is there at once, without the loop
	// running.
	EXPECT_EQ(Queue().GetFileByID(content.hash)->GetSourceCount(), 1U) << "the link says where he is";
	EXPECT_TRUE(Queue().AddLink(LinkTo("Good", '2', "|sources,friend.i2p|/")));
	EXPECT_TRUE(i2p.loop.RunUntil([&] { return log.Contains("Looked up friend.i2p: found"); }));
	// The friend stands in a later link, yet he must be found before the sixth unknown name of the
	// first one has been dealt with.
	EXPECT_FALSE(log.Contains("Looked up nobody5.i2p"));
}

TEST_F(Downloader, TheSourceOfALinkThatHasStartedTheDaemonIsThereAsSoonAsTheFilterIsReady)
{
	const Peer other(i2p, settings, 2);
	CPreferences::IpFilterClients = true;
	std::unique_ptr<CIPFilter>& filter = peer.node.network.ipfilter;
	// Replaces the filter that is ready by one that hasn't been started. As clients are to be
	// filtered, the source has to wait for it.
	filter = std::make_unique<CIPFilter>(peer.node.network.statistics, [] {});
	const SharedContent content(1000);
	EXPECT_TRUE(Queue().AddLink(content.Link() + "|sources," + other.GetDest().GetDestinationText() + "|/"));
	const CPartFile& file = *Queue().GetFileByID(content.hash);
	Tick();
	EXPECT_EQ(file.GetSourceCount(), 0U);
	filter->Start(wxString::FromUTF8(temp.File("")));
	EXPECT_TRUE(i2p.loop.RunUntil([&] { return filter->IsReady(); }));
	// The link isn't given again: the queue has kept the source and adds him at the first tick
	// after the filter is ready.
	Tick();
	EXPECT_EQ(file.GetSourceCount(), 1U);
}

TEST_F(Downloader, TheSourceOfALinkOutlivesAKill)
{
	const Peer other(i2p, settings, 2);
	const SharedContent content(1000);
	// The source behind this one in the link must be kept all the same.
	const std::string endless(100'000, 'x'); // no record has room for it
	EXPECT_TRUE(Queue().AddLink(
	    content.Link() + "|sources," + endless + "," + other.GetDest().GetDestinationText() + "|/"));
	(void)WaitForFiles(content);
	// Removes the clients and starts again as after a kill, so a source that is there afterwards
	// can only come from what was on the disk. The preference is set first, because it has to be
	// known at the start.
	const auto countAfterKill = [&](bool isNewcomer) {
		CPreferences::IsNewcomer = isNewcomer;
		peer.transfers.clientlist->DeleteAll();
		StartAfterKill([] {});
		Tick();
		return Queue().GetFileByID(content.hash)->GetSourceCount();
	};
	EXPECT_EQ(countAfterKill(false), 1U);
	// The second time shows that the start itself doesn't use up the record.
	EXPECT_EQ(countAfterKill(false), 1U);
	EXPECT_EQ(countAfterKill(true), 0U) << "he knew our old destination";
	// Being a newcomer once has removed the source for good, not just for that start.
	EXPECT_EQ(countAfterKill(false), 0U);
}

TEST_F(Downloader, TheSourceOfALinkIsThereAsSoonAsTheDownloadStarts)
{
	const Peer other(i2p, settings, 2);
	(void)Download(SharedContent(1001));
	CPreferences::AddNewFilesPaused = true;
	const SharedContent content(1000);
	EXPECT_TRUE(Queue().AddLink(content.Link() + "|sources," + other.GetDest().GetDestinationText() + "|/"));
	CPartFile& file = *Queue().GetFileByID(content.hash);
	Tick();
	// A paused file gets no source, but the queue keeps him, and the first tick after resuming
	// brings him.
	EXPECT_EQ(file.GetSourceCount(), 0U);
	file.ResumeFile();
	Tick();
	EXPECT_EQ(file.GetSourceCount(), 1U);
}
