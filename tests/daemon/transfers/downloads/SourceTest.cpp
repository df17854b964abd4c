/*
 * Plays the remote side of downloads with scripted peers and checks how sources are asked, served,
 * given up and taken back. In a typical test a ScriptedSource offers a file, answers the questions
 * and gives a slot, after which the test reads the wanted blocks or waits for a certain packet.
 * Transfer packs these first steps together, with the file, its content, the source and the client
 * as members. Time moves only as far as a test lets it, mostly through Tick. Where a packet should
 * change nothing, HasHeard comes before the check, which could otherwise run before the packet was
 * handled.
 */
#include <gtest/gtest.h>

#include "daemon/runtime/Obstacle.h"
#include "daemon/transfers/downloads/SourceTest.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "support/Mutate.h"

TEST_F(Source, SendsTheFileWhateverHeKnowsOfTheProtocol)
{
	// Old and new ways of asking are each tried with a tiny file and with one of four blocks. Each
	// round has its own size, so the transferred bytes can be compared with it exactly.
	for (const auto& [isOld, size] :
	    std::vector<std::pair<bool, std::size_t>>{{true, 1}, {false, 2}, {true, 700'000}, {false, 700'001}}) {
		const SharedContent content(size);
		CPartFile& file = Download(content);
		ScriptedSource giver(i2p, content);
		const CClientRef client = giver.Offer(peer, file, isOld);
		giver.AnswerQuestions();
		giver.GiveSlot();
		SendAll(giver, size);
		EXPECT_TRUE(IsDelivered(file, content)) << size;
		EXPECT_EQ(client->Download().GetTransferredDown(), size);
	}
}

TEST_F(Source, TheLogTellsWhyHeSendsNothingYet)
{
	const EnabledCategory lines(LogCategory::DownloadQueue);
	const SharedContent content(1'000);
	CPartFile& file = Download(content);
	ScriptedSource giver(i2p, content);
	const CClientRef client = giver.Offer(peer, file);
	giver.AnswerQuestions();
	ASSERT_TRUE(HasState(client, DS_ONQUEUE));
	const std::string name = client->GetDest().GetHashCodeText().utf8_string();
	std::string steps;
	for (const std::string& line : log.Lines()) {
		if (line.find("Source " + name + " of ") != line.npos) {
			// Cuts each line from its last colon on, so the joined text lists the states in order.
			// A state that was logged twice or left out would change it.
			steps += line.substr(line.rfind(':'));
		}
	}
	EXPECT_EQ(steps, ": Connecting: Asking: On Queue");
}

TEST_F(Source, WhoSendsFastIsAskedForMoreAtOnce)
{
	const SharedContent content(40 * ZQBLOCKSIZE);
	CPartFile& file = Download(content);
	ScriptedSource giver(i2p, content);
	giver.takesTags = true;
	(void)giver.Offer(peer, file, true);
	giver.AnswerQuestions();
	giver.GiveSlot();
	// The number of requested blocks doubles each time he has sent all of them. The three rounds
	// need 3 + 6 + 12 = 21 of the 40 blocks, so the end of the file never limits a request.
	for (const std::size_t count : {3U, 6U, 12U}) {
		const std::vector<ByteRange> blocks = giver.WaitForBlocks();
		EXPECT_EQ(blocks.size(), count);
		for (const ByteRange& block : blocks) {
			giver.SendBlock(block);
		}
	}
}

TEST_F(Source, AFileOfSeveralPartsBeginsWithTheirHashes)
{
	const SharedContent content(PARTSIZE + 1);
	CPartFile& file = DownloadWithoutHashes(content);
	// One byte more gives the same number of parts but other hashes, so the count alone can't
	// expose the lie. The hashes have to be checked against the hash of the file.
	const SharedContent lie(PARTSIZE + 2);
	ScriptedSource liar(i2p, content);
	const CClientRef lying = liar.Offer(peer, file);
	liar.AnswerQuestions();
	liar.SendHashSet(lie.parts);
	EXPECT_TRUE(liar.WaitForClose());

	ScriptedSource giver(i2p, content);
	// The refused hash set must leave nothing behind: the next source is asked for the hashes
	// again and his are the ones the file keeps.
	const CClientRef client = giver.Offer(peer, file);
	giver.AnswerQuestions();
	giver.SendHashSet(content.parts);
	giver.GiveSlot();
	EXPECT_GE(giver.WaitForBlocks().size(), 3U);
	EXPECT_EQ(file.GetHashList(), content.parts);
}

TEST_F(Source, IsAskedForTheBeginOfAFileFirstWhereItGrowsOnlyByWriting)
{
	const SharedContent content(3 * PARTSIZE + 1000);
	Download(content);
	Restart([this] { std::filesystem::resize_file(temp.File("001.part"), 0); }); // its disk knows no holes
	// The file is looked up anew, since the restart replaces the queue to which the earlier
	// download belonged.
	CPartFile& file = *Queue().GetFileByID(content.hash);
	ASSERT_TRUE(TickUntil([&] { return file.GetStatus() == PartFileStatus::Empty; }));
	ScriptedSource friendly(i2p, content);
	const CClientRef client = Begin(friendly, file);
	const std::vector<ByteRange> blocks = friendly.WaitForBlocks();
	ASSERT_FALSE(blocks.empty());
	// Where a file can't have holes, writing far behind its end would first fill all the space
	// before it. So the blocks have to start at byte 0, although the source has all four parts.
	EXPECT_EQ(blocks.front().start, 0U);
}

TEST_F(Source, MayTellHisPartsBeforeHeIsAsked)
{
	const SharedContent content(PARTSIZE + 1);
	CPartFile& file = DownloadWithoutHashes(content);
	ScriptedSource giver(i2p, content);
	const CClientRef client = giver.Offer(peer, file);
	// Taking him out and adding him again over the same connection starts the questions anew,
	// while answers to the earlier ones may still arrive. The hash set then stays owed, and ten
	// ticks later he must still be a source.
	Queue().RemoveSource(*client);
	Queue().AddConnectedClientAsSource(file, *client);
	giver.AnswerQuestions();
	ASSERT_TRUE(HasState(client, DS_REQHASHSET));
	for (int i = 0; i < 10; ++i) {
		Tick();
	}
	EXPECT_EQ(file.GetSourceCount(), 1U);
}

TEST_F(Source, IsNotToBlameForALinkWithAWrongSize)
{
	const SharedContent content(PARTSIZE + 10);
	// The link claims four full parts, but the hash belongs to content of two parts. No source can
	// satisfy both, so each of them leaves this download without being marked as dead.
	ASSERT_TRUE(Queue().AddLink(CFormat("ed2k://|file|a|%u|%s|/") % (4 * PARTSIZE) % content.hash.Encode()));
	CPartFile& file = WaitForFiles(content);
	for (const bool hasAll : {false, true}) {
		ScriptedSource honest(i2p, content);
		const CClientRef client = honest.Offer(peer, file);
		// Two entries in the status contradict the size at once. An empty status means that he has
		// the whole file, so in the second round the mismatch shows only when his two hashes
		// arrive.
		const PartStatus parts(hasAll ? 0 : 2, true);
		honest.AnswerQuestions(parts);
		if (hasAll) {
			honest.SendHashSet(content.parts);
		}
		ASSERT_TRUE(i2p.loop.RunUntil([&] { return file.GetSourceCount() == 0; }));
		EXPECT_FALSE(peer.transfers.clientlist->IsDeadSource(*client)) << "he may have other files";
	}
}

TEST_F(Source, SomebodyElseIsAskedForTheHashesWhenOneOwesThemForEver)
{
	const SharedContent content(PARTSIZE + 1);
	CPartFile& file = DownloadWithoutHashes(content);
	// In the first round the open question keeps others from being asked, until stopping the file
	// frees it. In the second round the hashes count as needed even while this source owes them,
	// so one silent source can't block the file again.
	for (const bool isStopped : {true, false}) {
		ScriptedSource giver(i2p, content);
		const CClientRef client = giver.Offer(peer, file);
		giver.AnswerQuestions();
		ASSERT_TRUE(HasState(client, DS_REQHASHSET));
		EXPECT_EQ(file.IsHashSetNeeded(), !isStopped) << "the first time nobody else is asked meanwhile";
		if (isStopped) {
			file.StopFile();
			file.ResumeFile();
		} else {
			// Waiting for an upload keeps the client alive after the connection ends, so the test
			// can see that he stays with the file and that his state has been reset.
			peer.transfers.uploadqueue->AddClientToQueue(*client); // so he stays without a connection
			client->Disconnected("gone");
			EXPECT_EQ(client->Download().GetRequestFile(), &file);
			EXPECT_EQ(client->Download().GetDownloadState(), DS_NONE); // and is asked again
			peer.transfers.uploadqueue->RemoveFromWaitingQueue(*client);
		}
		EXPECT_TRUE(file.IsHashSetNeeded());
	}
}

TEST_F(Source, IsAskedForTheHashesAgainWhenHeCallsAnew)
{
	const SharedContent content(PARTSIZE + 1);
	CPartFile& file = DownloadWithoutHashes(content);
	ScriptedSource giver(i2p, content);
	// The second call must not find the question of the lost connection still open, or he would
	// never be asked for the hashes on the new one.
	for (int call = 0; call < 2; ++call) {
		const CClientRef client = giver.Offer(peer, file);
		giver.AnswerQuestions();
		EXPECT_TRUE(HasState(client, DS_REQHASHSET));
		giver.Vanish();
	}
}

TEST_F(Source, OthersAreAskedForTheHashesAfterAMinute)
{
	const SharedContent content(PARTSIZE + 1);
	CPartFile& file = DownloadWithoutHashes(content);
	ScriptedSource silent(i2p, content);
	const CClientRef silentThere = silent.Offer(peer, file);
	silent.AnswerQuestions();
	ASSERT_TRUE(HasState(silentThere, DS_REQHASHSET));
	// He speaks at seconds 0 and 40 but never sends the hashes. The 80 seconds go past the minute,
	// after which his open question may no longer keep the honest source from being asked.
	for (int second = 0; second < 80; ++second) {
		if (second % 40 == 0) { // he tells something else, to be asked before the others again
			CMemFile status;
			status.WriteHash(content.hash);
			WritePartStatus(status, {});
			silent.Send({status, OP_EDONKEYPROT, OP_FILESTATUS});
			ASSERT_TRUE(HasHeard(silentThere, silent));
		}
		Tick(std::chrono::seconds(1));
	}
	ScriptedSource honest(i2p, content);
	const CClientRef honestThere = honest.Offer(peer, file);
	honest.AnswerQuestions();
	honest.SendHashSet(content.parts);
	ASSERT_TRUE(HasState(honestThere, DS_ONQUEUE));
	TickSeconds(20);
	EXPECT_FALSE(file.IsHashSetNeeded());
}

TEST_F(Source, BlocksOfWhoeverStallsOrVanishesGoToOthers)
{
	for (const bool isSilent : {true, false}) {
		// The two sizes give each round a download of its own. Three of the four blocks are asked
		// of the first source, so the block at byte 0 is his until he stalls or goes.
		Transfer first(*this, isSilent ? 700'000 : 700'001); // four blocks
		EXPECT_EQ(first.source.WaitForBlocks().size(), 3U);
		if (isSilent) {
			Tick(std::chrono::milliseconds(100'000));
			EXPECT_EQ(first.client->Download().GetDownloadState(), DS_DOWNLOADING);
			// The first 10,000 bytes lie in the fourth block, which was not requested, and the
			// next 1,000 bytes are only the start of the third. Neither counts as enough progress
			// to save the connection.
			first.source.SendBlock({690'000, 699'999});                       // nobody has asked for it
			first.source.SendBlock({2 * ZQBLOCKSIZE, 2 * ZQBLOCKSIZE + 999}); // at this pace it takes hours
			ASSERT_TRUE(HasHeard(first.client, first.source));
			Tick(std::chrono::milliseconds(1));
			EXPECT_TRUE(first.source.WaitForClose());
		} else {
			first.source.Disconnect();
		}
		ASSERT_TRUE(HasState(first.client, DS_ONQUEUE));
		ScriptedSource second(i2p, first.content);
		(void)Begin(second, first.file);
		const std::vector<ByteRange> blocks = second.WaitForBlocks();
		// The second source must be asked for the first block. If it stayed reserved for the one
		// who has gone, the file could never be finished.
		EXPECT_TRUE(std::ranges::count(blocks, ByteRange{0, ZQBLOCKSIZE - 1})) << isSilent;
	}
}

TEST_F(Source, KeepsHisSlotWhenOthersAreAskedForTheLastBlocksToo)
{
	Transfer slow(*this, 700'000); // four blocks
	ASSERT_EQ(slow.source.WaitForBlocks().size(), 3U);
	slow.source.SendBlock({0, 19'999});
	ScriptedSource fast(i2p, slow.content);
	(void)Begin(fast, slow.file);
	// Three blocks are expected from the slow source, so the fast one gets only the rest, which is
	// the fourth block. After that nothing is free and his slot is cancelled.
	SendAll(fast, 700'000 - 3 * ZQBLOCKSIZE);
	EXPECT_EQ(fast.WaitFor(OP_CANCELTRANSFER), "");
	Tick(std::chrono::seconds(1));
	EXPECT_GT(slow.file.GetRate(), 0);
	// After 70 seconds without data the rate has to fall to 0. The unrequested bytes sent next
	// must not raise it again.
	for (int i = 0; i < 35; ++i) {
		Tick(std::chrono::seconds(2));
	}
	EXPECT_EQ(slow.file.GetRate(), 0) << "nothing comes";
	slow.source.SendBlock({690'000, 699'999}); // nobody has asked him for it
	ASSERT_TRUE(HasHeard(slow.client, slow.source));
	Tick(std::chrono::seconds(1));
	EXPECT_EQ(slow.file.GetRate(), 0) << "it is of no use";
	fast.GiveSlot();
	// Now the fast source is asked for the three blocks that the slow one still owes. The slow one
	// keeps his slot, and the file is completed by both: the rest of the first block from him, the
	// other two from the fast one.
	EXPECT_EQ(fast.WaitForBlocks().size(), 3U);
	EXPECT_EQ(slow.client->Download().GetDownloadState(), DS_DOWNLOADING);
	slow.source.SendBlock({20'000, ZQBLOCKSIZE - 1});
	fast.SendBlock({ZQBLOCKSIZE, 3 * ZQBLOCKSIZE - 1});
	EXPECT_TRUE(IsDelivered(slow.file, slow.content));
}

TEST_F(Source, WhatHeGoesOnToSendInHisNextSlotIsAskedOfNobodyElse)
{
	Transfer first(*this, 2 * ZQBLOCKSIZE);
	ASSERT_EQ(first.source.WaitForBlocks().size(), 2U);
	first.source.SendBlock({0, ZQBLOCKSIZE - 1});
	// The new slot begins while the second block is still on its way. The reservation has to
	// survive this change, so that a second source finds nothing left to send.
	first.source.RenewSlot();
	ASSERT_TRUE(HasHeard(first.client, first.source));
	ASSERT_EQ(first.client->Download().GetDownloadState(), DS_DOWNLOADING);
	ScriptedSource second(i2p, first.content);
	const CClientRef client = second.Offer(peer, first.file, true);
	second.AnswerQuestions();
	second.GiveSlot();
	EXPECT_EQ(second.WaitFor(OP_CANCELTRANSFER), "") << "it would come twice";
}

TEST_F(Source, MayStillAnswerForADownloadThatWasStopped)
{
	const SharedContent content(700'000);
	const SharedContent other(600'000);
	CPartFile& first = Download(content);
	CPartFile& second = Download(other);
	ScriptedSource giver(i2p, content);
	const CClientRef client = giver.Offer(peer, first, true);
	// Stopping one file pushes the client to the other, which was noted just before. The stopped
	// file is resumed at once so that a later swap can go back to it.
	const auto swap = [&](CPartFile& from, CPartFile& to) {
		client->Download().AddRequestForAnotherFile(to);
		from.StopFile();
		from.ResumeFile();
		EXPECT_EQ(client->Download().GetRequestFile(), &to);
	};
	swap(first, second);
	// These answers are about the first file, while the client is now being asked for the second.
	// They must not move his state on from DS_ASKING.
	giver.AnswerQuestions();
	ASSERT_TRUE(HasHeard(client, giver));
	EXPECT_EQ(client->Download().GetDownloadState(), DS_ASKING);

	swap(second, first);
	giver.AnswerQuestions();
	giver.GiveSlot();
	const std::vector<ByteRange> blocks = giver.WaitForBlocks();
	ASSERT_FALSE(blocks.empty());
	swap(first, second);
	// The block was requested for the first file. Arriving after the swap, it must not be taken
	// for data of the second or for a slot there.
	giver.SendBlock(blocks.front());
	ASSERT_TRUE(HasHeard(client, giver));
	EXPECT_EQ(client->Download().GetDownloadState(), DS_ASKING);
}

TEST_F(Source, IsCalledAgainWhenOurRouterHasForgottenUsMeanwhile)
{
	const SharedContent content(700'000);
	CPartFile& file = Download(content);
	const ScriptedPeer silent(i2p);
	ASSERT_TRUE(Queue().AddNewSource(file, *MakeClient(peer.transfers, silent.GetDest())));
	const CClientRef client = *file.GetSources().begin();
	EXPECT_TRUE(client->Download().AskForDownload());
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return client->GetSocket()->IsConnected(); }));
	client->Upload().StartSession(); // he would have got a slot from us, too
	// All streams break with our own router, which says nothing about the source. So he is not
	// counted as dead and may be called once more.
	i2p.router.Restart();
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return client->GetSocket() == nullptr; }));
	EXPECT_FALSE(peer.transfers.clientlist->IsDeadSource(*client));
	EXPECT_TRUE(client->Download().AskForDownload());
	EXPECT_EQ(file.GetSourceCount(), 1U);
	// The result shows that he was still waiting for an upload. The call also takes him off that
	// queue, so the next question meets a client who no longer waits for anything from us.
	EXPECT_TRUE(peer.transfers.uploadqueue->RemoveFromWaitingQueue(*client)) << "he still wants the slot";
	EXPECT_FALSE(client->Download().AskForDownload()) << "but not for ever";
	EXPECT_TRUE(peer.transfers.clientlist->IsDeadSource(*client));
}

TEST_F(Source, WhomWeCouldNotReachIsAskedAsSoonAsHeComesHimself)
{
	const SharedContent content(700'000);
	CPartFile& file = Download(content);
	ScriptedPeer giver(i2p);
	ASSERT_TRUE(Queue().AddNewSource(file, *MakeClient(peer.transfers, giver.GetDest())));
	const CClientRef client = *file.GetSources().begin();
	EXPECT_TRUE(client->Download().AskForDownload());
	giver.Accept();
	// The stream opens but ends before he has introduced himself, so this counts as a failed call.
	// The time of asking is kept and a short pause begins.
	giver.Disconnect();
	ASSERT_TRUE(HasState(client, DS_TOOMANYCONNS));
	EXPECT_EQ(client->Download().GetShownState(), DS_ERROR) << "there is no lack of connections";
	EXPECT_TRUE(client->Download().GetLastAskedTime());
	EXPECT_EQ(client->Download().GetAskPause(), std::chrono::minutes(1)) << "he may just have been restarted";
	// When he introduces himself, the time of the last question is cleared. The pause of a minute
	// therefore no longer holds back the next one.
	giver.Introduce(peer, content.hash);
	EXPECT_FALSE(client->Download().GetLastAskedTime());
}

TEST_F(Source, WhoHasAllButCanNoLongerBeReachedKeepsUsFromLookingForNobody)
{
	const SharedContent content(700'000);
	CPartFile& file = Download(content);
	ScriptedSource giver(i2p, content);
	const CClientRef client = giver.Offer(peer, file);
	giver.AnswerQuestions();
	ASSERT_TRUE(HasState(client, DS_ONQUEUE));
	EXPECT_TRUE(file.IsSupplied());
	// Losing the connection alone doesn't end his place in the file's supply. Only the failed new
	// call further down, where the stream closes without a greeting, takes it away.
	giver.Disconnect();
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return client->GetSocket() == nullptr; }));
	EXPECT_TRUE(file.IsSupplied()) << "he may keep us in his queue";
	EXPECT_TRUE(client->Download().AskForDownload());
	giver.Accept();
	giver.Disconnect();
	ASSERT_TRUE(HasState(client, DS_TOOMANYCONNS));
	EXPECT_FALSE(file.IsSupplied());
}

TEST_F(Source, WhomWeHaveGivenUpIsASourceAgainAsSoonAsHeComesHimself)
{
	const SharedContent content(700'000);
	CPartFile& file = Download(content);
	CPartFile& second = Download(SharedContent(700'001));
	ScriptedSource giver(i2p, content);
	{
		const CClientRef client = MakeClient(peer.transfers, giver.GetDest());
		client->SetSourceFrom(SourceOrigin::Link); // so he is asked without a network
		ASSERT_TRUE(Queue().AddNewSource(file, *client));
		ASSERT_TRUE(Queue().AddNewSource(second, *MakeClient(peer.transfers, giver.GetDest())));
		EXPECT_TRUE(client->Download().AskForDownload());
		giver.Accept();
		client->Download().SetDownloadState(DS_ASKING);
		giver.Disconnect();
		ASSERT_TRUE(i2p.loop.RunUntil([&] { return client->IsDeleted(); }));
		EXPECT_TRUE(peer.transfers.clientlist->IsDeadSource(*client));
		// Both lists have to be empty: he was a source of the first file and busy elsewhere for
		// the second, and giving him up removes him from both.
		EXPECT_EQ(file.GetSourceCount() + second.Sources().GetBusyElsewhere().size(), 0U);
	}
	// He names only the first file, yet the second gets him back too. What he was wanted for is
	// thus remembered beyond the life of the client.
	giver.Introduce(peer, content.hash);
	ASSERT_EQ(file.GetSourceCount(), 1U);
	EXPECT_EQ(second.Sources().GetBusyElsewhere().size(), 1U);
	EXPECT_FALSE(peer.transfers.clientlist->IsDeadSource(**file.GetSources().begin()));
}

TEST_F(Source, StrangersWhoGoAndComeBackTakeNoMorePlacesThanBefore)
{
	CPreferences::MaxSourcesPerFile = 5;
	const SharedContent content(1000);
	CPartFile& file = Download(content);
	// A deque leaves its elements where they are when it grows, so the strangers already connected
	// are not moved.
	std::deque<ScriptedSource> strangers;
	const auto come = [&](ScriptedSource& stranger) {
		stranger.Introduce(peer, content.hash);
		CUpDownClient& client = *peer.transfers.clientlist->FindClientByDest(stranger.GetDest());
		Queue().AddConnectedClientAsSource(file, client);
		return client.GetRef();
	};
	// Six strangers come one after another to a file with a limit of five. Each is lost before the
	// next arrives, so all six could be remembered as former sources and return together.
	for (int i = 0; i < 6; ++i) {
		const CClientRef client = come(strangers.emplace_back(i2p, content));
		peer.transfers.clientlist->AddDeadSource(*client);
		client->SafeDelete();
	}
	for (ScriptedSource& stranger : strangers) {
		(void)come(stranger);
	}
	EXPECT_EQ(file.GetSourceCount(), GetManySources()) << "the last ones are for others";
}

TEST_F(Source, WhoIsLostToHundredsOfDownloadsDoesNotHaveAnotherOneForgotten)
{
	std::vector<CPartFile*> files;
	for (unsigned i = 0; i < 600; ++i) {
		CMD4Hash hash;
		hash[0] = static_cast<uint8_t>(i);
		// The two bytes give each file its own hash: number 599 becomes 87 and 3, since 599 = 2 *
		// 256 + 87. Adding 1 keeps the second byte from being zero.
		hash[1] = static_cast<uint8_t>(i / 256 + 1);
		EXPECT_TRUE(Queue().AddLink(CFormat("ed2k://|file|%u|1000|%s|/") % i % hash.Encode()));
		files.push_back(Queue().GetFileByID(hash));
	}
	const SharedContent content(1000);
	std::array<ScriptedSource, 2> givers{ScriptedSource(i2p, content), ScriptedSource(i2p, content)};
	const auto meet = [&](ScriptedSource& giver) {
		giver.Introduce(peer, content.hash);
		return peer.transfers.clientlist->FindClientByDest(giver.GetDest())->GetRef();
	};
	// Each of the two is lost to all 600 downloads, which makes 1,200 pairs to remember. The
	// second loss must not push out what is known of the first.
	for (ScriptedSource& giver : givers) {
		const CClientRef client = meet(giver);
		for (CPartFile* file : files) {
			Queue().AddConnectedClientAsSource(*file, *client);
		}
		peer.transfers.clientlist->AddDeadSource(*client);
		client->SafeDelete();
	}
	for (ScriptedSource& giver : givers) {
		EXPECT_EQ(meet(giver)->Download().GetWantedFiles().size(), files.size());
	}
}

TEST_F(Source, ADamagedBlockIsFetchedInANewSlot)
{
	const SharedContent other(200'000);
	std::size_t size = ZQBLOCKSIZE;
	for (const auto& [name, damage] :
	    std::vector<std::pair<std::string, std::function<void(ScriptedSource&)>>>{
	        {"no compressed data", [](auto& giver) { giver.SendPacked(0, BytesOf("nonsense")); }},
	        {"too much of it", [&](auto& giver) { giver.SendPacked(0, Pack(AsBytes(other.bytes))); }},
	        {"over its end", [&](auto& giver) { giver.SendData(0, AsBytes(other.bytes)); }},
	    }) {
		// Counting the size down first makes each file fit into one block and gives each case a
		// different download.
		Transfer transfer(*this, --size);
		ASSERT_EQ(transfer.source.WaitForBlocks().size(), 1U) << name;
		damage(transfer.source);
		// Each kind of damage ends the slot, but the source is kept. The block becomes free again
		// and is requested whole in his next slot.
		EXPECT_EQ(transfer.source.WaitFor(OP_CANCELTRANSFER), "") << name;
		transfer.source.GiveSlot();
		ASSERT_EQ(transfer.source.WaitForBlocks().size(), 1U) << name;
		transfer.source.SendPacked(0, Pack(AsBytes(transfer.content.bytes)));
		EXPECT_TRUE(IsDelivered(transfer.file, transfer.content)) << name;
	}
}

TEST_F(Source, IsToldOnceThatADownloadIsPaused)
{
	Transfer transfer(*this, 700'000);
	const std::vector<ByteRange> blocks = transfer.source.WaitForBlocks();
	transfer.file.PauseFile();
	EXPECT_EQ(transfer.source.WaitFor(OP_CANCELTRANSFER), "");
	// The block was requested before the pause and arrives after it. It changes neither his state
	// nor the count of received bytes.
	transfer.source.SendBlock(blocks.front());
	ASSERT_TRUE(HasHeard(transfer.client, transfer.source));
	EXPECT_EQ(transfer.client->Download().GetDownloadState(), DS_ONQUEUE);
	EXPECT_EQ(transfer.client->Download().GetTransferredDown(), 0U);
	transfer.source.Send(CPacket(OP_ACCEPTUPLOADREQ, 0, OP_EDONKEYPROT));
	EXPECT_EQ(transfer.source.WaitFor(OP_CANCELTRANSFER), "") << "or he waited for us in a new slot";
	transfer.file.ResumeFile();
	EXPECT_FALSE(transfer.client->Download().GetLastAskedTime()) << "he is asked at once";
	EXPECT_TRUE(transfer.client->Download().AskForDownload());
	// Counts the cancellations he gets before the question for the file name. Resuming must not
	// send him another one left over from the pause.
	EXPECT_EQ(transfer.source.CountUntil(OP_CANCELTRANSFER, OP_REQUESTFILENAME), 0U);
}

TEST_F(Source, WaitsWhileTheDiskHangsAndIsNotToBlame)
{
	// 32 << 20 is 33,554,432 bytes. With all but two blocks received and the disk blocked, about
	// this much waits in memory, and the file still accepts data. The next block goes over it,
	// after which his slot is given up.
	constexpr std::size_t MEMORY = 32 << 20;
	Transfer transfer(*this, MEMORY + 2 * ZQBLOCKSIZE);
	const std::vector<ByteRange> blocks = transfer.source.WaitForBlocks();
	ASSERT_EQ(blocks.size(), 3U);
	{
		const Obstacle disk("Writing in " + CPreferences::TempDir.GetPrintable());
		Receive(transfer.file, transfer.content, 0, blocks[0].start); // all but two blocks come from others
		Receive(transfer.file, transfer.content, blocks[2].start,
		    transfer.content.bytes.size() - blocks[2].start);
		EXPECT_TRUE(transfer.file.IsReadyForData());
		transfer.source.SendBlock(blocks[0]);
		ASSERT_TRUE(HasHeard(transfer.client, transfer.source));
		EXPECT_EQ(transfer.client->Download().GetTransferredDown(), ZQBLOCKSIZE) << "it still finds a place";
		Tick(std::chrono::seconds(4));
		EXPECT_EQ(transfer.source.WaitFor(OP_CANCELTRANSFER), "");
	}
	// This wait has to stand after the scope, because the waiting data can only be written once
	// the obstacle is gone.
	EXPECT_TRUE(i2p.loop.RunUntil([&] { return transfer.file.IsReadyForData(); }));
	EXPECT_EQ(transfer.client->Download().GetDownloadState(), DS_ONQUEUE);
	EXPECT_FALSE(transfer.client->Download().GetLastAskedTime()) << "he is asked at once";
}

TEST_F(Source, WhoSendsWrongBytesIsFoundAndTheFileStillArrives)
{
	const SharedContent content(4 * ZQBLOCKSIZE);
	// The copy keeps the hashes of the true content, so the liar offers the same file. Only the
	// first byte of each block is changed, and any block from him spoils the part.
	SharedContent lie = content;
	for (std::size_t start = 0; start < lie.bytes.size(); start += ZQBLOCKSIZE) {
		lie.bytes[start] = '!';
	}
	CPartFile& file = Download(content);
	ScriptedSource liar(i2p, lie);
	ScriptedSource honest(i2p, content);
	const CClientRef liarThere = Begin(liar, file);
	const CClientRef honestThere = Begin(honest, file);
	SendAll(honest, ZQBLOCKSIZE);
	// One block comes from the honest source and three from the liar. When the part fails its
	// check, both have contributed, so neither may be blamed yet and both go back to waiting.
	SendAll(liar, 3 * ZQBLOCKSIZE);
	ASSERT_TRUE(TickUntil([&] {
		return log.Contains("Downloaded part 0 is corrupt") &&
		       liarThere->Download().GetDownloadState() == DS_ONQUEUE &&
		       honestThere->Download().GetDownloadState() == DS_ONQUEUE;
	})) << "both are asked for a slot again";

	honest.GiveSlot();
	EXPECT_EQ(honest.WaitForBlocks().size(), 3U);
	liar.GiveSlot();
	EXPECT_EQ(liar.WaitFor(OP_CANCELTRANSFER), "") << "he could spoil the part again";
	// The honest source now sends all four blocks himself. With the part complete and correct, the
	// test expects a ban for the liar alone.
	for (std::size_t start = 0; start < content.bytes.size(); start += ZQBLOCKSIZE) {
		honest.SendBlock({start, start + ZQBLOCKSIZE - 1});
	}
	EXPECT_TRUE(IsDelivered(file, content));
	EXPECT_TRUE(log.Contains("Banned client "));
	EXPECT_TRUE(liarThere->IsDeleted());
	EXPECT_TRUE(file.Sources().IsDead(*liarThere)) << "he could come again after the ban";
	EXPECT_FALSE(honestThere->IsDeleted());
}

TEST_F(Source, WhoDoesNotAnswerIsAskedOnceMoreOverANewStream)
{
	peer.node.network.endpoints.m_networkReady = true;
	const SharedContent content(700'000);
	CPartFile& file = Download(content);
	ScriptedSource restarted(i2p, content);
	const CClientRef client = MakeClient(peer.transfers, restarted.GetDest());
	client->SetSourceFrom(SourceOrigin::Link); // so he is called without a server and Kad
	ASSERT_TRUE(Queue().AddNewSource(file, *client));
	const auto isCalled = [&] { return client->Download().GetDownloadState() == DS_CONNECTING; };
	ASSERT_TRUE(TickUntil(isCalled));
	Tick(std::chrono::seconds(40)); // routers may take long to open a stream
	restarted.BeCalled();
	ASSERT_TRUE(HasState(client, DS_ASKING));
	// Fifty seconds of silence are still tolerated on the open stream. Some time later he is
	// called anew, because a restarted peer may never have received the questions.
	TickSeconds(50);
	EXPECT_EQ(client->Download().GetDownloadState(), DS_ASKING);
	ASSERT_TRUE(TickUntil(isCalled));
	restarted.BeCalled();
	ASSERT_TRUE(HasState(client, DS_ASKING));

	const std::chrono::milliseconds start = peer.transfers.Now();
	// Nine minutes pass in one step and the rest in small ones. Had he been dropped too early, the
	// measured time would stay near nine minutes and fail the check for almost ten.
	Tick(std::chrono::minutes(9));
	ASSERT_TRUE(TickUntil([&] { return file.GetSourceCount() == 0; }));
	EXPECT_GT(peer.transfers.Now() - start, std::chrono::minutes(10) - std::chrono::seconds(1));
	EXPECT_TRUE(file.Sources().IsDead(*client)) << "he never says what he has";
}

TEST_F(Source, WhoStillSendsTheListOfHisFilesMayAnswerLater)
{
	const SharedContent content(1'000);
	ScriptedSource busy(i2p, content);
	const CClientRef client = busy.Offer(peer, Download(content), true);
	client->RequestSharedFileList();
	// He has answered none of the questions for 70 seconds, but the requested list of files is
	// still owed, and that keeps the connection open.
	TickSeconds(70);
	EXPECT_TRUE(client->IsConnected());
	EXPECT_TRUE(client->OwesSharedFiles());
}

TEST_F(Source, ASlotThatComesTooSoonBeginsWhenHeHasAnswered)
{
	const SharedContent content(700'000);
	CPartFile& file = Download(content);
	ScriptedSource giver(i2p, content);
	const CClientRef client = giver.Offer(peer, file, true);
	giver.Send(CPacket(OP_ACCEPTUPLOADREQ, 0, OP_EDONKEYPROT));
	giver.AnswerQuestions();
	// No request for a slot may come before the request for parts, since the early slot is kept
	// until his answers are in.
	EXPECT_EQ(giver.CountUntil(OP_STARTUPLOADREQ, OP_REQUESTPARTS), 0U);
	EXPECT_EQ(client->Download().GetDownloadState(), DS_DOWNLOADING);
}

TEST_F(Source, KeepsHisSlotForUsWhenThereWereTooManyConnectionsToCallHim)
{
	const SharedContent content(700'000);
	CPartFile& file = Download(content);
	ScriptedSource giver(i2p, content);
	const CClientRef client = giver.Offer(peer, file, true);
	giver.AnswerQuestions();
	ASSERT_TRUE(HasState(client, DS_ONQUEUE));
	// The state is set by hand, as if calling him had failed for lack of connections. A slot
	// granted in this state must be remembered, so that the next questions lead straight to
	// requests for parts.
	client->Download().SetDownloadState(DS_TOOMANYCONNS);
	giver.GiveSlot();
	ASSERT_TRUE(HasHeard(client, giver));
	EXPECT_TRUE(client->Download().AskForDownload());
	giver.AnswerQuestions();
	EXPECT_EQ(giver.CountUntil(OP_CANCELTRANSFER, OP_REQUESTPARTS), 0U);
}

TEST_F(Source, IsAskedAgainAtOnceOnlyWhenTheBrokenConnectionWasOfUse)
{
	Transfer transfer(*this, 700'000);
	for (const bool isOfUse : {true, false}) {
		const std::vector<ByteRange> blocks = transfer.source.WaitForBlocks();
		ASSERT_FALSE(blocks.empty());
		Tick(std::chrono::seconds(2));
		if (isOfUse) {
			transfer.source.SendBlock(blocks.front());
			ASSERT_TRUE(HasHeard(transfer.client, transfer.source));
		}
		transfer.source.Disconnect();
		ASSERT_TRUE(HasState(transfer.client, DS_ONQUEUE));
		// A block received in this connection clears the time of the last question, so he can be
		// asked at once. Without one the time stays, and he has to wait for his turn.
		EXPECT_EQ(transfer.client->Download().GetLastAskedTime().has_value(), !isOfUse);
		if (isOfUse) {
			// Begins again with the same client, so that the second round starts with a slot and
			// requested blocks too.
			EXPECT_EQ(Begin(transfer.source, transfer.file), transfer.client);
		}
	}
}

TEST_F(Source, OthersHearOfHimAlsoWhenTheLastPartIsFull)
{
	const SharedContent content(2 * PARTSIZE);
	CPartFile& file = Download(content);
	ScriptedSource giver(i2p, content);
	const CClientRef giverThere = giver.Offer(peer, file, true);
	giver.AnswerQuestions();
	ASSERT_TRUE(HasState(giverThere, DS_ONQUEUE));
	CMemFile question;
	question.WriteUInt8(4); // its version
	question.WriteUInt16(0);
	question.WriteHash(content.hash);
	for (const bool hasEverything : {true, false}) {
		ScriptedSource asker(i2p, content);
		const CClientRef askerThere = asker.Offer(peer, file, true);
		// A file of exactly two full parts has three entries in its status, the last one for a
		// part without bytes. That entry must not make the giver look incomplete or useless to
		// others.
		const PartStatus parts(3, hasEverything);
		askerThere->Upload().SetUploadFileID(&file);
		askerThere->Upload().ProcessExtendedInfo({.parts = parts, .completeSources = 0});
		asker.Send({question, OP_PELDAPROT, OP_REQUESTSOURCES2});
		// This second question marks the end: when its answer arrives, the one before has been
		// handled. So a count of 0 means that no sources were sent, not that they are late.
		asker.Send(CPacket(OP_PUBLICIP_REQ, 0, OP_PELDAPROT));
		EXPECT_EQ(asker.CountUntil(OP_ANSWERSOURCES, OP_PUBLICIP_ANSWER), hasEverything ? 0U : 1U);
	}
}

TEST_F(Source, NamesOthersOnlyWhenHeIsAsked)
{
	const SharedContent content(700'000);
	CPartFile& file = Download(content);
	ScriptedSource giver(i2p, content);
	const CClientRef client = giver.Offer(peer, file);
	giver.AnswerQuestions();
	// Each round names a different peer. The first answer was asked for and raises the count from
	// 1 to 2. The second was not, so its peer is ignored and the count stays at 2.
	for (int i = 0; i < 2; ++i) {
		const ScriptedPeer other(i2p);
		CMemFile answer;
		answer.WriteUInt8(4);
		answer.WriteHash(content.hash);
		answer.WriteUInt16(1);
		answer.WriteAddress(other.GetDest());
		answer.WriteHash({});
		answer.WriteUInt8(0);
		giver.Send({answer, OP_PELDAPROT, OP_ANSWERSOURCES2});
		ASSERT_TRUE(HasHeard(client, giver));
		EXPECT_EQ(file.GetSourceCount(), 2U);
	}
}

TEST_F(Source, WhoCallsAnewHasLostHisOldStream)
{
	Transfer restarted(*this, 100'000);
	const CI2PAddress dest = restarted.source.GetDest();
	ASSERT_EQ(restarted.source.WaitForBlocks().size(), 1U);
	Tick(std::chrono::seconds(11));
	EXPECT_TRUE(restarted.client->IsConnected()) << "he may be slow";
	restarted.source.Vanish();
	// He opens a new stream without introducing himself. His address alone has to be enough to end
	// the old download, or its block would stay reserved for a stream that is gone.
	restarted.source.Connect(peer); // his first words are still on their way
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return peer.transfers.listensocket->IsCalledBy(dest); }));
	Tick(std::chrono::seconds(1));
	EXPECT_NE(restarted.client->Download().GetDownloadState(), DS_DOWNLOADING);
}
