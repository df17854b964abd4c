/*
 * Plays peers that send right and wrong data for a file of three parts, and checks who is blamed,
 * who is asked next and which bytes are thrown away. Each test sends ranges, which go both to the
 * bookkeeping and to the data, and then judges the part as if its hash had been calculated. The
 * clock is a plain number that the tests move on themselves, so doubts can expire without waiting.
 */
#include "daemon/files/DownloadParts.h"

#include <algorithm>
#include <array>

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "daemon/files/PartData.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

using std::chrono::hours;
using std::chrono::milliseconds;

namespace {

CI2PAddress Peer(uint8_t number)
{
	CI2PAddress::Raw bytes{1, 2, 3, 4, number};
	return CI2PAddress::FromBinary(bytes);
}

/// Three parts, whose hashes begin with 1, 2 and 3.
HashedFile ThreeParts()
{
	// Two full parts and one of 1000 bytes. The hash of the file is derived from those of the
	// parts, so it must be set after them.
	HashedFile file = SmallFile("film", 0, 1, 2 * PARTSIZE + 1000);
	file.partHashes = {HashOf(1), HashOf(2), HashOf(3)};
	file.fileHash = CreateHashFromHashlist(file.partHashes);
	return file;
}

// `parts` is built from `file` and `data` and so must be declared after them. The data gets its
// size before Init looks at the parts.
struct DownloadParts : testing::Test {
	DownloadParts()
	{
		data.Begin(file.GetFileSize());
		parts.Init({});
	}

	/// He sends the part, from that byte on.
	void Send(unsigned part, uint8_t sender, uint64_t skip = 0)
	{
		// Skipping moves the start only, so he sends everything from there to the end of the part
		// and takes the place of earlier senders in that range.
		ByteRange range = parts.RangeOf(part);
		range.start += skip;
		parts.OnReceived(range, Peer(sender), range.GetLength());
		data.Accept(range); // as if the bytes were on the disk
	}
	/// What follows when all of it has come.
	CDownloadParts::Judgement Judge(unsigned part, bool isRight, const std::vector<CAICHHash>& blocks = {})
	{
		// Part 0 has hash 1, part 1 has hash 2 and so on, while 99 belongs to none of them.
		const uint8_t hash = isRight ? static_cast<uint8_t>(part + 1) : uint8_t{99};
		return parts.OnPartHashed(part, {.hash = HashOf(hash), .blocks = blocks, .pieces = {}}, now);
	}
	/// The peers who should leave the part to one of the three.
	[[nodiscard]] std::string Distrusted(unsigned part) const
	{
		const auto doubt = [&](uint8_t peer) { return parts.GetSpoilers().GetDoubt(part, Peer(peer), now); };
		constexpr std::array<uint8_t, 3> PEERS{1, 2, 3};
		// Doubt is relative: whoever has more than the least doubted of the three is listed. If
		// all are doubted equally the result is "", as then there is no better one to ask.
		const unsigned least = doubt(std::ranges::min(PEERS, {}, doubt));
		std::string numbers;
		for (const uint8_t peer : PEERS) {
			numbers += doubt(peer) > least ? std::to_string(peer) : "";
		}
		return numbers;
	}

	CapturedLog log;
	TempDir dir;
	CKnownFile file{ThreeParts()};
	CPartData data;
	CDownloadParts parts{file, data};
	milliseconds now{0};
};

} // namespace

TEST_F(DownloadParts, WhoSpoilsOneAloneLosesItAndWithTheSecondTheWholeFile)
{
	Send(0, 1);
	EXPECT_TRUE(Judge(0, false).liars.empty()) << "it may have been our own disk";
	EXPECT_TRUE(parts.IsCorrupt(0));
	EXPECT_EQ(Distrusted(0), "1");
	EXPECT_EQ(Distrusted(1), "");
	Send(1, 1);
	EXPECT_EQ(Judge(1, false).liars, std::vector{Peer(1)});

	now += hours(2);
	EXPECT_EQ(Distrusted(0), "") << "perhaps nobody else ever sends it";
	Send(0, 2);
	EXPECT_EQ(Judge(0, true).verdict, PartVerdict::Good);
	// Only the sender of the right bytes is credited; peer 1's wrong ones earned nothing.
	EXPECT_EQ(parts.TakeEarned(), (std::map<CI2PAddress, uint64_t>{{Peer(2), PARTSIZE}}));
}

TEST_F(DownloadParts, WhoSendsOneWrongBlockOfEachPartIsFoundWithTheSecond)
{
	// The second block is the wrong one. Peer 2 has replaced everything after the first block, so
	// it is his, though peer 1 had sent the whole part before.
	const std::vector<CAICHHash> good(2);
	const std::vector<CAICHHash> bad{
	    good.front(), CAICHHash(std::array<uint8_t, CAICHHash::HASHSIZE>{1}.data())};
	for (const unsigned part : {0U, 1U}) {
		Send(part, 1);
		Send(part, 2, ZQBLOCKSIZE); // all but the first block
		EXPECT_TRUE(Judge(part, false, bad).liars.empty());
		Send(part, 3);
		// One part with a wrong block isn't enough to call him a liar; the second one is.
		EXPECT_EQ(
		    Judge(part, true, good).liars, part == 0 ? std::vector<CI2PAddress>() : std::vector{Peer(2)});
	}
}

TEST_F(DownloadParts, WhatALiarHasSentOfPartsThatAreNotWholeYetIsDropped)
{
	Send(0, 1);
	(void)Judge(0, false, {CAICHHash()});
	Send(0, 2);
	// The last five bytes of part 1 are dropped once peer 1 is exposed, so its gap is the whole
	// part again. Part 2 is complete and stays.
	Send(1, 1, PARTSIZE - 5);
	Send(2, 1);
	CAICHHash right;
	right.GetRawHash()[0] = 1;
	(void)Judge(0, true, {right});
	EXPECT_EQ(data.GetGaps().GetGapSize(1), PARTSIZE);
	EXPECT_TRUE(data.GetGaps().IsComplete(2)) << "its hash will tell";
}

TEST_F(DownloadParts, WhoIsAmongTheSendersOfEachWrongOneIsAskedLast)
{
	Send(0, 1);
	Send(0, 2, 1000);
	EXPECT_TRUE(Judge(0, false).liars.empty());
	EXPECT_EQ(Distrusted(0), "12");
	Send(0, 3);
	Send(0, 2, 1000);
	(void)Judge(0, false);
	// Peer 2 took part in both failures, peers 1 and 3 in one each, so only he is above the least
	// doubt. A further doubt then lifts peer 1 above peer 3, too.
	EXPECT_EQ(Distrusted(0), "2");
	parts.Distrust(0, Peer(1), now); // he was too slow
	EXPECT_EQ(Distrusted(0), "12");
}

TEST_F(DownloadParts, NobodyCompletesAPartWithThoseWithWhomHeHasSpoiledIt)
{
	Send(0, 1);
	Send(0, 2, 1000);
	(void)Judge(0, false);
	// Peer 1 sends the last 1000 bytes. They stay when he or peer 3 goes on, but choosing peer 2
	// would bring the same pair together again, so they are discarded.
	Send(0, 1, PARTSIZE - 1000);
	for (const uint8_t next : {uint8_t{1}, uint8_t{3}}) {
		parts.OnSenderChosen(0, Peer(next));
		EXPECT_EQ(data.GetMissing().GetGapSize(0), PARTSIZE - 1000) << "he goes on";
	}
	parts.OnSenderChosen(0, Peer(2));
	EXPECT_EQ(data.GetMissing().GetGapSize(0), PARTSIZE);
}

TEST_F(DownloadParts, TwoLiarsAmongFiveDoNotSpoilItForLong)
{
	constexpr std::array<uint8_t, 5> PEERS{1, 2, 3, 4, 5};
	const auto isLiar = [](uint8_t peer) { return peer <= 2; };
	for (const uint8_t peer : PEERS) {
		// Each one overwrites the rest after the one before him, which leaves every peer with a
		// fifth of the part.
		Send(0, peer, (peer - 1) * PARTSIZE / PEERS.size());
	}
	(void)Judge(0, false);
	// The judgement above was the first wrong one, so at most two more may follow.
	unsigned wrongTimes = 1;
	const std::array<ByteRange, 2> halves{{{0, PARTSIZE / 2 - 1}, {PARTSIZE / 2, PARTSIZE - 1}}};
	std::array<uint8_t, 2> senders{};
	while (parts.IsCorrupt(0)) {
		while (!data.GetMissing().IsComplete(0)) { // nobody stays for more than one half
			const auto doubt = [&](uint8_t peer) { return parts.GetSpoilers().GetDoubt(0, Peer(peer), now); };
			const uint8_t next = std::ranges::min(PEERS, {}, doubt);
			parts.OnSenderChosen(0, Peer(next));
			// The first half is filled before the second. OnSenderChosen may have dropped it
			// again, so this must be looked up after that call.
			const std::size_t half = data.GetMissing().IsComplete(halves[0].start, halves[0].end) ? 1 : 0;
			parts.OnReceived(halves.at(half), Peer(next), PARTSIZE / 2);
			data.Accept(halves.at(half));
			senders.at(half) = next;
			// Raises the doubt about him so that somebody else is likely to be chosen for the
			// other half.
			parts.Distrust(0, Peer(next), now);
		}
		const bool isRight = std::ranges::none_of(senders, isLiar);
		(void)Judge(0, isRight);
		wrongTimes += isRight ? 0 : 1;
	}
	EXPECT_LE(wrongTimes, 3U);
}

TEST_F(DownloadParts, LiarsWhoComeUnderEverNewNamesDoNotSpoilItForEver)
{
	constexpr uint8_t HONEST = 1;
	bool isRight = false;
	for (uint8_t liar = HONEST + 1; liar < 50 && !isRight; ++liar) {
		parts.OnSenderChosen(0, Peer(liar));
		parts.OnReceived({0, ZQBLOCKSIZE - 1}, Peer(liar), ZQBLOCKSIZE);
		data.Accept({0, ZQBLOCKSIZE - 1});
		parts.OnSenderChosen(0, Peer(HONEST));
		// If the liar's block was discarded when the honest peer was chosen, byte 0 is missing
		// again and he sends the whole part. Otherwise he sends just the rest and the part is
		// wrong once more, which may not go on through all 48 liars.
		isRight = !data.GetMissing().IsComplete(0, 0); // he is asked for that, too
		Send(0, HONEST, isRight ? 0 : ZQBLOCKSIZE);
		(void)Judge(0, isRight);
	}
	EXPECT_TRUE(isRight);
}

TEST_F(DownloadParts, WhoWasTooSlowOnceIsAskedAgainHoweverOftenOthersFail)
{
	// Peer 9 isn't one of the three, so the part is corrupt without any of them being blamed for
	// it.
	Send(0, 9);
	(void)Judge(0, false);
	parts.Distrust(0, Peer(1), now);
	for (const uint8_t silent : {uint8_t{2}, uint8_t{3}}) {
		now += std::chrono::minutes(15);
		// Slowness still counts after 15 minutes but no longer after 30: in the second round peer
		// 1 is forgiven while peer 2, distrusted 15 minutes ago, isn't.
		EXPECT_EQ(Distrusted(0), silent == 2 ? "1" : "2") << "only the last one";
		parts.Distrust(0, Peer(silent), now);
	}
	EXPECT_EQ(Distrusted(0), "23");
}

TEST_F(DownloadParts, DoubtsOutliveTheProgram)
{
	data.Accept({0, file.GetFileSize() - 1});
	parts.Init({0, 2});
	EXPECT_TRUE(parts.IsProved(1));
	EXPECT_EQ(Judge(0, false).verdict, PartVerdict::Corrupt);
	EXPECT_EQ(parts.GetDoubtful(), (std::vector<uint16_t>{0, 2})) << "one to fetch, one to hash";
	// Stands for a new start with the saved list. The list doesn't say what is wrong with each
	// part, yet part 0 must come back as corrupt and part 2 as the one to hash.
	parts.Init(parts.GetDoubtful());
	EXPECT_TRUE(parts.IsCorrupt(0));
	EXPECT_EQ(parts.TakePartToCheck(now), 2U);
	(void)Judge(2, true);
	EXPECT_EQ(parts.GetDoubtful(), std::vector<uint16_t>{0});
	EXPECT_FALSE(parts.IsDone());
}
