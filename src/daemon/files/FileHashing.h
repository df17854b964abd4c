#pragma once

#include <cstdint>
#include <span>

#include "data/MD4Hash.h"

class CAICHHashTree;

// The hashes by which a file is known: MD4 for each part of 9,728,000 bytes and over all of them, and the
// tree of SHA-1 hashes over its blocks. Any thread.

/// Hashes one part.
/// @param output gets the MD4 hash; may be null
/// @param tree the node that covers just these bytes, for the SHA-1 hashes; may be null
void CreateHashFromInput(std::span<const uint8_t> bytes, CMD4Hash* output, CAICHHashTree* tree);

/// The hash of a file from those of its parts.
[[nodiscard]] CMD4Hash CreateHashFromHashlist(std::span<const CMD4Hash> hashes);
