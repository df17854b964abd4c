#include "daemon/transfers/uploads/KadPublisher.h"

#include <deque>
#include <set>
#include <utility>

#include <gtest/gtest.h>

#include "daemon/files/HashedFile.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "libs/common/RandomPool.h"
#include "prefs/Settings.h"

using namespace std::chrono_literals;
using Kademlia::SearchType;

TEST(KadPublisher, TellsOfOneFileAfterTheOtherAndOnceItHasSourcesOfItsWords)
{
	CPreferences::IpFilterClients = false; // there is no list here
	TestNetwork kad;
	kad.Build(20);
	Settings settings;
	const wxString dir = wxString::FromUTF8(settings.File(""));
	TestNode& node = *kad.nodes[10];
	Servers servers(node.network, node.kad, dir);
	CTransfers transfers(servers, settings.Prefs(), dir);
	CKadPublisher publisher(transfers);
	std::deque<CKnownFile> files;
	for (const char* name : {"red song.mp3", "old song.mp3", "film.avi"}) {
		files.emplace_back(SmallFile(name, static_cast<uint8_t>(files.size() + 1)));
		transfers.sharedfiles->SafeAddKnownFile(files.back());
	}

	std::string sources;
	std::size_t keywords = 0;
	for (int second = 0; second < 600; ++second) {
		publisher.Publish(static_cast<uint32_t>(kad.now / 1s));
		const Kademlia::CSearchManager& searches = node.kad.GetSearches();
		if (second < 8) {
			sources += std::to_string(searches.GetCount(SearchType::StoreFile));
			keywords += searches.GetCount(SearchType::StoreKeyword);
		}
		kad.Run(1s);
	}
	EXPECT_EQ(sources, "11223333");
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
	EXPECT_EQ(names, (std::set<wxString>{"old song.mp3", "red song.mp3"}));
	ASSERT_FALSE(other.foundSources.empty());
	EXPECT_EQ(other.foundSources[0].streamDest, node.network.own.streamDest);

	for (CKnownFile& file : files) { // a publication that is cut off counts for nothing
		file.ForgetKadSourcePublish();
	}
	const auto now = static_cast<uint32_t>(kad.now / 1s);
	for (uint32_t second = 0; second < 8; ++second) {
		publisher.Publish(now + second);
	}
	EXPECT_FALSE(files[0].IsKadSourcePublishDue(now + 8));
	node.kad.Stop();
	EXPECT_TRUE(files[0].IsKadSourcePublishDue(now + 8));
}

/// A user with many files, in a network that is just beginning.
class KadPublisherInASmallNetwork : public testing::TestWithParam<uint32_t> {
protected:
	void SetUp() override
	{
		CPreferences::IpFilterClients = false; // there is no list here
		kad.Build(GetParam());
	}
	void Share(uint32_t number)
	{
		HashedFile file;
		file.name = CPath(wxString::Format("track%04u of the collection.mp3", number));
		file.size = 1000;
		FillRandom({file.fileHash.GetHash(), MD4HASH_LENGTH});
		files.emplace_back(file);
		transfers.sharedfiles->SafeAddKnownFile(files.back());
	}
	void Publish(std::chrono::seconds duration)
	{
		for (const auto end = kad.now + duration; kad.now < end; kad.Run(1s)) {
			publisher.Publish(static_cast<uint32_t>((kad.now + clockError) / 1s));
		}
	}
	/// Somebody else looks for it.
	void Find(uint32_t number)
	{
		const CMD4Hash& hash = files[number].GetFileHash();
		finder().Share("x", hash); // which it downloads
		Kademlia::CSearchManager& searches = finder().kad.GetSearches();
		searches.PrepareFindKeywords(wxString::Format("track%04u", number), {}, finder());
		searches.PrepareLookup(SearchType::File, CUInt128(hash.GetHash()), finder());
	}
	std::set<CMD4Hash> TakeFound()
	{
		std::set<CMD4Hash> found;
		for (const TestNode::File& file : std::exchange(finder().foundFiles, {})) {
			found.insert(file.hash);
		}
		return found;
	}
	TestNode& finder() { return *kad.nodes.back(); }

	TestNetwork kad;
	Settings settings;
	const wxString dir = wxString::FromUTF8(settings.File(""));
	TestNode& node = kad.Add();
	Servers servers{node.network, node.kad, dir};
	CTransfers transfers{servers, settings.Prefs(), dir};
	CKadPublisher publisher{transfers};
	std::deque<CKnownFile> files;
	std::chrono::milliseconds clockError{0};
};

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
	EXPECT_EQ(found.size(), FILES / STEP + 1);
	EXPECT_TRUE(found.contains(files.back().GetFileHash())) << "a new one is found at once";
	EXPECT_GE(finder().foundSources.size(), FILES / STEP + 1);

	finder().kad.GetSearches().PrepareFindKeywords("collection", {}, finder());
	kad.Run(5min);
	EXPECT_GE(TakeFound().size(), 300) << "as many as one answer may have";
	EXPECT_EQ(kad.GetStatistics().GetBannedClientCount(), 0U);
}

INSTANTIATE_TEST_SUITE_P(Sizes, KadPublisherInASmallNetwork, testing::Values(2, 9, 29));
