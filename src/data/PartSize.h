#pragma once

#include <cstdint>

/// One part of a file: the unit of the MD4 part hashes and of downloads.
inline constexpr uint64_t PARTSIZE = 9'728'000;
/// One block of a part, proven by a hash of its own. A full part has 53, the last one shorter.
inline constexpr uint64_t ZQBLOCKSIZE = 184'320;
/// Larger files name the blocks of their hash tree with 32 bits instead of 16.
inline constexpr uint64_t OLD_MAX_FILE_SIZE = 4'290'048'000;
/// No file above this size is hashed, shared or downloaded.
inline constexpr uint64_t MAX_FILE_SIZE = uint64_t{1} << 38;

[[nodiscard]] constexpr uint64_t CountParts(uint64_t fileSize)
{
	return (fileSize + PARTSIZE - 1) / PARTSIZE;
}

/// Each part begins with a new block.
[[nodiscard]] constexpr uint64_t CountBlocks(uint64_t fileSize)
{
	constexpr uint64_t BLOCKS_OF_PART = (PARTSIZE + ZQBLOCKSIZE - 1) / ZQBLOCKSIZE;
	return fileSize / PARTSIZE * BLOCKS_OF_PART + (fileSize % PARTSIZE + ZQBLOCKSIZE - 1) / ZQBLOCKSIZE;
}
