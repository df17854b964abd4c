#include "daemon/files/DownloadParts.h"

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
	HashedFile file = SmallFile("film", 0, 1, 2 * PARTSIZE + 1000);
	file.partHashes = {HashOf(1), HashOf(2), HashOf(3)};
	file.fileHash = CreateHashFromHashlist(file.partHashes);
	return file;
}

struct DownloadParts : testing::Test {
	DownloadParts()
	{
		data.Begin(file.GetFileSize());
		parts.Init({});
	}

	/// He sends the part, from that byte on.
	void Send(unsigned part, uint8_t sender, uint64_t skip = 0)
	{
		ByteRange range = parts.RangeOf(part);
		range.start += skip;
		parts.OnReceived(range, Peer(sender), range.GetLength());
		data.Accept(range); // as if the bytes were on the disk
	}
	/// What follows when all of it has come.
	CDownloadParts::Judgement Judge(unsigned part, bool isRight)
	{
		const uint8_t hash = isRight ? static_cast<uint8_t>(part + 1) : uint8_t{99};
		return parts.OnPartHashed(part, {.hash = HashOf(hash), .blocks = {}}, now);
	}
	/// The peers who should leave the part to others.
	[[nodiscard]] std::string Distrusted(unsigned part) const
	{
		std::string numbers;
		for (uint8_t peer = 1; peer <= 3; ++peer) {
			numbers += parts.IsDistrusted(part, Peer(peer), now) ? std::to_string(peer) : "";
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
	EXPECT_FALSE(Judge(0, false).liar) << "it may have been our own disk";
	EXPECT_TRUE(parts.IsCorrupt(0));
	EXPECT_EQ(Distrusted(0), "1");
	EXPECT_EQ(Distrusted(1), "");
	Send(1, 1);
	EXPECT_EQ(Judge(1, false).liar, Peer(1));

	now += hours(2);
	EXPECT_EQ(Distrusted(0), "") << "perhaps nobody else ever sends it";
	Send(0, 2);
	EXPECT_EQ(Judge(0, true).verdict, PartVerdict::Good);
	EXPECT_EQ(parts.TakeEarned(), (std::map<CI2PAddress, uint64_t>{{Peer(2), PARTSIZE}}));
}

TEST_F(DownloadParts, OfSeveralSendersEachIsSuspectedUntilOneIsFound)
{
	Send(0, 1);
	Send(0, 2, 1000);
	EXPECT_FALSE(Judge(0, false).liar);
	EXPECT_EQ(Distrusted(0), "12");
	Send(0, 1);
	EXPECT_FALSE(Judge(0, false).liar);
	EXPECT_EQ(Distrusted(0), "1");
}

TEST_F(DownloadParts, WhatIsSpoiledAgainAndAgainComesFromOneSender)
{
	for (int i = 0; i < 2; ++i) {
		parts.OnSenderChosen(0, Peer(2));
		Send(0, 1);
		Send(0, 2, 1000);
		(void)Judge(0, false);
	}
	Send(0, 1, PARTSIZE - 1000);
	parts.OnSenderChosen(0, Peer(1));
	EXPECT_EQ(data.GetMissing().GetGapSize(0), PARTSIZE - 1000) << "he goes on";
	parts.OnSenderChosen(0, Peer(2));
	EXPECT_EQ(data.GetMissing().GetGapSize(0), PARTSIZE);
}

TEST_F(DownloadParts, DoubtsOutliveTheProgram)
{
	data.Accept({0, file.GetFileSize() - 1});
	parts.Init({0, 2});
	EXPECT_TRUE(parts.IsProved(1));
	EXPECT_EQ(Judge(0, false).verdict, PartVerdict::Corrupt);
	EXPECT_EQ(parts.GetDoubtful(), (std::vector<uint16_t>{0, 2})) << "one to fetch, one to hash";
	parts.Init(parts.GetDoubtful());
	EXPECT_TRUE(parts.IsCorrupt(0));
	EXPECT_EQ(parts.TakePartToCheck(now), 2U);
	(void)Judge(2, true);
	EXPECT_EQ(parts.GetDoubtful(), std::vector<uint16_t>{0});
	EXPECT_FALSE(parts.IsDone());
}
