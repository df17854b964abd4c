/*
 * Checks which download a source serves when several want it. A test registers one remote peer, or
 * two, with several files in a chosen order, then stops, pauses or leaves the present file, or
 * calls SwapToAnotherFile, and looks where the source went. A source belongs to the source list of
 * one file at a time, while the other files only remember him as busy elsewhere. The tests that
 * end with packets drive a scripted remote side, so that the switch also shows in what he is
 * asked.
 */
#include <gtest/gtest.h>

#include "daemon/transfers/downloads/SourceTest.h"

using namespace std::chrono_literals;

TEST_F(Downloader, ASourceIsSwappedToTheMostUrgentFileAndNotBackTooSoon)
{
	CPartFile& normal = Download(SharedContent(1000));
	CPartFile& low = Download(SharedContent(1001));
	CPartFile& high = Download(SharedContent(1002));
	low.SetDownPriority(PRIORITY_LOW);
	high.SetDownPriority(PRIORITY_HIGH);
	Peer other(i2p, settings, 2);
	// The same address is added to each file through a new client object, yet only the first file
	// gets him into its source list. The other two requests are kept with him as files he can be
	// swapped to.
	for (CPartFile* file : {&normal, &low, &high}) {
		EXPECT_TRUE(Queue().AddNewSource(*file, *MakeClient(peer.transfers, other.GetDest())));
	}
	ASSERT_EQ(normal.GetSourceCount(), 1U);
	const CClientRef client = *normal.GetSources().begin();
	DownloadSide& side = client->Download();

	EXPECT_TRUE(side.SwapToAnotherFile({}));
	EXPECT_EQ(side.GetRequestFile(), &high);
	EXPECT_EQ(high.GetSourceCount(), 1U);
	EXPECT_EQ(normal.GetSourceCount(), 0U);
	EXPECT_TRUE(side.SwapToAnotherFile({}));
	EXPECT_EQ(side.GetRequestFile(), &low);

	// High was left by the second swap and normal by the first, both at the present clock time, so
	// neither may be chosen again yet.
	EXPECT_FALSE(side.SwapToAnotherFile({})) << "the other two were left just now";
	// A file that was left stays barred for 15 minutes, which are 900,000 ms. This step stops one
	// millisecond short of that, and the 1ms further down completes it.
	peer.node.now += 899'999ms;
	EXPECT_FALSE(side.SwapToAnotherFile({}));
	EXPECT_TRUE(side.SwapToAnotherFile({.ignoreSuspension = true, .target = &normal}))
	    << "the user may want it all the same";
	peer.node.now += 1ms;
	// High was left 900,000 ms ago and is free again, while low was left only 1 ms ago. With
	// removeCompletely the request for normal is dropped as well, so he can't go back there later.
	EXPECT_TRUE(side.SwapToAnotherFile({.removeCompletely = true}));
	EXPECT_EQ(side.GetRequestFile(), &high);

	// Normal has been removed and low is stopped, so no candidate is left even with both limits
	// ignored.
	low.StopFile();
	EXPECT_FALSE(side.SwapToAnotherFile({.ignoreNoNeeded = true, .ignoreSuspension = true}));
	side.SetDownloadState(DS_DOWNLOADING);
	// Low could be chosen again now, but a source in DS_DOWNLOADING is not moved away from the
	// file he is sending.
	low.ResumeFile();
	EXPECT_FALSE(side.SwapToAnotherFile({.ignoreNoNeeded = true, .ignoreSuspension = true}));
}

TEST_F(Downloader, SeveralSourcesOfManySmallFilesTurnToDifferentOnes)
{
	const std::vector<CPartFile*> files{&Download(SharedContent(1000)), &Download(SharedContent(1001)),
	    &Download(SharedContent(1002)), &Download(SharedContent(1003))};
	const Peer ann(i2p, settings, 2);
	const Peer cat(i2p, settings, 3);
	for (CPartFile* file : files) {
		for (const Peer* person : {&ann, &cat}) {
			EXPECT_TRUE(Queue().AddNewSource(*file, *MakeClient(peer.transfers, person->GetDest())));
		}
	}
	// Both sources begin at files[0]. When it stops, they must not both go to files[1]: one goes
	// there and the other to files[2], so that two files make progress at once.
	ASSERT_EQ(files[0]->GetSourceCount(), 2U);
	files[0]->StopFile(); // as at its end
	EXPECT_EQ(files[1]->GetSourceCount(), 1U);
	EXPECT_EQ(files[2]->GetSourceCount(), 1U);
}

TEST_F(Downloader, AFilmDoesNotWaitForAllSmallFilesOfItsSource)
{
	CPartFile& first = Download(SharedContent(1000));
	CPartFile& film = Download(SharedContent(5 * PARTSIZE + 1));
	CPartFile& last = Download(SharedContent(1001));
	const Peer other(i2p, settings, 2);
	for (CPartFile* file : {&first, &film, &last}) {
		EXPECT_TRUE(Queue().AddNewSource(*file, *MakeClient(peer.transfers, other.GetDest())));
	}
	// The film of six parts was added before the last small file, and its size must not put it
	// behind that one.
	first.StopFile(); // as at its end
	EXPECT_EQ(film.GetSourceCount(), 1U);
}

TEST_F(Downloader, AFileWhoseRestOthersOwedComesAgainBeforeLaterOnes)
{
	CPartFile& first = Download(SharedContent(1000));
	CPartFile& second = Download(SharedContent(1001));
	CPartFile& third = Download(SharedContent(1002));
	Peer other(i2p, settings, 2);
	for (CPartFile* file : {&first, &second, &third}) {
		EXPECT_TRUE(Queue().AddNewSource(*file, *MakeClient(peer.transfers, other.GetDest())));
	}
	DownloadSide& side = (*first.GetSources().begin())->Download();
	// He has nothing that first needs, so the swap takes the next file in order, second, and first
	// becomes one he has left.
	side.SetDownloadState(DS_NONEEDEDPARTS);
	EXPECT_TRUE(side.SwapToAnotherFile({}));
	ASSERT_EQ(side.GetRequestFile(), &second);

	// The 15 minutes end the bar on returning to first, so the check after Process can't pass
	// merely because first is still barred.
	peer.node.now += 15min;
	side.SetDownloadState(DS_ONQUEUE);
	first.SetAutoSwapA4AF(true);
	first.Process(peer.transfers.Now(), true);
	ASSERT_EQ(side.GetRequestFile(), &second) << "where he has something he would lose his place for a guess";
	// Leaving second makes him choose anew between first and third. The earlier lack of needed
	// parts doesn't put first behind third.
	side.Leave(second); // it is complete
	EXPECT_EQ(side.GetRequestFile(), &first) << "while there are others it would never get the rest";
}

TEST_F(Source, TurnsToTheFilmThatTheUserWantsFirstWhileOthersSendTheRestOfASong)
{
	CPreferences::MaxSourcesPerFile = 300;
	Transfer slow(*this, 100'000);
	CPartFile& film = Download(SharedContent(5 * PARTSIZE + 1));
	CPartFile& song = Download(SharedContent(1'000));
	film.SetDownPriority(PRIORITY_HIGH);
	ScriptedSource free(i2p, slow.content);
	const CClientRef client = free.Offer(peer, slow.file, true);
	// Song is added before film, so only the high priority of film can explain that he ends there.
	Queue().AddConnectedClientAsSource(song, *client);
	Queue().AddConnectedClientAsSource(film, *client);
	free.AnswerQuestions();
	free.GiveSlot();
	// The only block is already expected from the slow source, so the free one has nothing to send
	// and his slot is given back. The ticks then let him turn to another file.
	EXPECT_EQ(free.WaitFor(OP_CANCELTRANSFER), "");
	TickSeconds(10);
	EXPECT_EQ(client->Download().GetRequestFile(), &film);
}

TEST_F(Source, OfAPausedDownloadTurnsToOneThatRuns)
{
	const SharedContent wanted(2'000);
	Transfer transfer(*this, 700'000);
	CPartFile& other = Download(wanted);
	DownloadSide& side = transfer.client->Download();
	Queue().AddConnectedClientAsSource(other, *transfer.client);
	transfer.file.PauseFile();
	ASSERT_TRUE(TickUntil([&] { return side.GetRequestFile() == &other; }));
	EXPECT_EQ(transfer.file.Sources().GetBusyElsewhere().size(), 1U) << "it can have him again";
}

TEST_F(Source, MayGiveTheSlotOfAPausedDownloadToOneThatRuns)
{
	const SharedContent wanted(2'000);
	const std::string hash(AsCharacters({wanted.hash.GetHash(), MD4HASH_LENGTH}));
	Transfer transfer(*this, 700'000);
	Queue().AddConnectedClientAsSource(Download(wanted), *transfer.client);
	transfer.file.PauseFile();
	EXPECT_EQ(transfer.source.WaitFor(OP_CANCELTRANSFER), "");
	// He grants a slot although it was just cancelled. It is used for the running download: first
	// comes the question for its name, then the request for its parts, both beginning with its
	// hash.
	transfer.source.Send(CPacket(OP_ACCEPTUPLOADREQ, 0, OP_EDONKEYPROT));
	EXPECT_EQ(transfer.source.WaitFor(OP_REQUESTFILENAME), hash);
	CMemFile answer;
	answer.WriteHash(wanted.hash);
	answer.WriteString("His name");
	transfer.source.Send({answer, OP_EDONKEYPROT, OP_REQFILENAMEANSWER});
	EXPECT_TRUE(transfer.source.WaitFor(OP_REQUESTPARTS).starts_with(hash));
}

TEST_F(Downloader, ASourceWhoseFileHasGoneIsAskedForTheNextAtOnce)
{
	const SharedContent gone(1000);
	const SharedContent there(1001);
	CPartFile& file = Download(gone);
	CPartFile& next = Download(there);
	ScriptedSource giver(i2p, gone);
	const CClientRef client = giver.Offer(peer, file);
	giver.AnswerQuestions();
	giver.GiveSlot();
	EXPECT_FALSE(giver.WaitForBlocks().empty());
	Queue().AddConnectedClientAsSource(next, *client);
	// The slot ends first, then he says that he lacks the file. The next question must already
	// carry the hash of the other download, without any step of the clock in this test.
	giver.Send(CPacket(OP_OUTOFPARTREQS, 0, OP_EDONKEYPROT));
	CMemFile out;
	out.WriteHash(gone.hash);
	giver.Send({out, OP_EDONKEYPROT, OP_FILEREQANSNOFIL});
	const std::string question = giver.WaitFor(OP_MULTIPACKET_EXT);
	EXPECT_TRUE(question.starts_with(AsCharacters({there.hash.GetHash(), MD4HASH_LENGTH})));
}
