/*
 * Checks the file in which the store keeps its hash trees: its exact bytes, and what becomes of
 * them after damage, a full disk, a kill or a conversion from the older format. Most tests save
 * trees, change the file behind the store's back and open a new store on the same folder, as a
 * restarted daemon would. What the new store finds can then come only from the disk.
 */
#include "daemon/files/AICHStore.h"

#include <gtest/gtest.h>

#include "HashTrees.h"
#include "TaskResult.h"
#include "daemon/files/AICHSyncTask.h"
#include "support/CapturedLog.h"
#include "support/FullDisk.h"
#include "support/KillAfter.h"
#include "support/Mutate.h"
#include "support/TempDir.h"

using LoadResult = CAICHStore::LoadResult;

namespace {

/// A root that knows its master hash and nothing else.
CAICHHashTree RootOf(const CAICHHashTree& tree)
{
	// Load finds the record by this hash and fills in the nodes below it.
	CAICHHashTree root(tree.GetDataSize());
	root.SetHash(tree.GetHash());
	return root;
}

std::string Raw(const CAICHHash& hash)
{
	return {hash.GetRawHash(), hash.GetRawHash() + CAICHHash::HASHSIZE};
}

struct AICHStore : testing::Test {
	[[nodiscard]] CAICHStore Open() const { return CAICHStore(wxString::FromUTF8(dir.File(""))); }
	[[nodiscard]] std::string Content() const { return ReadWholeFile(file); }

	// Must stay above the path, which is made from it: members are initialised in the order of
	// their declaration.
	TempDir dir;
	std::string file = dir.File("known2_64.met");
	CapturedLog log;
	CAICHHashTree small = MakeTree(100);
	CAICHHashTree large = MakeTree(24'320'000);
};

} // namespace

TEST_F(AICHStore, AppendsOneRecordForEachFileAndFindsItAgain)
{
	CAICHStore store = Open();
	EXPECT_TRUE(store.Save(small));
	EXPECT_TRUE(store.Save(small));
	// A record is the master hash, a 32-bit count and the hashes of the blocks. 100 bytes are one
	// block, so its hash is the master hash itself. The length 4 is needed because a plain literal
	// would end at the first zero.
	const std::string smallRecord = Raw(small.GetHash()) + std::string("\1\0\0\0", 4) + Raw(small.GetHash());
	EXPECT_EQ(Content(), "\2" + smallRecord);
	EXPECT_TRUE(store.Save(large));
	// The first byte and the small record, then 24 bytes for master hash and count, then 53 + 53 +
	// 27 = 133 block hashes.
	EXPECT_EQ(Content().size(), 1 + smallRecord.size() + 24 + 133 * 20);

	CAICHStore later = Open();
	EXPECT_TRUE(later.Contains(small.GetHash()));
	CAICHHashTree root = RootOf(large);
	EXPECT_EQ(later.Load(root), LoadResult::Loaded);
	EXPECT_EQ(root.FindHash(9'728'000, 184'320)->GetHash(), large.FindHash(9'728'000, 184'320)->GetHash());
	CAICHHashTree unknown = RootOf(MakeTree(100, 1));
	EXPECT_EQ(later.Load(unknown), LoadResult::Missing);
}

TEST_F(AICHStore, ADamagedEndIsKeptAsideAndCutOff)
{
	{
		CAICHStore store = Open();
		EXPECT_TRUE(store.Save(small) && store.Save(large));
	}
	const std::string whole = Content();
	// One missing byte makes the last record incomplete. The store has to drop that whole record,
	// yet the copy set aside keeps its remains.
	WriteWholeFile(file, whole.substr(0, whole.size() - 1));
	CAICHStore store = Open();
	EXPECT_TRUE(store.Contains(small.GetHash()));
	EXPECT_FALSE(store.Contains(large.GetHash()));
	EXPECT_EQ(ReadWholeFile(file + ".damaged").size(), whole.size() - 1);
	EXPECT_TRUE(store.Save(large));
	EXPECT_EQ(Content(), whole);
	EXPECT_EQ(log.Lines(), std::vector<std::string>{"AICH-Hasher: Hashlist corrupted, truncating file."});
}

TEST_F(AICHStore, AHoleBehindTheRecordsIsCutOff)
{
	{
		CAICHStore store = Open();
		EXPECT_TRUE(store.Save(small));
	}
	const std::string whole = Content();
	// The file grows by zeros. Read as records of 24 bytes, each with a count of 0, they would
	// pass for 1000 empty ones.
	std::filesystem::resize_file(file, whole.size() + 24'000);
	EXPECT_TRUE(Open().Contains(small.GetHash()));
	EXPECT_EQ(Content(), whole);
}

TEST_F(AICHStore, WrongHashesAreNotLoadedAndCanBeStoredAgain)
{
	{
		CAICHStore store = Open();
		EXPECT_TRUE(store.Save(large));
	}
	std::string content = Content();
	// Behind the first byte and the 24 bytes of the record's head, this hits a block hash. The
	// master hash stays intact, so the record is still found, and only a check of the tree can
	// reveal the damage.
	content[500] ^= 1;
	WriteWholeFile(file, content);
	CAICHHashTree root = RootOf(large);
	EXPECT_EQ(Open().Load(root), LoadResult::Missing);
	EXPECT_EQ(root.GetHash(), large.GetHash());
	CAICHStore restarted = Open();
	EXPECT_TRUE(restarted.Save(large));
	EXPECT_EQ(restarted.Load(root), LoadResult::Loaded);
	// The damaged record came first in the file under the same master hash. A new store must
	// nevertheless come upon the good one.
	EXPECT_EQ(Open().Load(root), LoadResult::Loaded);
}

TEST_F(AICHStore, WorksOnWithAnyDamagedFile)
{
	{
		CAICHStore store = Open();
		EXPECT_TRUE(store.Save(small) && store.Save(MakeTree(200)));
	}
	const std::string good = Content();
	const CAICHHashTree another = MakeTree(100, 1);
	ForEachMutation({BytesOf(good)},
	    [&](std::span<const uint8_t> bytes) {
		    WriteWholeFile(file, std::string(TextOf(bytes)));
		    CAICHStore store = Open();
		    CAICHHashTree root = RootOf(small);
		    (void)store.Load(root);
		    // Whether the old tree can still be loaded depends on the damage and isn't checked.
		    // What counts is that saving works on and that a new store finds the result.
		    EXPECT_TRUE(store.Save(another));
		    EXPECT_TRUE(Open().Contains(another.GetHash()));
	    },
	    {.rounds = 50});
}

TEST_F(AICHStore, AFullDiskLeavesNoHalfRecord)
{
	CAICHStore store = Open();
	EXPECT_TRUE(store.Save(small));
	const std::string before = Content();

	{
		// There is room for 1000 more bytes, but the large record needs 24 + 2660, so the writing
		// breaks off in its middle and the beginning has to be taken back.
		const FullDisk full(before.size() + 1000);
		EXPECT_FALSE(store.Save(large));
	}
	EXPECT_EQ(Content(), before);
	EXPECT_TRUE(store.Save(large));
}

TEST_F(AICHStore, AKillAtAnyMomentLosesNothingThatWasSaved)
{
	unsigned saved = 0;
	for (int round = 0; round < 20; ++round) {
		saved += KillAfter(10, [&](const std::function<void()>& onSaved) {
			CAICHStore store = Open();
			// Each round goes on where the count stands. A kill between Save and onSaved leaves a
			// tree stored but uncounted; the next round saves it again, which Save accepts.
			for (unsigned i = saved; store.Save(MakeTree(1'000'000 + i)); ++i) {
				onSaved();
			}
		});
		EXPECT_TRUE(Open().Open());
	}
	// Ten saves a round on average, so that the kills really fall among writes.
	EXPECT_GE(saved, 200U);
	CAICHStore store = Open();
	for (unsigned i = 0; i < saved; ++i) {
		ASSERT_TRUE(store.Contains(MakeTree(1'000'000 + i).GetHash())) << i;
	}
}

TEST_F(AICHStore, TakesOverTheWholeRecordsOfTheOldFile)
{
	const std::string hash = Raw(small.GetHash());
	const std::string count("\1\0\0\0\0\0\0\0", 8);
	// The old format has a count of 64 bits. The second record promises one hash, but only four
	// bytes follow, so just the first can be taken over.
	WriteWholeFile(dir.File("known2.met"), hash + count + hash + Raw(large.GetHash()) + count + "half");
	CAICHStore store = Open();
	EXPECT_TRUE(store.Contains(small.GetHash()));
	EXPECT_FALSE(store.Contains(large.GetHash()));
	EXPECT_EQ(Content(), "\2" + hash + count.substr(0, 4) + hash);
	EXPECT_TRUE(log.Contains("Error reading old 'known2.met' file."));
}

TEST_F(AICHStore, AConversionThatBreaksOffIsDoneAgain)
{
	std::string records;
	for (int i = 0; i < 10; ++i) {
		records += Raw(small.GetHash()) + std::string("\1\0\0\0\0\0\0\0", 8) + Raw(small.GetHash());
	}
	WriteWholeFile(dir.File("known2.met"), records);
	CAICHStore store = Open();
	{
		// The ten records need more than 100 bytes, so the conversion fails midway. The same store
		// must begin it anew at the next question.
		const FullDisk full(100);
		EXPECT_FALSE(store.Open());
	}
	EXPECT_TRUE(store.Contains(small.GetHash()));
}

TEST_F(AICHStore, ASynchronisationTellsWhetherTheStoreIsInOrder)
{
	CAICHStore store = Open();
	const auto isInOrder = [&] {
		TaskResult<bool> result;
		CAICHSyncTask(store, result.Receiver()).Run({});
		return result.Take().value();
	};
	// A directory with the file's name keeps the store from opening it. Once that is gone, the
	// same store must recover without being made anew.
	std::filesystem::create_directory(file); // in the way
	EXPECT_FALSE(isInOrder());
	std::filesystem::remove(file);
	EXPECT_TRUE(isInOrder());
}
