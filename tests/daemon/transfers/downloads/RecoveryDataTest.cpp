/*
 * Lets one daemon ask another for the data that proves which blocks of a part are good, and checks
 * when such an answer is accepted and when the root hash is passed on. The fixture's file knows
 * the root of a tree as verified; the other daemon gets the file, the tree or only the root, as
 * each test needs. Both run in the same event loop, so the tests wait for a change of state after
 * each question.
 */
#include <gtest/gtest.h>

#include "daemon/files/HashTrees.h"
#include "daemon/files/HashedFile.h"
#include "daemon/transfers/downloads/Downloader.h"

namespace {

/// A corrupt download, and another daemon that has the file.
struct CorruptDownload : Downloader {
	CorruptDownload()
	{
		CPreferences::Nick = "Somebody";
		file.GetAICHHashSet().SetMasterHash(tree.GetHash(), AICHSET_VERIFIED);
	}

	/// The file as the other one has it.
	[[nodiscard]] HashedFile Hashed() const
	{
		HashedFile hashed;
		hashed.name = CPath("Some file.bin");
		hashed.size = content.bytes.size();
		hashed.fileHash = content.hash;
		hashed.partHashes = content.parts;
		hashed.aichRoot = tree.GetHash();
		return hashed;
	}
	/// Whether what the other one answers is of use.
	[[nodiscard]] bool IsProven(uint16_t part)
	{
		const CapturedLog lines;
		const CClientRef client = peer.Know(other);
		client->Download().SendAICHRequest(file, part);
		EXPECT_TRUE(Queue().aichRequests.IsRequestPending(file.GetECID(), part));
		// The request disappears after a refusal as well as after a good answer, so its end says
		// nothing about success; the log line does.
		EXPECT_TRUE(i2p.loop.RunUntil(
		    [&] { return !Queue().aichRequests.GetAICHReqDetails(client->GetECID()).has_value(); }));
		return lines.Contains("Succeeded to read and validate received recoverydata");
	}

	Peer other{i2p, settings, 2};
	// One full part and a second of 1000 bytes, which is a single block.
	SharedContent content{PARTSIZE + 1000};
	CAICHHashTree tree = MakeTree(content.bytes.size());
	CPartFile& file = Download(content);
	EnabledCategory transfers{LogCategory::AichTransfer};
};

} // namespace

TEST_F(CorruptDownload, AnotherDaemonProvesWhichBlocksAreGood)
{
	EXPECT_FALSE(IsProven(0)) << "he doesn't share it yet";
	CKnownFile shared(Hashed());
	EXPECT_TRUE(other.transfers.aichstore->Save(tree));
	other.transfers.sharedfiles->SafeAddKnownFile(shared);
	EXPECT_TRUE(IsProven(0));
	EXPECT_FALSE(IsProven(1)) << "one block needs no proof of its own";

	// Now we trust another root, while he still answers from the old tree, so his proof no longer
	// fits.
	file.GetAICHHashSet().SetMasterHash(MakeTree(content.bytes.size(), 1).GetHash(), AICHSET_VERIFIED);
	EXPECT_FALSE(IsProven(0)) << "he has other bytes";
	// The file is a local object and the other daemon outlives it, so it leaves his list first.
	other.transfers.sharedfiles->RemoveFile(shared);
}

TEST_F(CorruptDownload, NobodyPassesOnATreeThatHeHasOnlyHeardOf)
{
	std::unique_ptr<CKnownFile> known = std::make_unique<CKnownFile>(Hashed());
	// The pointer is moved away below, so the file is reached through this reference. If adding
	// failed it might refer to nothing, hence the ASSERT.
	CKnownFile& shared = *known;
	ASSERT_TRUE(other.transfers.knownfiles->AddKnownFile(std::move(known), false));
	shared.GetAICHHashSet().SetStatus(AICHSET_VERIFIED);
	other.transfers.sharedfiles->SafeAddKnownFile(shared);
	const CClientRef client = peer.Know(other);
	ASSERT_TRUE(Queue().AddNewSource(file, *client));
	EXPECT_TRUE(client->Download().AskForDownload());
	// Only when his answer has arrived does a missing root hash mean that he held it back.
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return client->Download().GetPartStatus().size() > 0; }));
	EXPECT_FALSE(client->Download().GetAICHHash());
	shared.GetAICHHashSet().SetStatus(AICHSET_COMPLETE);
	EXPECT_TRUE(client->Download().AskForDownload());
	EXPECT_TRUE(i2p.loop.RunUntil([&] { return client->Download().GetAICHHash().has_value(); }));
}
