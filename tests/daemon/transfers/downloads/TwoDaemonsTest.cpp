/*
 * Lets one daemon download from another, both in one process and on one event loop. Share writes a
 * file into the giver's folder and waits until it is hashed; then the downloader learns of the
 * giver, by hand or from a link. Where a whole file has to arrive, the tests themselves turn the
 * giver's upload queue and the downloader's ticks until it has. What the giver thinks of a file
 * travels the same way, and one test feeds the list of sources directly, without any daemon.
 */
#include <gtest/gtest.h>

#include "daemon/transfers/downloads/Downloader.h"

namespace {

/// Another daemon that shares what the first one downloads.
struct TwoDaemons : Downloader {
	TwoDaemons()
	{
		CPreferences::Nick = "Somebody";
		CPreferences::MaxUpload = 0;
		settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(shared.Path().string()))});
	}
	~TwoDaemons() override
	{
		// The threads stop first, so that nothing new is on its way when the loop runs for the
		// last time. Both must happen here, as the giver is destroyed right after this body.
		CThreadScheduler::Terminate();
		i2p.loop.RunPending(); // what files were hashed
	}
	TwoDaemons(const TwoDaemons&) = delete;
	TwoDaemons& operator=(const TwoDaemons&) = delete;

	void Share(const SharedContent& content)
	{
		const std::filesystem::path path = shared.File("Some file.bin");
		WriteWholeFile(path, content.bytes);
		last_write_time(path, last_write_time(path) - std::chrono::hours(1)); // it is hashed at once
		giver.transfers.sharedfiles->Reload();
		// A file is found by its hash only once it is hashed. After this the tests use what
		// GetFileByID returns without asking whether it is null.
		EXPECT_TRUE(i2p.loop.RunUntil(
		    [&] { return giver.transfers.sharedfiles->GetFileByID(content.hash) != nullptr; }));
	}

	TempDir shared;
	Peer giver{i2p, settings, 2};
};

} // namespace

TEST_F(TwoDaemons, AFileComesFromOneToTheOtherByteForByte)
{
	// One byte, exactly one part, and a part followed by a second one of a single byte.
	for (const std::size_t size : {std::size_t{1}, PARTSIZE, PARTSIZE + 1}) {
		const SharedContent content(size);
		Share(content);
		CPartFile& file = Download(content);
		ASSERT_TRUE(Queue().AddNewSource(file, *MakeClient(peer.transfers, giver.GetDest())));
		const CClientRef client = *file.GetSources().begin();
		EXPECT_TRUE(client->Download().AskForDownload());
		ASSERT_TRUE(i2p.loop.RunUntil([&] {
			// The giver has a clock of his own, which Tick doesn't move.
			giver.node.now += std::chrono::milliseconds(10);
			giver.transfers.uploadqueue->Process(giver.transfers.Now());
			Tick(std::chrono::milliseconds(10));
			return file.GetData().GetMissing().size() == 0;
		})) << size;
		ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); })) << size;
		EXPECT_EQ(ReadWholeFile(incoming.File("Some file.bin")), content.bytes);
		// Each size uses the same name, so the way must be free for the next one.
		std::filesystem::remove(incoming.File("Some file.bin"));
	}
}

TEST_F(TwoDaemons, TheOpinionOfTheGiverComesWithTheFileAndStaysWhenHeGoes)
{
	const SharedContent content(PARTSIZE); // more than comes while he changes his mind
	Share(content);
	giver.transfers.sharedfiles->GetFileByID(content.hash)->SetCommentAndRating("Only the trailer", 2);
	CPartFile& file = Download(content);
	ASSERT_TRUE(Queue().AddNewSource(file, *MakeClient(peer.transfers, giver.GetDest())));
	const CClientRef client = *file.GetSources().begin();
	EXPECT_TRUE(client->Download().AskForDownload());
	// Nothing separates the opinions, so a comparison with a single one also fails if there are
	// two.
	const auto getOpinions = [&] {
		std::string text;
		for (const SourceOpinion& each : file.Sources().GetOpinions()) {
			text += std::to_string(each.said.rating) + " " + each.said.comment.utf8_string();
		}
		return text;
	};
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return getOpinions() == "2 Only the trailer"; }));

	CKnownFile& shownFile = *giver.transfers.sharedfiles->GetFileByID(content.hash);
	const auto change = [&](const wxString& comment, uint8_t rating) {
		shownFile.SetCommentAndRating(comment, rating);
		for (const CClientRef& taker : giver.transfers.sharedfiles->GetUploadingClients(shownFile)) {
			taker->Upload().OnCommentChanged();
		}
	};
	// No comment and no rating take the opinion back: the list gets empty, it doesn't keep a blank
	// entry.
	change("", 0);
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return getOpinions().empty(); }));
	change("The whole film", 4);
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return getOpinions() == "4 The whole film"; }));
	// Stopping drops the sources, but what they said must outlive them.
	file.StopFile();
	ASSERT_TRUE(file.GetSources().empty());
	EXPECT_EQ(getOpinions(), "4 The whole film");
}

TEST_F(TwoDaemons, TheOpinionOfTheGiverIsHeardThoughLiarsHaveLeftNoRoomForItBeforeHeGaveAnything)
{
	const SharedContent content(1'000);
	Share(content);
	giver.transfers.sharedfiles->GetFileByID(content.hash)->SetCommentAndRating("Only the trailer", 2);
	CPartFile& file = Download(content);
	// 190 invented sources, each with another first byte in its address, speak before the giver is
	// even known.
	for (uint8_t liar = 10; liar < 200; ++liar) {
		file.Sources().TakeOpinion({.source = CI2PAddress::FromBinary(CI2PAddress::Raw{liar}),
		    .userName = "",
		    .fileName = "",
		    .said = {.rating = 5, .comment = ""}});
	}
	ASSERT_TRUE(Queue().AddNewSource(file, *MakeClient(peer.transfers, giver.GetDest())));
	EXPECT_TRUE((*file.GetSources().begin())->Download().AskForDownload());
	EXPECT_TRUE(TickUntil([&] {
		giver.transfers.uploadqueue->Process(giver.transfers.Now());
		return !file.IsPartFile();
	}));
	EXPECT_EQ(file.Sources().GetOpinions().back().said.comment, "Only the trailer");
	EXPECT_TRUE(file.Sources().GetOpinions().back().hasGiven);
}

TEST(DownloadSources, ALiarWithManyNamesHidesNoOpinion)
{
	CDownloadSources sources;
	const auto give = [&sources](uint8_t who, uint64_t bytes) {
		sources.OnGift(CI2PAddress::FromBinary(CI2PAddress::Raw{who}), bytes, 100);
	};
	const auto say = [&sources](uint8_t who, uint8_t rating) {
		sources.TakeOpinion({.source = CI2PAddress::FromBinary(CI2PAddress::Raw{who}),
		    .userName = "",
		    .fileName = "",
		    .said = {.rating = rating, .comment = ""}});
	};
	say(1, 5);
	for (uint8_t liar = 10; liar < 200; ++liar) {
		give(liar, 1);
		say(liar, 1);
	}
	give(2, 60);
	give(2, 60);
	say(2, 4);
	say(3, 3);
	std::string ratings;
	for (const SourceOpinion& each : sources.GetOpinions()) {
		ratings += std::to_string(each.said.rating) + (each.hasGiven ? "!" : "");
	}
	// 50 opinions are left: the first one, 48 of the 190 liars and the one of peer 2. A single
	// byte doesn't count as having given, two gifts of 60 do. Peer 3, who gave nothing, came too
	// late for a place.
	EXPECT_EQ(ratings, "5" + std::string(48, '1') + "4!");
}

TEST_F(TwoDaemons, ALinkThatNamesItsSourceNeedsNeitherAServerNorKad)
{
	const SharedContent content(1000);
	Share(content);
	ASSERT_FALSE(peer.transfers.IsConnected());
	peer.node.network.endpoints.m_networkReady = true;
	// Nobody calls AddNewSource or AskForDownload here: the link and the ticks have to do it all.
	EXPECT_TRUE(Queue().AddLink(content.Link() + "|sources," + giver.GetDest().GetDestinationText() + "|/"));
	const CPartFile& file = *Queue().GetFileByID(content.hash);
	EXPECT_TRUE(TickUntil([&] {
		giver.transfers.uploadqueue->Process(giver.transfers.Now());
		return !file.IsPartFile();
	}));
}
