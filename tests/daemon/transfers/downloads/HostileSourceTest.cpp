// Sources who want to harm: the file still comes from the honest ones.

#include <gtest/gtest.h>

#include "daemon/transfers/downloads/SourceTest.h"
#include "daemon/transfers/peers/ClientCredits.h"
#include "data/NamedSource.h"
#include "libs/platform/Clock.h"
#include "support/Asserts.h"

namespace {

// Scripted sources with false, damaged, slow or withheld data are set against a download queue
// that runs for real, and the tests check whom it asks next and who gets credit. A source is
// offered for a file, answers the questions about its parts, gives a slot and then sends blocks or
// fails to. The clock belongs to the peer and moves in steps that a test chooses, so a test first
// waits with HasHeard until sent packets are handled and then lets time pass. If the order were
// turned round, bytes could be counted in the wrong second. A cancelled transfer is the sign that
// the queue wants nothing more from a source at that moment.
struct HostileSource : Source {
	/// Under the same hash.
	static SharedContent Garbage(SharedContent content)
	{
		// The length and the hash stay as they were, so the blocks that are asked for still fit,
		// and only hashing the part can show that the bytes are wrong. The parameter is a copy,
		// which leaves the caller's content intact.
		std::ranges::reverse(content.bytes);
		return content;
	}
	/// He has all of the file, or some parts, and we wait for a slot.
	[[nodiscard]] CClientRef Wait(ScriptedSource& from, CPartFile& file, const PartStatus& parts = {})
	{
		const CClientRef client = from.Offer(peer, file, true);
		// An empty status stands for the whole file. No slot is given here: the caller does that
		// with GiveSlot when its scene is ready.
		from.AnswerQuestions(parts);
		EXPECT_TRUE(HasState(client, DS_ONQUEUE));
		return client;
	}
	[[nodiscard]] bool IsCorrupt()
	{
		// Each pass moves the clock by 300 ms, so this doesn't suit tests that count the seconds
		// around the discovery. Those run the loop with an empty Tick instead.
		return TickUntil([&] { return log.Contains(" is corrupt in file: "); });
	}

	/// A corrupt part that a slow source begins to send anew, and somebody else who has it, too.
	struct SlowMending {
		// The order matters: the slow one takes the blocks of the corrupt part first, so that the
		// other finds nothing left when he gives his slot. He stays a source that the tests can
		// see being asked later.
		explicit SlowMending(HostileSource& test)
		    : liar(test, 400'000), slow(test.i2p, liar.content), other(test.i2p, liar.content)
		{
			const SharedContent garbage = Garbage(liar.content);
			// Only one request is answered, so it has to cover all 400'000 bytes. With a gap left,
			// the part would not be complete and its hash would not be checked.
			for (const ByteRange& block : liar.source.WaitForBlocks()) {
				liar.source.SendData(
				    block.start, AsBytes(garbage.bytes).subspan(block.start, block.GetLength()));
			}
			// An ASSERT returns from its function with a value that a constructor can't give, so
			// only EXPECT is possible here.
			EXPECT_TRUE(test.IsCorrupt());
			slowThere = test.Begin(slow, liar.file);
			otherThere = test.Wait(other, liar.file);
			other.GiveSlot();
			EXPECT_EQ(other.WaitFor(OP_CANCELTRANSFER), "") << "nothing is left for him";
		}

		// This has to be the first member, since the two sources below are built from its content.
		Transfer liar;
		ScriptedSource slow;
		ScriptedSource other;
		CClientRef slowThere;
		CClientRef otherThere;
	};
};

} // namespace

TEST_F(HostileSource, EarnsNothingWithGarbage)
{
	const SharedContent content(300'000);
	const SharedContent garbage = Garbage(content);
	CPartFile& file = Download(content);
	ScriptedSource liar(i2p, garbage);
	ScriptedSource honest(i2p, content);
	const CClientRef liarThere = Begin(liar, file);
	SendAll(liar, content.bytes.size());
	ASSERT_TRUE(IsCorrupt());
	// The honest one comes only after the part was found corrupt. If he were there earlier, the
	// two would share the blocks, and he could not be credited with all 300'000 bytes.
	const CClientRef honestThere = Begin(honest, file);
	SendAll(honest, content.bytes.size());
	EXPECT_TRUE(IsDelivered(file, content));
	EXPECT_EQ(liarThere->GetCredits()->GetDownloadedTotal(), 0U);
	EXPECT_EQ(honestThere->GetCredits()->GetDownloadedTotal(), content.bytes.size());
}

TEST_F(HostileSource, EarnsNothingWithBytesThatHaveNotTravelled)
{
	const SharedContent content(200'000);
	CPartFile& file = Download(content);
	ScriptedSource cheat(i2p, content);
	const CClientRef there = Begin(cheat, file);
	const CPacket zeros =
	    WritePlainData({.file = content.hash, .start = 0, .bytes = std::vector<uint8_t>(ZQBLOCKSIZE)}, false);
	CMemFile packed;
	// The whole packet is compressed, header fields and data alike. A block of zeros shrinks to
	// very little, so far fewer bytes travel than the packet claims to bring.
	packed.WriteBytes(Pack(zeros.GetPayload()));
	cheat.Send({packed, OP_PACKEDPROT, OP_SENDINGPART});
	EXPECT_TRUE(cheat.WaitForClose());
	// This call can credit bytes that no hash has confirmed, as the next test shows with an honest
	// block. The zero means something only after it.
	Queue().BelieveSenders();
	EXPECT_EQ(there->GetCredits()->GetDownloadedTotal(), 0U);
}

TEST_F(HostileSource, EarnsNothingAtTheEndOfTheProgramWhenOthersDo)
{
	const SharedContent content(500'000);
	const SharedContent garbage = Garbage(content);
	CPartFile& file = Download(content);
	ScriptedSource liar(i2p, garbage);
	const CClientRef liarThere = Begin(liar, file);
	SendAll(liar, content.bytes.size());
	ASSERT_TRUE(IsCorrupt());
	ScriptedSource honest(i2p, content);
	const CClientRef honestThere = Begin(honest, file);
	// One block of 500'000 bytes doesn't complete the part, so no hash can speak for him. His
	// credit has to come from BelieveSenders, while the same call must leave the liar at zero.
	SendAll(honest, ZQBLOCKSIZE);
	ASSERT_TRUE(HasHeard(honestThere, honest));
	Queue().BelieveSenders();
	EXPECT_EQ(liarThere->GetCredits()->GetDownloadedTotal(), 0U);
	EXPECT_EQ(honestThere->GetCredits()->GetDownloadedTotal(), ZQBLOCKSIZE);
}

TEST_F(HostileSource, LeavesAPartThatHeHasSpoiledToOthersHoweverSlowTheyAre)
{
	const SharedContent content(300'000);
	const SharedContent garbage = Garbage(content);
	CPartFile& file = Download(content);
	ScriptedSource liar(i2p, garbage);
	ScriptedSource honest(i2p, content);
	const CClientRef liarThere = Begin(liar, file);
	// He is in the queue before the part turns out corrupt, so there is somebody else to wait for
	// when the liar offers a slot again.
	const CClientRef honestThere = Wait(honest, file);
	SendAll(liar, content.bytes.size());
	ASSERT_TRUE(IsCorrupt());
	// The liar gives a new slot while all 300'000 bytes are missing again. The cancel shows that
	// he is asked for none of them, though nobody else is sending.
	liar.Send(CPacket(OP_ACCEPTUPLOADREQ, 0, OP_EDONKEYPROT));
	EXPECT_EQ(liar.WaitFor(OP_CANCELTRANSFER), "");
	Tick(std::chrono::minutes(10));
	honest.GiveSlot();
	SendAll(honest, content.bytes.size());
	EXPECT_TRUE(IsDelivered(file, content));
}

TEST_F(HostileSource, WhoOnlySaysThatHeHasItKeepsNobodyFromMendingAPart)
{
	const SharedContent content(300'000);
	const SharedContent garbage = Garbage(content);
	CPartFile& file = Download(content);
	ScriptedSource liar(i2p, garbage);
	ScriptedSource honest(i2p, content);
	ScriptedSource silent(i2p, content);
	const CClientRef liarThere = Begin(liar, file);
	SendAll(liar, ZQBLOCKSIZE);
	ASSERT_TRUE(HasHeard(liarThere, liar));
	liar.Disconnect();
	const CClientRef honestThere = Begin(honest, file);
	const CClientRef silentThere = Wait(silent, file);
	// With the liar's block this makes exactly 300'000 bytes, so the part is hashed with bytes of
	// two senders in it, and the honest one is under suspicion as well.
	SendAll(honest, content.bytes.size() - ZQBLOCKSIZE);
	ASSERT_TRUE(IsCorrupt());
	// The silent one says that he has the part but gives no slot. After these 15 seconds the part
	// must no longer be kept for him, and the honest one is asked in spite of the suspicion.
	TickSeconds(15);
	ASSERT_EQ(honestThere->Download().GetDownloadState(), DS_ONQUEUE) << "he should send it again";
	honest.GiveSlot();
	SendAll(honest, content.bytes.size());
	EXPECT_TRUE(IsDelivered(file, content));
}

TEST_F(HostileSource, IsNotAskedAgainForABlockThatCameDamaged)
{
	Transfer bad(*this, 100'000);
	ScriptedSource honest(i2p, bad.content);
	// Another source has to be known before the damage. Without one the same source is asked
	// again, as the next test shows.
	const CClientRef honestThere = Wait(honest, bad.file);
	ASSERT_EQ(bad.source.WaitForBlocks().size(), 1U);
	bad.source.SendPacked(0, AsBytes("nonsense"));
	EXPECT_EQ(bad.source.WaitFor(OP_CANCELTRANSFER), "");
	// The only block of the file is one that he is no longer asked for, so he has nothing that we
	// need, although he has the whole file.
	EXPECT_EQ(bad.client->Download().GetDownloadState(), DS_NONEEDEDPARTS);
	honest.GiveSlot();
	SendAll(honest, bad.content.bytes.size());
	EXPECT_TRUE(IsDelivered(bad.file, bad.content));
}

TEST_F(HostileSource, LeavesTheFileAfterThreeDamagedBlocks)
{
	Transfer bad(*this, 100'000);
	// Nobody else has the file, so after the first and the second damaged block he stays a source
	// and his next slot brings a new request. The third one removes him, and the count goes 1, 1,
	// 0.
	for (const bool isLast : {false, false, true}) {
		ASSERT_EQ(bad.source.WaitForBlocks().size(), 1U);
		bad.source.SendPacked(0, AsBytes("nonsense"));
		EXPECT_EQ(bad.source.WaitFor(OP_CANCELTRANSFER), "");
		EXPECT_EQ(bad.file.GetSourceCount(), isLast ? 0U : 1U);
		if (!isLast) {
			bad.source.GiveSlot();
		}
	}
	EXPECT_TRUE(bad.file.Sources().IsDead(*bad.client));
}

TEST_F(HostileSource, CannotScatterTheBytesOfABlock)
{
	Transfer bad(*this, 100'000);
	ASSERT_EQ(bad.source.WaitForBlocks().size(), 1U);
	// Fifty packets bring one byte each, at 0, 2, 4 and so on up to 98. Only the byte at 0 is
	// taken, since the others would leave holes before them: 100'000 - 1 = 99'999 are still
	// missing.
	for (uint64_t start = 0; start < 100; start += 2) {
		bad.source.SendData(start, AsBytes(bad.content.bytes).subspan(start, 1));
	}
	ASSERT_TRUE(HasHeard(bad.client, bad.source));
	EXPECT_EQ(bad.file.GetData().GetMissing().GetGapSize(), 99'999U);
}

TEST_F(HostileSource, WhoDripsDoesNotKeepTheLastBlock)
{
	constexpr uint64_t LAST_PART = 100'000;
	for (const bool isWholeFile : {true, false}) { // else the last part is all that they have
		const uint64_t start = isWholeFile ? 0 : PARTSIZE;
		const SharedContent content(start + LAST_PART);
		// No bits at all mean the whole file. In the second round there are two bits, and only the
		// one of the last part is set, so the missing first part can't give the honest one other
		// work.
		PartStatus parts(isWholeFile ? 0 : 2, false);
		if (!isWholeFile) {
			parts.set(1, true);
		}
		CPartFile& file = Download(content);
		ScriptedSource slow(i2p, content);
		const CClientRef slowThere = Wait(slow, file, parts);
		slow.GiveSlot();
		ASSERT_EQ(slow.WaitForBlocks().size(), 1U);
		ScriptedSource honest(i2p, content);
		const CClientRef honestThere = Wait(honest, file, parts);
		honest.GiveSlot();
		EXPECT_EQ(honest.WaitFor(OP_CANCELTRANSFER), "") << "nothing is left for him";
		// Each second brings 700 new bytes, and 10'000 from the start of the block again and
		// again. The repeated ones must not pass for progress: after 45 seconds 31'500 bytes are
		// there, and 68'500 are left for the honest one.
		for (uint64_t second = 0; second < 45; ++second) {
			slow.SendBlock({start + second * 700, start + second * 700 + 699});
			slow.SendBlock({start, start + 9'999}); // which is there already
			ASSERT_TRUE(HasHeard(slowThere, slow));
			Tick(std::chrono::seconds(1));
		}
		honest.GiveSlot();
		SendAll(honest, LAST_PART - 45 * 700);
		// Only the range of the last part is checked, because in the second round the first part
		// is still missing and the file can't be delivered.
		EXPECT_TRUE(i2p.loop.RunUntil([&] {
			return file.GetData().GetMissing().IsComplete(start, content.bytes.size() - 1);
		})) << isWholeFile;
	}
}

TEST_F(HostileSource, ThoseWhoGiveSlotAfterSlotAndSendNothingDoNotKeepTheLastBlock)
{
	for (const bool isCorrupt : {false, true}) {
		// Both rounds use the same queue, so the second takes another size to get a file of its
		// own.
		const SharedContent content(isCorrupt ? 100'001 : 100'000);
		const SharedContent garbage = Garbage(content);
		CPartFile& file = Download(content);
		ScriptedSource liar(i2p, garbage);
		if (isCorrupt) {
			const CClientRef liarThere = Begin(liar, file);
			SendAll(liar, content.bytes.size());
			ASSERT_TRUE(IsCorrupt());
		}
		ScriptedSource silent(i2p, content);
		const CClientRef silentThere = Begin(silent, file);
		ScriptedSource honest(i2p, content);
		const CClientRef honestThere = Wait(honest, file);
		honest.GiveSlot();
		EXPECT_EQ(honest.WaitFor(OP_CANCELTRANSFER), "") << "nothing is left for him";
		// A new slot every second must not start his time anew. If it did, he could hold the block
		// for ever without sending a byte.
		for (int second = 0; second < 15; ++second) {
			silent.RenewSlot();
			ASSERT_TRUE(HasHeard(silentThere, silent));
			Tick(std::chrono::seconds(1));
		}
		ASSERT_EQ(honestThere->Download().GetDownloadState(), DS_ONQUEUE) << isCorrupt;
		honest.GiveSlot();
		SendAll(honest, content.bytes.size());
		EXPECT_TRUE(IsDelivered(file, content)) << isCorrupt;
	}
}

TEST_F(HostileSource, WhoSendsLittleInEachOfHisShortSlotsDoesNotKeepTheLastBlock)
{
	Transfer liar(*this, 100'000);
	ScriptedSource honest(i2p, liar.content);
	const CClientRef honestThere = Wait(honest, liar.file);
	honest.GiveSlot();
	EXPECT_EQ(honest.WaitFor(OP_CANCELTRANSFER), "") << "nothing is left for him";
	// His bytes are right, there are just few of them: 10'000 in each of two slots, so 80'000 of
	// the 100'000 remain for the honest one.
	for (uint64_t sent : {0, 10'000}) {
		ASSERT_EQ(liar.source.WaitForBlocks().size(), 1U);
		liar.source.SendBlock({sent, sent + 9'999});
		liar.source.RenewSlot();
		ASSERT_TRUE(HasHeard(liar.client, liar.source));
	}
	Tick(std::chrono::seconds(1));
	// Ten ticks of 300 ms and the second before them make four seconds. That is enough here, since
	// two slots have already ended with the block unfinished.
	for (int tick = 0; tick < 10; ++tick) {
		Tick();
	}
	ASSERT_EQ(honestThere->Download().GetDownloadState(), DS_ONQUEUE) << "he should send it, too";
	honest.GiveSlot();
	SendAll(honest, 80'000);
	EXPECT_TRUE(IsDelivered(liar.file, liar.content));
}

TEST_F(HostileSource, WhoSendsLittleInEachOfHisShortSlotsDoesNotKeepACorruptPart)
{
	SlowMending part(*this);
	// Four rounds of 15 seconds bring 40'000 of the 400'000 bytes. At the end of each he renews
	// the slot, and this is what sets him apart from the source in the next test, who sends as
	// little through one slot.
	for (uint64_t sent = 0; sent < 40'000; sent += 10'000) {
		part.slow.SendBlock({sent, sent + 9'999});
		ASSERT_TRUE(HasHeard(part.slowThere, part.slow));
		TickSeconds(15);
		part.slow.RenewSlot();
		ASSERT_TRUE(HasHeard(part.slowThere, part.slow));
	}
	ASSERT_EQ(part.otherThere->Download().GetDownloadState(), DS_ONQUEUE) << "he should send it";
	part.other.GiveSlot();
	SendAll(part.other, part.liar.file.GetData().GetMissing().GetGapSize());
	EXPECT_TRUE(IsDelivered(part.liar.file, part.liar.content));
}

TEST_F(HostileSource, TakesNoCorruptPartFromWhoeverSendsItThroughAUsualSlotUnlessHeHasGivenSome)
{
	SlowMending part(*this);
	// For ten rounds of 5 seconds he sends 10'000 bytes a time and keeps the part, though the
	// other one waits. In the eleventh a gift from the other is recorded first, and then the part
	// is taken from the slow one.
	for (uint64_t sent = 0; sent <= 100'000; sent += 10'000) {
		const bool hasGiven = sent == 100'000;
		if (hasGiven) {
			part.liar.file.Sources().OnGift(part.otherThere->GetUserDest(), 1, 2);
		}
		part.slow.SendBlock({sent, sent + 9'999});
		ASSERT_TRUE(HasHeard(part.slowThere, part.slow));
		TickSeconds(hasGiven ? 10 : 5); // until all of them are looked at
		ASSERT_EQ(part.slowThere->Download().GetDownloadState(), hasGiven ? DS_ONQUEUE : DS_DOWNLOADING)
		    << sent;
	}
}

TEST_F(HostileSource, WhoOwesTheHashesKeepsNobodyFromFindingAWrongBlock)
{
	const SharedContent content(PARTSIZE + 100'000);
	const SharedContent garbage = Garbage(content);
	CPartFile& file = DownloadWithoutHashes(content);
	ScriptedSource silent(i2p, content);
	// He is asked for the hashes of the parts and never answers. The question stays open with him
	// while the others send.
	const CClientRef silentThere = silent.Offer(peer, file);
	silent.AnswerQuestions();
	ASSERT_TRUE(HasState(silentThere, DS_REQHASHSET));
	ScriptedSource liar(i2p, garbage);
	const CClientRef liarThere = Begin(liar, file);
	SendAll(liar, 100'001); // the last part, and a block of the first
	ASSERT_TRUE(HasHeard(liarThere, liar));
	liar.Disconnect();
	ScriptedSource honest(i2p, content);
	const CClientRef honestThere = Begin(honest, file);
	SendAll(honest, file.GetData().GetMissing().GetGapSize());
	// All bytes have come, but without the hashes of the parts the wrong one can't be located. The
	// 100'000 that are missing again are as many as the last part has, while the liar's block in
	// the first part is still there.
	ASSERT_TRUE(i2p.loop.RunUntil([&] {
		Tick({}); // no time passes
		return file.GetData().GetMissing().GetGapSize() == 100'000;
	})) << "something is wrong, and nobody can tell what";
	TickSeconds(15);
	// The honest one is asked for the hashes although the silent one still owes them. Otherwise
	// the download would stay stuck with him.
	ASSERT_EQ(honestThere->Download().GetDownloadState(), DS_REQHASHSET);
	honest.SendHashSet(content.parts);
	honest.GiveSlot();
	SendAll(honest, 100'000);
	EXPECT_TRUE(IsCorrupt()) << "now it is known where the wrong one is";
}

TEST_F(HostileSource, SendsAPartWithSomebodyWhoIsSoonAskedForItAgain)
{
	const SharedContent content(PARTSIZE + 100'000);
	const SharedContent garbage = Garbage(content);
	CPartFile& file = Download(content);
	ScriptedSource liar(i2p, garbage);
	const CClientRef liarThere = Begin(liar, file);
	ScriptedSource silent(i2p, content);
	const CClientRef silentThere = Begin(silent, file);
	// He spoils the first 10'000 bytes of the last part. The honest one then adds the other
	// 90'000, so the part is hashed with bytes of both.
	liar.SendBlock({PARTSIZE, PARTSIZE + 9'999});
	ASSERT_TRUE(HasHeard(liarThere, liar));
	liar.Disconnect();
	ASSERT_TRUE(HasState(liarThere, DS_ONQUEUE));
	// He has only the last part. This is why he is cancelled after 90'000 bytes, although the
	// whole first part is missing.
	PartStatus lastPart(2, false);
	lastPart.set(1, true);
	ScriptedSource honest(i2p, content);
	const CClientRef honestThere = Wait(honest, file, lastPart);
	honest.GiveSlot();
	SendAll(honest, 90'000);
	EXPECT_EQ(honest.WaitFor(OP_CANCELTRANSFER), "");
	Tick(std::chrono::seconds(61)); // so the disk gets it
	ASSERT_TRUE(i2p.loop.RunUntil([&] {
		Tick({}); // no time passes
		return log.Contains(" is corrupt in file: ");
	}));
	// With the 61 seconds before, the silent one has now sent nothing for at least 93, and he
	// still counts as downloading. The part must not be left to him just because he has no share
	// in the corrupt bytes.
	TickSeconds(32);
	ASSERT_EQ(silentThere->Download().GetDownloadState(), DS_DOWNLOADING) << "and seems less suspicious";
	ASSERT_EQ(honestThere->Download().GetDownloadState(), DS_ONQUEUE) << "nobody else is asked for it";
	honest.GiveSlot();
	SendAll(honest, 100'000);
	EXPECT_TRUE(i2p.loop.RunUntil([&] { return file.GetData().GetMissing().IsComplete(1); }));
}

TEST_F(HostileSource, WhoTellsNonsenseOfHisPartsMeanwhileIsAskedForNoneOfThem)
{
	const SharedContent content(700'000); // four blocks
	CPartFile& file = Download(content);
	ScriptedSource silent(i2p, content);
	const CClientRef silentThere = Begin(silent, file);
	silent.RenewSlot();
	ASSERT_TRUE(HasHeard(silentThere, silent));
	ScriptedSource liar(i2p, content);
	const CClientRef liarThere = Begin(liar, file);
	// 700'000 bytes are a single part, so a status of five can't belong to this file. It is handed
	// over directly, so the exception ends in the test and the connection stays open for what
	// follows.
	const PartStatus nonsense(5, true);
	EXPECT_THROW(liarThere->Download().ProcessFileStatus(content.hash, nonsense, true), CInvalidPacket);
	// This is the size of the fourth block, the short one. After it he is cancelled, though three
	// blocks are still missing: his word on what he has no longer counts.
	SendAll(liar, content.bytes.size() - 3 * ZQBLOCKSIZE);
	EXPECT_EQ(liar.WaitFor(OP_CANCELTRANSFER), "");
	EXPECT_EQ(TakeLastAssertion(), "");
}

TEST_F(HostileSource, WhoIsSilentKeepsWhatHeGetsFromUs)
{
	Transfer silent(*this, 100'000);
	ASSERT_EQ(silent.source.WaitForBlocks().size(), 1U);
	UploadSide& upload = silent.client->Upload();
	upload.SetUploadFileID(&silent.file);
	upload.StartSession(); // and something goes out to him until the end
	// A new session begins before each step, so something is going out to him whenever the queue
	// looks at the silent download.
	const auto pass = [&](std::chrono::seconds time) {
		upload.EndSession();
		upload.StartSession();
		Tick(time);
	};
	for (int i = 0; i < 3; ++i) {
		pass(std::chrono::seconds(100));
		EXPECT_EQ(silent.client->Download().GetDownloadState(), DS_DOWNLOADING)
		    << "our question may wait behind what he gets";
	}
	// Three steps of 100 seconds were still allowed. With this second it is 301, and the slot is
	// given up, but the connection stays, because the upload needs it.
	pass(std::chrono::seconds(1));
	EXPECT_EQ(silent.source.WaitFor(OP_CANCELTRANSFER), "");
	EXPECT_EQ(silent.client->Download().GetDownloadState(), DS_ONQUEUE);
	EXPECT_TRUE(silent.client->IsConnected());
	upload.EndSession();
}

TEST_F(HostileSource, HoldsNoConnectionThatOthersNeedWhileWeWaitInHisQueue)
{
	CPreferences::MaxConnections = 2;
	const SharedContent content(300'000);
	CPartFile& file = Download(content);
	ScriptedSource first(i2p, content);
	ScriptedSource second(i2p, content);
	const CClientRef firstThere = Wait(first, file);
	const CClientRef secondThere = Wait(second, file);
	// The clock is moved without Tick, so the queue doesn't run and only the connections grow old.
	peer.node.now += std::chrono::minutes(2);
	peer.transfers.listensocket->UpdateAverageConnections(); // as every second
	// Both allowed connections are in use, so a third peer gets in only if one of the waiting
	// sources loses his. The count afterwards shows that he remains a source without it.
	ScriptedPeer(i2p).Introduce(peer, HashOf(9));
	EXPECT_EQ(file.GetSourceCount(), 2U);
}

TEST_F(HostileSource, WhoDripsHoldsNoConnectionThatOthersNeedMore)
{
	CPreferences::MaxConnections = 2;
	Transfer first(*this, 900'000);
	ScriptedSource second(i2p, first.content);
	const CClientRef secondThere = Begin(second, first.file);
	const uint64_t begin = first.source.WaitForBlocks().front().start;
	const uint64_t secondBegin = second.WaitForBlocks().front().start;
	// The newcomers have to live until the end of the test, as the second round needs the first
	// one still connected. A deque also leaves them in place when it grows.
	std::deque<ScriptedPeer> newcomers;
	for (uint64_t dripped : {0, 10'000}) {
		peer.node.now += std::chrono::seconds(70);
		if (first.client->IsConnected()) {
			first.source.SendBlock({begin + dripped, begin + dripped + 9'999});
			ASSERT_TRUE(HasHeard(first.client, first.source));
		}
		if (secondThere->IsConnected()) {
			second.SendBlock({secondBegin + dripped, secondBegin + dripped + 9'999});
			ASSERT_TRUE(HasHeard(secondThere, second));
		}
		peer.node.now += std::chrono::seconds(25);
		peer.transfers.listensocket->UpdateAverageConnections(); // as every second
		newcomers.emplace_back(i2p).Introduce(peer, HashOf(9));
		// Exactly one of the two is connected after each round. The first newcomer takes the place
		// of one of them; in the second round it is he who has been idle for 95 seconds, so he
		// goes and the remaining source stays.
		EXPECT_NE(first.client->IsConnected(), secondThere->IsConnected()) << "the idle go first";
	}
}

TEST_F(HostileSource, LeavesRoomForThoseWhomKadNames)
{
	CPreferences::MaxSourcesPerFile = 5;
	const SharedContent content(300'000);
	CPartFile& file = Download(content);
	std::deque<ScriptedSource> strangers;
	// Five strangers come by themselves, and the limit is five, but only four are taken. The last
	// place is free for the source that Kad names below.
	for (uint8_t i = 1; i <= 5; ++i) {
		ScriptedSource& stranger = strangers.emplace_back(i2p, content);
		stranger.Introduce(peer, HashOf(i));
		Queue().AddConnectedClientAsSource(
		    file, *peer.transfers.clientlist->FindClientByDest(stranger.GetDest()));
	}
	EXPECT_EQ(file.GetSourceCount(), 4U);
	const NamedSource named{.dest = ScriptedPeer(i2p).GetDest()};
	EXPECT_EQ(Queue().AddSources(file, {&named, 1}, SourceOrigin::Kad), 1U);
}

TEST_F(HostileSource, HundredsWhoHaveSentNonsenseOfEachPartHoldUpNobody)
{
	CPreferences::MaxSourcesPerFile = 300;
	const CMD4Hash hash = HashOf(7);
	EXPECT_TRUE(Queue().AddLink(CFormat("ed2k://|file|Film.avi|%u|%s|/") % (400 * PARTSIZE) % hash.Encode()));
	CPartFile& file = *Queue().GetFileByID(hash);
	ASSERT_TRUE(TickUntil([&] { return file.IsReadyForData(); }));
	// The 200 sources stay well under the limit of 300, so each of them is taken. Only the last
	// byte of the address differs, and it is enough to tell them apart.
	for (uint8_t i = 0; i < 200; ++i) {
		const NamedSource liar{.dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2, 3, 4, i})};
		ASSERT_EQ(Queue().AddSources(file, {&liar, 1}, SourceOrigin::Kad), 1U);
	}
	for (const CClientRef& liar : file.GetSources()) {
		liar->Download().ProcessFileStatus(hash, {}, true);
		liar->Download().ProcessReaskAck(1, false);
		// This makes 200 x 400 = 80'000 pairs of source and part. If a pass compared each source
		// with all others for every part, it would take 16 million steps, and the limit below is
		// there to notice that.
		for (unsigned part = 0; part < file.GetPartCount(); ++part) {
			file.Distrust(part, *liar, peer.transfers.Now());
		}
		liar->Download().SetDownloadState(DS_NONEEDEDPARTS);
	}
	(*file.GetSources().begin())->Download().SetDownloadState(DS_DOWNLOADING);
	const std::chrono::microseconds start = platform::ThreadTime();
	file.Process(peer.transfers.Now(), true);
	EXPECT_LT(platform::ThreadTime() - start, std::chrono::milliseconds(100));
}

TEST_F(HostileSource, LearnsNothingOfASmallDownloadThatHeWasNotAskedFor)
{
	const SharedContent content(300'000);
	const SharedContent other(300'001);
	ScriptedSource honest(i2p, content);
	// A source for the file has to be known, or there would be nothing to tell and the missing
	// answer would prove nothing.
	const CClientRef honestThere = Wait(honest, Download(content));
	ScriptedSource curious(i2p, other);
	EXPECT_TRUE(curious.Offer(peer, Download(other)).IsLinked());
	CMemFile question;
	question.WriteUInt8(4); // its version
	question.WriteUInt16(0);
	question.WriteHash(content.hash);
	curious.Send({question, OP_PELDAPROT, OP_REQUESTSOURCES2});
	// The second question marks the end. Both go over one connection in this order, so once its
	// answer is there, an answer to the first would have been counted, and the test needs no
	// waiting time.
	curious.Send(CPacket(OP_PUBLICIP_REQ, 0, OP_PELDAPROT));
	EXPECT_EQ(curious.CountUntil(OP_ANSWERSOURCES2, OP_PUBLICIP_ANSWER), 0U);
}
