/*
 * Lets a publisher announce shared files in a simulated Kademlia network, and has another node
 * search for them by word, by hash and for notes. Simulated time passes in the network's run
 * method, and the publisher is called once for each second of it. The fixture holds the sharing
 * node and its files, and its finder is the node that searches. Files stay in a deque because the
 * shared list and the publisher work with references to them.
 */
#include "daemon/transfers/uploads/KadPublisher.h"

#include <deque>
#include <set>
#include <utility>

#include <gtest/gtest.h>

#include "daemon/files/HashedFile.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/net/BanList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "libs/common/RandomPool.h"
#include "prefs/Settings.h"

using namespace std::chrono_literals;
using Kademlia::SearchType;

// Sources must go out before words, since somebody who finds a name needs a source to get the
// file.
TEST(KadPublisher, TellsOfOneFileAfterTheOtherAndOnceItHasSourcesOfItsWords)
{
	TestNetwork kad;
	Settings settings;
	CPreferences::IpFilterClients = false; // there is no list here
	kad.Build(20);
	const wxString dir = wxString::FromUTF8(settings.File(""));
	TestNode& node = *kad.nodes[10];
	Servers servers(node.network, node.kad, dir);
	CTransfers transfers(servers, settings.Prefs(), dir);
	CKadPublisher publisher(transfers);
	std::deque<CKnownFile> files;
	for (const char* name : {"red song.mp3", "old song.mp3", "film.avi"}) {
		// The files get the numbers 1, 2 and 3 here, so that their hashes differ.
		files.emplace_back(SmallFile(name, static_cast<uint8_t>(files.size() + 1)));
		transfers.sharedfiles->SafeAddKnownFile(files.back());
	}

	std::string sources;
	std::size_t keywords = 0;
	for (int second = 0; second < 600; ++second) {
		publisher.Publish(static_cast<uint32_t>(kad.now / 1s));
		const Kademlia::CSearchManager& searches = node.kad.GetSearches();
		if (second < 6) {
			// One digit for each of the first six seconds, the number of source publications under
			// way. The expected 112233 means that a further file starts every two seconds, while
			// the earlier ones are still busy.
			sources += std::to_string(searches.GetCount(SearchType::StoreFile));
		}
		if (second < 3) { // an answer needs two seconds: then the first file may have its source
			keywords += searches.GetCount(SearchType::StoreKeyword);
		}
		kad.Run(1s);
	}
	EXPECT_EQ(sources, "112233");
	EXPECT_EQ(keywords, 0U);

	TestNode& other = *kad.nodes[0];
	EXPECT_EQ(other.kad.GetSearches().PrepareFindKeywords("song", {}, other).refusal, "");
	other.Share("film.avi", files[2].GetFileHash(), files[2].GetFileSize()); // which it downloads
	EXPECT_TRUE(other.kad.GetSearches().PrepareLookup(
	    SearchType::File, CUInt128(files[2].GetFileHash().GetHash()), other));
	kad.Run(3min);
	std::set<wxString> names;
	for (const TestNode::File& file : other.foundFiles) {
		names.insert(file.name);
	}
	// The film is missing because its name doesn't have the word; both songs are there although
	// they were published one after the other.
	EXPECT_EQ(names, (std::set<wxString>{"old song.mp3", "red song.mp3"}));
	ASSERT_FALSE(other.foundSources.empty());
	EXPECT_EQ(other.foundSources[0].dest, node.network.own.streamDest);

	for (CKnownFile& file : files) { // a publication that is cut off counts for nothing
		file.ForgetKadSourcePublish();
	}
	const auto now = static_cast<uint32_t>(kad.now / 1s);
	// Publishing goes on without running the network, so these publications begin but can't end.
	for (uint32_t second = 0; second < 8; ++second) {
		publisher.Publish(now + second);
	}
	EXPECT_FALSE(files[0].IsKadSourcePublishDue(now + 8));
	// While its publication was under way the file was not due. Stopping cuts it off, and the file
	// has to be due again, or it would be missing from the network until its next regular turn.
	node.kad.Stop();
	EXPECT_TRUE(files[0].IsKadSourcePublishDue(now + 8));
}

/// It can become complete.
class Download : public CKnownFile {
public:
	using CKnownFile::CKnownFile;
	[[nodiscard]] bool IsPartFile() const override { return !isComplete; }
	bool isComplete = true;
};

/// Somebody shares files, and somebody else looks for them.
class KadPublisherAmongOthers : public testing::Test {
protected:
	void SetUp() override { Build(9); }
	void Build(uint32_t others)
	{
		CPreferences::IpFilterClients = false; // there is no list here
		kad.Build(others);
	}
	Download& Share(const wxString& name, bool isComplete = true)
	{
		HashedFile file;
		file.name = CPath(name);
		file.size = 1000;
		// A random hash puts each file at another place in the network.
		FillRandom({file.fileHash.GetHash(), MD4HASH_LENGTH});
		// Set before the file is added, so that the shared list sees an unfinished download as one
		// from the start.
		files.emplace_back(file).isComplete = isComplete;
		transfers.sharedfiles->SafeAddKnownFile(files.back());
		return files.back();
	}
	void Share(uint32_t number) { Share(wxString::Format("track%04u of the collection.mp3", number)); }
	void Publish(std::chrono::seconds duration)
	{
		// The clock error shifts the time that the publisher is told, while the network keeps its
		// own; this is how a wrong system clock is played.
		for (const auto end = kad.now + duration; kad.now < end; kad.Run(1s)) {
			publisher.Publish(static_cast<uint32_t>((kad.now + clockError) / 1s));
		}
	}
	/// Somebody else looks for it.
	void Find(uint32_t number)
	{
		// The number is both the index and part of the name, so this works for files that were
		// shared by number, in order and from 0 on. The searches only start here; the caller has
		// to run the network.
		const CMD4Hash& hash = files[number].GetFileHash();
		finder().Share("x", hash); // which it downloads
		Kademlia::CSearchManager& searches = finder().kad.GetSearches();
		searches.PrepareFindKeywords(wxString::Format("track%04u", number), {}, finder());
		searches.PrepareLookup(SearchType::File, CUInt128(hash.GetHash()), finder());
	}
	/// The names of the files that are found for these words.
	std::set<wxString> FindNames(const wxString& words)
	{
		// Earlier results are dropped first. The search then takes three minutes of simulated
		// time, in which the publisher isn't called.
		finder().foundFiles.clear();
		finder().kad.GetSearches().PrepareFindKeywords(words, {}, finder());
		kad.Run(3min);
		std::set<wxString> names;
		for (const TestNode::File& file : finder().foundFiles) {
			names.insert(file.name);
		}
		return names;
	}
	/// Somebody else who downloads the file finds who has it.
	bool HasFoundSource(const CKnownFile& file)
	{
		const CMD4Hash& hash = file.GetFileHash();
		// The found sources are not cleared here, so the answer is meaningful for the first file
		// that a test asks about.
		finder().Share("x", hash);
		finder().kad.GetSearches().PrepareLookup(SearchType::File, CUInt128(hash.GetHash()), finder());
		kad.Run(3min);
		return !finder().foundSources.empty();
	}
	std::set<CMD4Hash> TakeFound()
	{
		std::set<CMD4Hash> found;
		// Takes the results away, so that a second call reports just what was found since.
		for (const TestNode::File& file : std::exchange(finder().foundFiles, {})) {
			found.insert(file.hash);
		}
		return found;
	}
	// Our own node is added while the members are built, before the setup adds the others, so the
	// last one is somebody else.
	TestNode& finder() { return *kad.nodes.back(); }

	TestNetwork kad;
	Settings settings;
	const wxString dir = wxString::FromUTF8(settings.File(""));
	TestNode& node = kad.Add();
	Servers servers{node.network, node.kad, dir};
	CTransfers transfers{servers, settings.Prefs(), dir};
	CKadPublisher publisher{transfers};
	std::deque<Download> files;
	std::chrono::milliseconds clockError{0};
};

// Publications sent into a dead line reach nobody. They must not count as done, or the file would
// stay unknown until its next turn.
TEST_F(KadPublisherAmongOthers, WhatIsSharedWhileTheLineIsDeadIsFoundSoonAfter)
{
	kad.Build(40); // so many that we aren't asked for everything ourselves
	Share("first.ogg");
	Publish(2min);
	node.isCutOff = true;
	Share("second.ogg").SetCommentAndRating("good", 5);
	Publish(4min);
	node.isCutOff = false;
	Publish(15min);
	EXPECT_EQ(FindNames("second"), (std::set<wxString>{"second.ogg"}));
	EXPECT_TRUE(HasFoundSource(files[1]));
	finder().kad.GetSearches().PrepareLookup(
	    SearchType::Notes, CUInt128(files[1].GetFileHash().GetHash()), finder());
	kad.Run(3min);
	// The finder has one file, the one it was given while looking for a source, and the note is
	// attached to that.
	EXPECT_EQ(finder().files.begin()->second->GetNotes().size(), 1U);
}

TEST_F(KadPublisherAmongOthers, TheFirstFilesWithOneWordAreSoonFoundTogether)
{
	Share("greetings from here.ogg");
	Share("greetings from there.ogg");
	Publish(2min);
	EXPECT_EQ(FindNames("greetings").size(), 2U);
}

// At the search the first publication is more than 25 hours old. The song can be found because the
// second round, after 21 hours, has renewed it.
TEST_F(KadPublisherAmongOthers, WordsArePublishedAgainHoursBeforeOthersForgetThem)
{
	Share("song.ogg");
	Publish(10min);
	kad.Run(21h);
	Publish(10min);
	kad.Run(4h);
	EXPECT_EQ(FindNames("song"), (std::set<wxString>{"song.ogg"}));
}

TEST_F(KadPublisherAmongOthers, AfterARestartWordsDontWaitUntilTheSourceIsDue)
{
	Download& file = Share("old song.ogg");
	const auto now = static_cast<uint32_t>(kad.now / 1s);
	ASSERT_TRUE(file.IsKadSourcePublishDue(now)); // which it was in the last run
	publisher.OnShared(file, now + 60);
	Publish(5min);
	EXPECT_EQ(FindNames("song"), (std::set<wxString>{"old song.ogg"}));
}

// If each run began with the same file, a user who starts the program for short times would never
// get to the others. Ten runs that began alike would leave one file in the set.
TEST_F(KadPublisherAmongOthers, EachRunBeginsWithOtherFiles)
{
	for (int i = 0; i < 100; ++i) {
		Share(wxString::Format("song%03d.ogg", i));
	}
	const auto now = static_cast<uint32_t>(kad.now / 1s);
	std::set<const Download*> first;
	for (int run = 0; run < 10; ++run) {
		// A publisher that lives for a single call stands for one run of the program.
		CKadPublisher(transfers).Publish(now);
		for (Download& file : files) { // the next run comes a day later
			if (file.IsKadSourcePublished(now)) {
				first.insert(&file);
				// Makes the file due again, so each run has the same choice.
				file.ForgetKadSourcePublish();
			}
		}
	}
	EXPECT_GT(first.size(), 1U);
}

TEST_F(KadPublisherAmongOthers, ARenamedFileIsSoonFoundByAnOldAndANewWordTogether)
{
	Download& file = Share("old song.ogg");
	Publish(10min);
	ASSERT_EQ(FindNames("song"), (std::set<wxString>{"old song.ogg"}));
	file.SetFileName(CPath("new song.ogg"));
	// The file already has its new name, so the old one must be passed along to tell which words
	// are new.
	publisher.OnRenamed(file, CPath("old song.ogg"));
	Publish(10min);
	// The old word has to be published again as well, because its entry at other nodes still
	// carries the old name.
	EXPECT_EQ(FindNames("song new"), (std::set<wxString>{"new song.ogg"}));
	EXPECT_EQ(FindNames("new"), (std::set<wxString>{"new song.ogg"}));
}

TEST_F(KadPublisherAmongOthers, AFinishedDownloadIsSoonFoundByWordsThatOtherFilesHave)
{
	constexpr int MANY = 200; // more than are published at once
	for (int i = 0; i < MANY; ++i) {
		Share(wxString::Format("song %d.ogg", i));
	}
	Download& download = Share("song of the moon.ogg", false);
	Publish(30min);
	// An unfinished download isn't offered by its words, even after half an hour.
	EXPECT_EQ(FindNames("moon song"), (std::set<wxString>{}));
	download.isComplete = true;
	// Being complete isn't noticed by itself; this call brings the words up, and they must not
	// wait behind those of the 200 songs.
	transfers.sharedfiles->RepublishFile(download);
	Publish(12min);
	EXPECT_EQ(FindNames("song moon"), (std::set<wxString>{"song of the moon.ogg"}));
}

// Each name has three words of its own, 600 in all. Taken in plain order they would hold up the
// shared word, which leads to every episode.
TEST_F(KadPublisherAmongOthers, ASeriesIsSoonFoundByItsNameThoughEachEpisodeBringsWordsOfItsOwn)
{
	constexpr int EPISODES = 200;
	for (int i = 0; i < EPISODES; ++i) {
		Share(wxString::Format("northern chronicles s%03d the alpha%03d of beta%03d.mkv", i, i, i));
	}
	Publish(10min);
	EXPECT_GT(FindNames("chronicles").size(), EPISODES / 2);
}

TEST_F(KadPublisherAmongOthers, ANewFileIsFoundBeforeTheRestOfALargeCollection)
{
	for (int i = 0; i < 1000; ++i) {
		Share(wxString::Format("alpha%03d of beta%03d.mp3", i, i));
	}
	Publish(5min);
	Download& film = Share("holidays on iceland.mkv");
	// Marks the film as news, so that one minute is enough although most of the thousand files may
	// still be waiting.
	publisher.OnNews(film);
	Publish(1min);
	EXPECT_EQ(FindNames("holidays iceland"), (std::set<wxString>{"holidays on iceland.mkv"}));
	EXPECT_TRUE(HasFoundSource(film));
}

TEST_F(KadPublisherAmongOthers, ANewFileIsSoonFoundByEachOfItsWordsThoughThousandsWait)
{
	// Adds the words directly, so that thousands wait without their sources having to be published
	// first.
	const auto shareCollection = [this](const char* pattern) {
		for (int i = 0; i < 3000; ++i) {
			publisher.AddKeywords(Share(wxString::Format(pattern, i, i)));
		}
	};
	shareCollection("alpha%04d of beta%04d.mp3");
	Publish(5min);
	shareCollection("alpha%04d and beta%04d.mp3"); // others know some of these words already
	Publish(1min);
	// Its first word is shared with two older files, so new and known words both have to get past
	// the queue.
	Download& film = Share("alpha0000 holidays on iceland.mkv");
	publisher.OnNews(film);
	Publish(2min);
	for (const char* word : {"alpha0000 holidays", "holidays", "iceland"}) {
		EXPECT_TRUE(FindNames(word).contains("alpha0000 holidays on iceland.mkv")) << word;
	}
	film.SetFileName(CPath("winter on greenland.mkv"));
	publisher.OnRenamed(film, CPath("alpha0000 holidays on iceland.mkv"));
	Publish(2min);
	for (const char* word : {"winter", "greenland"}) {
		// Nothing but the new name may appear here; the two words are new to the network.
		EXPECT_EQ(FindNames(word), (std::set<wxString>{"winter on greenland.mkv"})) << word;
	}
}

TEST_F(KadPublisherAmongOthers, ANewFileIsFoundByTheFirstWordOfItsNameFirst)
{
	for (int i = 0; i < 500; ++i) { // whose words wait
		publisher.AddKeywords(Share(wxString::Format("alpha%03d of beta%03d.mp3", i, i)));
	}
	Publish(5min);
	// Twenty seconds don't suffice for so many words, so the order counts, and the first word of a
	// name has to lead.
	publisher.OnNews(Share("summer in anna's garden 2024 german 1080p web x264 group.mkv"));
	Publish(20s); // others may still be busy with earlier words
	EXPECT_EQ(FindNames("summer").size(), 1U);
}

TEST_F(KadPublisherAmongOthers, ANewFileOfALargeCollectionIsFoundSoonAfterTheLineWasDead)
{
	kad.Build(40); // so many that we aren't asked for everything ourselves
	for (int i = 0; i < 1000; ++i) {
		Share(i);
	}
	Publish(2min);
	node.isCutOff = true;
	Download& film = Share("holidays.mkv");
	publisher.OnNews(film);
	Publish(7min); // until its publication has ended: what gets through at last may reach the wrong ones
	node.isCutOff = false;
	Publish(10min);
	EXPECT_TRUE(HasFoundSource(film));
}

// A new file arrives each second and goes first. If news took every turn, the older files would
// starve, so at least three of them must have been published by then.
TEST_F(KadPublisherAmongOthers, WhileNewFilesAreHashedTheOthersHaveTheirTurns)
{
	constexpr std::ptrdiff_t OTHERS = 100;
	for (int i = 0; i < OTHERS; ++i) {
		Share(wxString::Format("film%03d.mkv", i));
	}
	for (int i = 0; i < 20; ++i) {
		publisher.OnNews(Share(wxString::Format("song%03d.mp3", i)));
		Publish(1s);
	}
	const auto now = static_cast<uint32_t>(kad.now / 1s);
	// The older files were shared first and are therefore the first 100 of the deque.
	EXPECT_GE(std::count_if(files.begin(), files.begin() + OTHERS,
	              [&](const Download& file) { return file.IsKadSourcePublished(now); }),
	    3);
}

/// A user with many files, in a network that is just beginning.
class KadPublisherInASmallNetwork : public KadPublisherAmongOthers,
                                    public testing::WithParamInterface<uint32_t> {
protected:
	void SetUp() override { Build(GetParam()); }
};

// After the clock goes back a day, times noted earlier lie in the future. The publisher must not
// wait until they are reached before it announces the second file.
TEST_P(KadPublisherInASmallNetwork, GoesOnWhenTheClockIsPutBack)
{
	clockError = 24h;
	Share(0);
	Publish(10min);
	clockError = 0h;
	Share(1);
	Publish(10min);
	Find(1);
	kad.Run(5min);
	EXPECT_EQ(TakeFound().size(), 1U);
}

TEST_P(KadPublisherInASmallNetwork, AThousandFilesAreFoundAndNobodyIsBanned)
{
	constexpr uint32_t FILES = 1000;
	constexpr uint32_t STEP = 20;
	for (uint32_t i = 0; i < FILES; ++i) {
		Share(i);
	}
	Publish(50min);
	Share(FILES);
	Publish(30s);
	for (uint32_t i = 0; i <= FILES; i += STEP) {
		Find(i);
	}
	kad.Run(10min);
	const std::set<CMD4Hash> found = TakeFound();
	// Every twentieth file from 0 to 1000 is looked for, which makes 1000 / 20 + 1 = 51, the new
	// one included because 1000 is a multiple of 20.
	EXPECT_EQ(found.size(), FILES / STEP + 1);
	EXPECT_TRUE(found.contains(files.back().GetFileHash())) << "a new one is found at once";
	EXPECT_GE(finder().foundSources.size(), FILES / STEP + 1);

	finder().kad.GetSearches().PrepareFindKeywords("collection", {}, finder());
	kad.Run(5min);
	EXPECT_GE(TakeFound().size(), 300) << "as many as one answer may have";
	// A thousand files sent to few nodes could look like a flood, so no node may have banned
	// anybody.
	for (const auto& other : kad.nodes) {
		EXPECT_EQ(other->network.bans->GetCount(), 0U);
	}
}

// The numbers count the other nodes; our own comes on top. With so few, each has to take a large
// share of the publications.
INSTANTIATE_TEST_SUITE_P(Sizes, KadPublisherInASmallNetwork, testing::Values(2, 9, 29));
