// Sources who want to harm: the file still comes from the honest ones.

#include <gtest/gtest.h>

#include "daemon/transfers/downloads/SourceTest.h"
#include "daemon/transfers/peers/ClientCredits.h"

namespace {

struct HostileSource : Source {
	/// Under the same hash.
	static SharedContent Garbage(SharedContent content)
	{
		std::ranges::reverse(content.bytes);
		return content;
	}
	/// He has all of the file, and we wait for a slot.
	[[nodiscard]] CClientRef Wait(ScriptedSource& from, CPartFile& file)
	{
		const CClientRef client = from.Offer(peer, file, true);
		from.AnswerQuestions();
		EXPECT_TRUE(HasState(client, DS_ONQUEUE));
		return client;
	}
	[[nodiscard]] bool IsCorrupt()
	{
		return TickUntil([&] { return log.Contains(" is corrupt in file: "); });
	}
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
	const CClientRef honestThere = Begin(honest, file);
	SendAll(honest, content.bytes.size());
	EXPECT_TRUE(IsDelivered(file, content));
	EXPECT_EQ(liarThere->GetCredits()->GetDownloadedTotal(), 0U);
	EXPECT_EQ(honestThere->GetCredits()->GetDownloadedTotal(), content.bytes.size());
}

TEST_F(HostileSource, LeavesAPartThatHeHasSpoiledToOthersHoweverSlowTheyAre)
{
	const SharedContent content(300'000);
	const SharedContent garbage = Garbage(content);
	CPartFile& file = Download(content);
	ScriptedSource liar(i2p, garbage);
	ScriptedSource honest(i2p, content);
	const CClientRef liarThere = Begin(liar, file);
	const CClientRef honestThere = Wait(honest, file);
	SendAll(liar, content.bytes.size());
	ASSERT_TRUE(IsCorrupt());
	liar.Send(CPacket(OP_ACCEPTUPLOADREQ, 0, OP_EDONKEYPROT));
	EXPECT_EQ(liar.WaitFor(OP_CANCELTRANSFER), "");
	Tick(std::chrono::minutes(10));
	honest.GiveSlot();
	SendAll(honest, content.bytes.size());
	EXPECT_TRUE(IsDelivered(file, content));
}

TEST_F(HostileSource, IsNotAskedAgainForABlockThatCameDamaged)
{
	Transfer bad(*this, 100'000);
	ScriptedSource honest(i2p, bad.content);
	const CClientRef honestThere = Wait(honest, bad.file);
	ASSERT_EQ(bad.source.WaitForBlocks().size(), 1U);
	bad.source.SendPacked(0, AsBytes("nonsense"));
	EXPECT_EQ(bad.source.WaitFor(OP_CANCELTRANSFER), "");
	EXPECT_EQ(bad.client->Download().GetDownloadState(), DS_NONEEDEDPARTS);
	honest.GiveSlot();
	SendAll(honest, bad.content.bytes.size());
	EXPECT_TRUE(IsDelivered(bad.file, bad.content));
}

TEST_F(HostileSource, LeavesTheFileAfterThreeDamagedBlocks)
{
	Transfer bad(*this, 100'000);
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
	for (uint64_t start = 0; start < 100; start += 2) {
		bad.source.SendData(start, AsBytes(bad.content.bytes).subspan(start, 1));
	}
	ASSERT_TRUE(HasHeard(bad.client, bad.source));
	EXPECT_EQ(bad.file.GetData().GetMissing().GetGapSize(), 99'999U);
}

TEST_F(HostileSource, WhoDripsDoesNotKeepTheLastBlock)
{
	Transfer slow(*this, 100'000);
	ASSERT_EQ(slow.source.WaitForBlocks().size(), 1U);
	ScriptedSource honest(i2p, slow.content);
	const CClientRef honestThere = Wait(honest, slow.file);
	honest.GiveSlot();
	EXPECT_EQ(honest.WaitFor(OP_CANCELTRANSFER), "") << "nothing is left for him";
	for (uint64_t second = 0; second < 45; ++second) {
		slow.source.SendBlock({second * 700, second * 700 + 699});
		ASSERT_TRUE(HasHeard(slow.client, slow.source));
		slow.client->Download().SetRemoteQueueRank(0);
		Tick(std::chrono::seconds(1));
	}
	honest.GiveSlot();
	SendAll(honest, slow.content.bytes.size() - 45 * 700);
	EXPECT_TRUE(IsDelivered(slow.file, slow.content));
}
