/*
 * Computes MD4 and SHA-1 hashes of bytes that are already in memory, and joins the MD4 hashes of
 * parts to that of a file.
 */
#include "daemon/files/FileHashing.h"

#include <algorithm>
#include <vector>

#include "daemon/files/AICHHashTree.h"
#include "data/MD4.h"
#include "data/PartSize.h"
#include "data/SHA.h"

void CreateHashFromInput(std::span<const uint8_t> bytes, CMD4Hash* output, CAICHHashTree* tree)
{
	if (output != nullptr) {
		*output = CalculateMD4(bytes);
	}
	if (tree != nullptr) {
		CSHA sha;
		for (std::size_t at = 0; at < bytes.size(); at += ZQBLOCKSIZE) {
			const auto block = bytes.subspan(at, std::min<std::size_t>(ZQBLOCKSIZE, bytes.size() - at));
			sha.Reset();
			sha.Add(block.data(), static_cast<uint32_t>(block.size()));
			tree->SetBlockHash(block.size(), at, sha);
		}
		// Joins the block hashes up to the node, so all blocks must be set before.
		tree->ReCalculateHash(sha, false);
	}
}

CMD4Hash CreateHashFromHashlist(std::span<const CMD4Hash> hashes)
{
	// An empty list gives the MD4 of no bytes, which serves as the hash of an empty last part.
	std::vector<uint8_t> bytes;
	for (const CMD4Hash& hash : hashes) {
		bytes.insert(bytes.end(), hash.GetHash(), hash.GetHash() + MD4HASH_LENGTH);
	}
	return CalculateMD4(bytes);
}
