/*
 * Hashes a part of a data file in the background and judges the result on what is known of the
 * file. HashPart reads the part once and makes from these bytes its own hash, those of its blocks
 * and those of single pieces. JudgePart compares the part hash; when a part is corrupt,
 * FindGoodBlocks can still tell which of its blocks match the hash tree. Block lists are in file
 * order throughout, so an index alone gives the place of a block.
 */
#include "daemon/files/PartCheck.h"

#include <algorithm>

#include "daemon/files/AICHHashTree.h"
#include "daemon/files/FileHashing.h"
#include "daemon/files/HashedFile.h"
#include "daemon/files/KnownFile.h"
#include "data/CFile.h"
#include "data/PartSize.h"
#include "data/SHA.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

std::vector<CAICHHash> HashBlocks(std::span<const uint8_t> bytes)
{
	std::vector<CAICHHash> blocks;
	CSHA sha;
	// The last block may be shorter than the others; no bytes give no hashes.
	for (; !bytes.empty(); bytes = bytes.subspan(std::min<std::size_t>(ZQBLOCKSIZE, bytes.size()))) {
		const auto block = bytes.first(std::min<std::size_t>(ZQBLOCKSIZE, bytes.size()));
		sha.Reset();
		sha.Add(block.data(), static_cast<uint32_t>(block.size()));
		sha.Finish(blocks.emplace_back());
	}
	return blocks;
}

std::optional<HashedPart> HashPart(
    const CPath& dataFile, const ByteRange& part, const std::vector<ByteRange>& pieces)
{
	CFile file;
	if (!file.Open(dataFile)) {
		return std::nullopt;
	}
	try {
		std::vector<uint8_t> bytes(part.GetLength());
		file.Seek(static_cast<int64_t>(part.start));
		file.Read(bytes.data(), bytes.size());
		HashedPart result{.hash = {}, .blocks = HashBlocks(bytes), .pieces = {}};
		for (const ByteRange& piece : pieces) {
			// Pieces are given as places in the file, hence the subtraction: in a part from 1000
			// on, the piece 1500 to 1999 is the 500 bytes at offset 500. It must not be empty or
			// longer than a block, because only the first hash is taken.
			result.pieces[{piece.start, piece.end}] =
			    HashBlocks(std::span(bytes).subspan(piece.start - part.start, piece.GetLength())).front();
		}
		CreateHashFromInput(bytes, &result.hash, nullptr);
		return result;
	} catch (const CSafeIOException& error) {
		AddLogLine(LogCategory::PartFile,
		    CFormat("IO failure while hashing part-file '%s': %s") % dataFile.GetPrintable() % error.what(),
		    LOG_CRITICAL);
		return std::nullopt;
	}
}

} // namespace

// The job copies path, range and pieces, since it may run when the caller's objects are gone.
CPartHashingTask::CPartHashingTask(
    const CPath& dataFile, const ByteRange& part, const std::vector<ByteRange>& pieces, OnEnd onEnd)
    : CDiskTask(
          "Hashing Part in " + dataFile.GetPath().GetPrintable(),
          CFormat("%s, from %u") % dataFile.GetPrintable() % part.start,
          [=] { return HashPart(dataFile, part, pieces); }, std::move(onEnd))
{
}

PartVerdict JudgePart(const CKnownFile& file, unsigned part, const CMD4Hash& actual)
{
	// A file without part hashes has a single part, whose hash is the file hash.
	const bool isOnlyPart = file.GetED2KPartHashCount() == 0;
	if (!isOnlyPart && file.GetHashList().size() != file.GetED2KPartHashCount()) {
		return PartVerdict::Unknown;
	}
	const CMD4Hash expected = isOnlyPart ? file.GetFileHash() : file.GetPartHash(part);
	if (actual == expected) {
		return PartVerdict::Good;
	}
	const wxString name = file.GetFileName().GetPrintable();
	LOG_DEBUG(
	    LogCategory::PartFile, CFormat("%s: Expected hash of part %d: %s") % name % part % expected.Encode());
	LOG_DEBUG(
	    LogCategory::PartFile, CFormat("%s: Actual   hash of part %d: %s") % name % part % actual.Encode());
	return PartVerdict::Corrupt;
}

std::vector<PartVerdict> JudgeParts(const CKnownFile& file, const HashedFile& actual)
{
	// When the whole file matches, no part hashes are needed, so this works even before they have
	// come.
	if (actual.fileHash == file.GetFileHash()) {
		return std::vector<PartVerdict>(file.GetPartCount(), PartVerdict::Good);
	}
	std::vector<PartVerdict> verdicts;
	for (unsigned part = 0; part < file.GetPartCount(); ++part) {
		const bool isThere = part < actual.partHashes.size();
		// Without a hash for this part the file hash takes its place, which fits JudgePart's rule
		// for a file of one part.
		verdicts.push_back(JudgePart(file, part, isThere ? actual.partHashes[part] : actual.fileHash));
	}
	return verdicts;
}

std::vector<CAICHHash> GetBlockHashes(CAICHHashTree& root, const ByteRange& part)
{
	std::vector<CAICHHash> hashes;
	for (uint64_t start = part.start; start <= part.end; start += ZQBLOCKSIZE) {
		// The end of a range belongs to it, hence the + 1; the last block is cut to what is left
		// of the part.
		const CAICHHashTree* block = root.FindHash(start, std::min(ZQBLOCKSIZE, part.end - start + 1));
		// An unknown block still gets an entry, or all later ones would move to a wrong index.
		hashes.push_back(block != nullptr && block->IsHashValid() ? block->GetHash() : CAICHHash());
	}
	return hashes;
}

std::vector<ByteRange> FindGoodBlocks(
    CAICHHashTree& root, const ByteRange& part, const std::vector<CAICHHash>& actual)
{
	const std::vector<CAICHHash> expected = GetBlockHashes(root, part);
	std::vector<ByteRange> good;
	for (std::size_t block = 0; block < std::min(expected.size(), actual.size()); ++block) {
		if (expected[block] == actual[block]) {
			const uint64_t start = part.start + block * ZQBLOCKSIZE;
			// The last good block ends with the part, even if a full block would reach further.
			good.push_back({start, std::min(start + ZQBLOCKSIZE - 1, part.end)});
		}
	}
	return good;
}
