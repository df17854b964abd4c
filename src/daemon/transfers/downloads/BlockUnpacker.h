#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

struct z_stream_s;

/// Unpacks one block that a source sends compressed, in as many pieces as he likes.
class CBlockUnpacker {
public:
	/// @param size of the unpacked block
	explicit CBlockUnpacker(uint64_t size);
	~CBlockUnpacker();
	CBlockUnpacker(const CBlockUnpacker&) = delete;
	CBlockUnpacker& operator=(const CBlockUnpacker&) = delete;

	/// The bytes that this piece adds to the block. Throws CInvalidPacket when they make no sense or would be
	/// too many; nothing of the block is of use then.
	[[nodiscard]] std::vector<uint8_t> Unpack(std::span<const uint8_t> piece);

private:
	std::unique_ptr<z_stream_s> m_stream;
	uint64_t m_size;
	uint64_t m_unpacked = 0;
};
