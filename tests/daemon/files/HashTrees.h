#pragma once

#include <algorithm>

#include "daemon/files/AICHHashTree.h"
#include "data/PartSize.h"
#include "data/SHA.h"

/// A whole tree for a file that needn't exist: each block has a hash of its own.
inline CAICHHashTree MakeTree(uint64_t fileSize, uint8_t seed = 0)
{
	CAICHHashTree root(fileSize);
	CSHA sha;
	for (uint64_t part = 0; part < fileSize; part += PARTSIZE) {
		const uint64_t partEnd = std::min(part + PARTSIZE, fileSize);
		for (uint64_t block = part; block < partEnd; block += ZQBLOCKSIZE) {
			sha.Reset();
			sha.Add(&block, sizeof(block));
			sha.Add(&fileSize, sizeof(fileSize));
			sha.Add(&seed, sizeof(seed));
			root.SetBlockHash(std::min(ZQBLOCKSIZE, partEnd - block), block, sha);
		}
	}
	root.ReCalculateHash(sha, false);
	return root;
}
