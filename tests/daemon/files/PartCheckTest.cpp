/*
 * Checks the verdicts on downloaded parts: which are good, which are corrupt and when nothing can
 * be said. The fixture keeps the same bytes in memory and in 001.part. Hash computes from memory
 * what a file ought to have, HashPart runs the real hashing task over the file, and the tests hold
 * one against the other.
 */
#include "daemon/files/PartCheck.h"

#include <gtest/gtest.h>

#include "KnownFiles.h"
#include "TaskResult.h"
#include "daemon/files/AICHHashTree.h"
#include "libs/common/Bytes.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

namespace {

using enum PartVerdict;

/// The file that is hashed: two parts and a bit, each part of one letter.
struct PartCheck : testing::Test {
	PartCheck()
	{
		content = std::string(PARTSIZE, 'a') + std::string(PARTSIZE, 'b') + std::string(ZQBLOCKSIZE + 5, 'c');
		WriteWholeFile(dir.File("001.part"), content);
	}

	[[nodiscard]] std::optional<HashedPart> HashPart(const ByteRange& part) const
	{
		// The task runs in this thread, so its result is there when Run returns. The inner
		// optional is empty when reading failed.
		TaskResult<std::optional<HashedPart>> result;
		CPartHashingTask task(CPath(wxString::FromUTF8(dir.File("001.part"))), part, {}, result.Receiver());
		task.Run({});
		return result.Take().value();
	}

	/// What hashing these bytes finds.
	static HashedFile Hash(std::string_view bytes)
	{
		HashedFile file = SmallFile("film", 0, 1, bytes.size());
		// The end is included on purpose: a size that is a multiple of PARTSIZE gets one more
		// hash, of no bytes. One full part gives two hashes, the content of the fixture three.
		for (std::size_t at = 0; at <= bytes.size(); at += PARTSIZE) {
			CreateHashFromInput(
			    AsBytes(bytes.substr(at, PARTSIZE)), &file.partHashes.emplace_back(), nullptr);
		}
		file.fileHash = CreateHashFromHashlist(file.partHashes);
		return file;
	}

	TempDir dir;
	CapturedLog log;
	std::string content;
};

} // namespace

TEST_F(PartCheck, APartIsHeldAgainstItsHash)
{
	const CKnownFile file(Hash(content));
	for (const auto& [part, start] : std::vector<std::pair<unsigned, uint64_t>>{{0, 0}, {1, PARTSIZE}}) {
		const auto hashed = HashPart({start, start + PARTSIZE - 1});
		EXPECT_EQ(JudgePart(file, part, hashed->hash), Good);
		// The hash of one part must not pass for the other.
		EXPECT_EQ(JudgePart(file, 1 - part, hashed->hash), Corrupt);
	}
	// The range ends one byte behind the file.
	EXPECT_FALSE(HashPart({content.size() - 1, content.size()}));
	EXPECT_TRUE(log.Contains("IO failure while hashing part-file"));
}

TEST_F(PartCheck, WithoutPartHashesNothingIsProved)
{
	HashedFile unknown = Hash(content);
	unknown.partHashes.clear();
	const CKnownFile file(unknown);
	EXPECT_EQ(JudgePart(file, 0, HashOf(1)), Unknown);
	// The file hash is still known. If it matches, it proves all parts at once; if not, it can't
	// tell which of them is wrong.
	EXPECT_EQ(JudgeParts(file, Hash(content)), (std::vector{Good, Good, Good}));
	EXPECT_EQ(JudgeParts(file, Hash("x" + content)), (std::vector{Unknown, Unknown, Unknown}));
}

TEST_F(PartCheck, AFileOfOnePartHasOneOrTwoHashes)
{
	const CKnownFile small(SmallFile("small", 7));
	EXPECT_EQ(JudgePart(small, 0, HashOf(7)), Good);
	EXPECT_EQ(JudgePart(small, 0, HashOf(8)), Corrupt);
	// With a single part there is no doubt where the error lies.
	EXPECT_EQ(JudgeParts(small, SmallFile("001.part", 8)), std::vector{Corrupt});
	const CKnownFile full(Hash(std::string(PARTSIZE, 'a')));
	EXPECT_EQ(JudgePart(full, 0, HashPart({0, PARTSIZE - 1})->hash), Good);
}

TEST_F(PartCheck, AWholeFileIsJudgedPartByPart)
{
	const CKnownFile file(Hash(content));
	content[PARTSIZE] = 'x';
	EXPECT_EQ(JudgeParts(file, Hash(content)), (std::vector{Good, Corrupt, Good}));
}

TEST_F(PartCheck, TheTreeTellsTheGoodBlocksOfACorruptPart)
{
	const ByteRange part{2 * PARTSIZE, content.size() - 1};
	CAICHHashTree root(content.size());
	const std::string_view bytes = std::string_view(content).substr(part.start);
	// Only the node of the last part is filled, and it must be done before the content changes
	// below. That part has ZQBLOCKSIZE + 5 bytes, so it consists of one full block and one of 5
	// bytes; the changed last byte spoils the second.
	CreateHashFromInput(AsBytes(bytes), nullptr, root.FindHash(part.start, part.GetLength()));
	content.back() = 'x';
	WriteWholeFile(dir.File("001.part"), content);

	EXPECT_EQ(FindGoodBlocks(root, part, HashPart(part)->blocks),
	    (std::vector<ByteRange>{{part.start, part.start + ZQBLOCKSIZE - 1}}));
	// A tree without hashes proves no block.
	CAICHHashTree empty(content.size());
	EXPECT_TRUE(FindGoodBlocks(empty, part, HashPart(part)->blocks).empty());
}
