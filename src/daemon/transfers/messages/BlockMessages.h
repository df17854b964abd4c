#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "data/GapList.h"
#include "data/MD4Hash.h"
#include "data/Packet.h"

class CMemFile;

/// Blocks of one file, none of them empty. What a peer asks for may still lie behind the end of the file.
struct BlockRequest {
	static constexpr std::size_t MAX_CLASSIC_BLOCKS = 3;
	static constexpr std::size_t MAX_BLOCKS = 32;

	CMD4Hash file;
	std::vector<ByteRange> blocks;
};

/// In the classic form, with three blocks. Those that make no sense are left out.
[[nodiscard]] BlockRequest ReadBlockRequest(CMemFile& in);
/// In the form of those who understand tags. Throws CInvalidPacket for a block that makes no sense.
[[nodiscard]] BlockRequest ReadTaggedBlockRequest(CMemFile& in);
/// @param isForLargeFiles the peer takes files above 4 GB
[[nodiscard]] CPacket WriteBlockRequest(const BlockRequest& request, bool isForLargeFiles);
[[nodiscard]] CPacket WriteTaggedBlockRequest(const BlockRequest& request);

/// File data as it is.
struct PlainData {
	CMD4Hash file;
	uint64_t start = 0;
	std::span<const uint8_t> bytes;
};

/// A piece of a block that travels compressed. All pieces together are one zlib stream.
struct PackedData {
	CMD4Hash file;
	uint64_t blockStart = 0;
	uint32_t packedSize = 0; ///< of the whole block
	std::span<const uint8_t> bytes;
};

/// The bytes stay where they are, in the payload. Both throw CInvalidPacket when there are none, or not as
/// many as announced.
[[nodiscard]] PlainData ReadPlainData(CMemFile& in);
[[nodiscard]] PackedData ReadPackedData(CMemFile& in);
/// @param isFromPartFile the file isn't complete yet: for the statistics
[[nodiscard]] CPacket WritePlainData(const PlainData& data, bool isFromPartFile);
[[nodiscard]] CPacket WritePackedData(const PackedData& data, bool isFromPartFile);
