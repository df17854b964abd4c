/*
 * Checks how a download fills its hash tree from recovery data, and how it comes to trust a master
 * hash. RecoveryDataOf plays the sender, Take hands the bytes to a set that knows just the master
 * hash, and HasBlocksOf compares the outcome with the true tree. The last two tests need no tree
 * in the set: they let numbered peers vote for hashes and look at the status after the votes.
 */
#include "daemon/files/AICHHashSet.h"

#include <cstring>

#include <gtest/gtest.h>

#include "HashTrees.h"
#include "TaskResult.h"
#include "daemon/files/AICHStore.h"
#include "daemon/files/RecoveryDataTask.h"
#include "data/MemFile.h"
#include "libs/common/Exceptions.h"
#include "libs/i2p/I2PAddress.h"
#include "support/Mutate.h"
#include "support/TempDir.h"

namespace {

using Bytes = std::vector<uint8_t>;

/// The recovery data that a client with the whole file sends.
Bytes RecoveryDataOf(const CAICHHashTree& tree, uint64_t partStart)
{
	const TempDir dir;
	CAICHStore store(wxString::FromUTF8(dir.File("")));
	EXPECT_TRUE(store.Save(tree));
	CAICHHashSet set;
	set.SetFileSize(tree.GetDataSize());
	// Only a complete set gives out recovery data; with AICHSET_VERIFIED, as in Download,
	// HasRecoveryData says no.
	set.SetMasterHash(tree.GetHash(), AICHSET_COMPLETE);
	EXPECT_TRUE(set.HasRecoveryData(partStart));
	TaskResult<RecoveryData> result;
	// Run is called directly, without a thread of its own, so the result is there when Take asks
	// for it.
	CRecoveryDataTask(1, set, partStart, store, result.Receiver()).Run({});
	return result.Take().value().bytes;
}

/// A download that knows the master hash of the tree.
CAICHHashSet Download(const CAICHHashTree& tree)
{
	CAICHHashSet set;
	set.SetFileSize(tree.GetDataSize());
	set.SetMasterHash(tree.GetHash(), AICHSET_VERIFIED);
	return set;
}

bool Take(CAICHHashSet& set, uint64_t partStart, std::span<const uint8_t> data)
{
	CMemFile in(data);
	return set.ReadRecoveryData(partStart, in, "file");
}

/// The names of the nodes in data of the 16-bit form.
std::vector<unsigned> Idents(const Bytes& data)
{
	std::vector<unsigned> idents;
	// An entry has 22 bytes: the name, low byte first, and a hash of 20 bytes. Two bytes stand
	// before the entries and two behind them. With 53 entries there are 1170 bytes; the last entry
	// starts at 1146, and the next start, 1168, no longer fits.
	for (std::size_t at = 2; at + 22 <= data.size(); at += 22) {
		idents.push_back(data[at] | data[at + 1] << 8U);
	}
	return idents;
}

bool HasBlocksOf(CAICHHashSet& set, CAICHHashTree& tree, uint64_t partStart)
{
	const uint64_t end = std::min(tree.GetDataSize(), partStart + PARTSIZE);
	for (uint64_t at = partStart; at < end; at += ZQBLOCKSIZE) {
		// The last block of a part is shorter: 52 blocks of 184'320 bytes leave 143'360 of a whole
		// part's 9'728'000.
		const uint64_t size = std::min(ZQBLOCKSIZE, end - at);
		if (set.GetRoot().FindHash(at, size)->GetHash() != tree.FindHash(at, size)->GetHash()) {
			return false;
		}
	}
	return true;
}

/// Addresses that begin alike: everybody chooses the first bytes of his own.
CI2PAddress Peer(uint32_t number)
{
	CI2PAddress::Raw bytes{1, 2, 3, 4};
	// The number lies far behind the equal beginning, so whoever compares only the first bytes
	// takes these peers for a single one.
	std::memcpy(&bytes[200], &number, sizeof(number));
	return CI2PAddress::FromBinary(bytes);
}

constexpr uint64_t SIZE = 24'320'000; // two parts and a half

} // namespace

TEST(AICHHashSet, RecoveryDataNameTheSiblingsOnTheWayThenTheBlocks)
{
	struct Case {
		uint64_t size;
		uint64_t part;
		std::vector<unsigned> first;
		std::size_t count;
		unsigned last;
	};
	// The root is named 1; a step to the left appends a 1 bit, a step to the right a 0 bit. For
	// part 0 of SIZE the siblings on the way are 2 (the last half part) and 6 (the second part).
	// The part itself is 7, and its blocks run from 0x1FF, six steps left, to 0x1C0, six steps
	// right. Its 53 blocks and 2 siblings make 55 entries. The half part has 27 blocks and one
	// sibling, so 28.
	for (const Case& one : std::vector<Case>{
	         {PARTSIZE, 0, {127}, 53, 64},
	         {SIZE, 2 * PARTSIZE, {3, 0x5F}, 28, 0x40},
	         {SIZE, 0, {2, 6, 0x1FF}, 55, 0x1C0},
	     }) {
		const Bytes data = RecoveryDataOf(MakeTree(one.size), one.part);
		const std::vector<unsigned> idents = Idents(data);
		EXPECT_EQ(data.size(), 4 + 22 * one.count);
		EXPECT_EQ(idents.size(), one.count);
		EXPECT_EQ(
		    std::vector(idents.begin(), idents.begin() + static_cast<int>(one.first.size())), one.first);
		EXPECT_EQ(idents.back(), one.last);
	}
}

TEST(AICHHashSet, HonestRecoveryDataAreTakenPartByPart)
{
	// The third size is 441 whole parts and one byte, so its last part is a single byte long.
	for (const uint64_t size : {SIZE, PARTSIZE, uint64_t{4'290'048'001}}) {
		CAICHHashTree tree = MakeTree(size);
		CAICHHashSet download = Download(tree);
		// The -1 keeps a size that is a multiple of PARTSIZE from naming a part behind the end.
		// For SIZE this gives 19'456'000; for PARTSIZE it gives 0, so that part is taken twice,
		// which must work too.
		const uint64_t last = (size - 1) / PARTSIZE * PARTSIZE;
		EXPECT_FALSE(download.IsPartDataAvailable(size > PARTSIZE ? PARTSIZE : 0)); // to ask does no harm
		for (const uint64_t part : {last, uint64_t{0}}) {
			EXPECT_TRUE(Take(download, part, RecoveryDataOf(tree, part))) << size;
			EXPECT_TRUE(download.IsPartDataAvailable(part));
		}
		EXPECT_TRUE(HasBlocksOf(download, tree, last) && HasBlocksOf(download, tree, 0)) << size;
	}
}

TEST(AICHHashSet, ForgedHashesWithoutTheirSiblingsAreRefused)
{
	CAICHHashTree tree = MakeTree(SIZE);
	CAICHHashSet download = Download(tree);
	EXPECT_TRUE(Take(download, 2 * PARTSIZE, RecoveryDataOf(tree, 2 * PARTSIZE)));

	// The right number of entries, but a block takes the place of both siblings.
	Bytes forged = RecoveryDataOf(MakeTree(SIZE, 1), 0);
	// The last entry starts 24 bytes before the end: 22 of its own and the two behind it. It
	// overwrites the entries at 2 and 24, which named the siblings 2 and 6. The count stays right,
	// but the way up to the master hash has gaps.
	std::copy_n(forged.end() - 24, 22, forged.begin() + 2);
	std::copy_n(forged.end() - 24, 22, forged.begin() + 24);
	EXPECT_FALSE(Take(download, 0, forged));
	EXPECT_FALSE(download.IsPartDataAvailable(0));
	// A refusal must not harm the hashes that were proved earlier for another part.
	EXPECT_TRUE(HasBlocksOf(download, tree, 2 * PARTSIZE));
}

TEST(AICHHashSet, NoDamagedRecoveryDataBringWrongHashes)
{
	CAICHHashTree tree = MakeTree(PARTSIZE + 500'000);
	ForEachMutation({RecoveryDataOf(tree, PARTSIZE)}, [&](std::span<const uint8_t> data) {
		CAICHHashSet download = Download(tree);
		try {
			if (Take(download, PARTSIZE, data)) {
				EXPECT_TRUE(HasBlocksOf(download, tree, PARTSIZE));
			}
		} catch (const CVarkException&) {
			// An exception is allowed only when even the two leading bytes are cut short. Longer
			// damaged data have to be refused by the return value.
			EXPECT_LT(data.size(), 2U);
		}
		EXPECT_EQ(download.GetMasterHash(), tree.GetHash());
	});
}

TEST(AICHHashSet, RequestsForWhatIsNotThereAreRefused)
{
	const CAICHHashTree tree = MakeTree(SIZE);
	CAICHHashSet set = Download(tree);
	EXPECT_FALSE(set.HasRecoveryData(0));
	set.SetStatus(AICHSET_COMPLETE);
	EXPECT_TRUE(set.HasRecoveryData(0));
	// The first isn't the start of a part, the second lies behind the end of the file, and the
	// third overflows as soon as a size is added to it.
	for (const uint64_t part : {uint64_t{1}, 3 * PARTSIZE, UINT64_MAX}) {
		EXPECT_FALSE(set.HasRecoveryData(part));
	}
	const TempDir dir;
	CAICHStore empty(wxString::FromUTF8(dir.File("")));
	EXPECT_EQ(CreateRecoveryData(tree.GetHash(), SIZE, 0, empty).result, CAICHStore::LoadResult::Missing);
}

TEST(AICHHashSet, ALiarWithManyHashesHasOneVoteLikeEverybody)
{
	const CAICHHash good = MakeTree(1).GetHash();
	CAICHHashSet set;
	for (uint32_t sender = 0; sender < 12; ++sender) {
		set.UntrustedHashReceived(good, Peer(sender), false, "file");
	}
	// Counted as one voter, the liar leaves 12 of 13 votes for the good hash, about 92 percent. If
	// each lie counted, it would be 12 of 32.
	for (uint32_t lie = 0; lie < 20; ++lie) {
		set.UntrustedHashReceived(MakeTree(2 + lie).GetHash(), Peer(100), false, "file");
	}
	EXPECT_EQ(set.GetStatus(), AICHSET_TRUSTED);
	EXPECT_EQ(set.GetMasterHash(), good);
}

TEST(AICHHashSet, AHashIsTrustedWhenEnoughSendersAgree)
{
	const CAICHHash good = MakeTree(1).GetHash();
	const CAICHHash bad = MakeTree(2).GetHash();
	CAICHHashSet set;
	const auto vote = [&](const CAICHHash& hash, uint32_t sender) {
		set.UntrustedHashReceived(hash, Peer(sender), false, "file");
		return set.GetStatus();
	};
	vote(bad, 100);
	// One vote is against. With 11 of 12, below 92 percent, the hash isn't trusted yet; 12 of 13
	// are enough. Another vote against makes it 12 of 14, and the trust is lost again.
	for (uint32_t sender = 0; sender < 11; ++sender) {
		EXPECT_EQ(vote(good, sender), AICHSET_UNTRUSTED);
	}
	EXPECT_EQ(vote(good, 10), AICHSET_UNTRUSTED); // he was counted
	EXPECT_EQ(vote(good, 11), AICHSET_TRUSTED);
	EXPECT_EQ(set.GetMasterHash(), good);
	EXPECT_EQ(vote(bad, 101), AICHSET_UNTRUSTED);
	EXPECT_EQ(set.GetMasterHash(), good);

	for (uint32_t i = 0; i < 1000; ++i) { // floods can't push it out
		vote(MakeTree(3 + i).GetHash(), 200 + i);
	}
	EXPECT_EQ(set.GetMasterHash(), good);
	// With true as the third argument a single voice makes the set trusted, even from a peer who
	// has already voted.
	set.UntrustedHashReceived(bad, Peer(1), true, "file");
	EXPECT_EQ(set.GetStatus(), AICHSET_TRUSTED);
}
