/*
 * Inflates one zlib stream piece by piece, with m_stream keeping the state between calls and
 * m_unpacked limiting the output to the size of the block.
 */
#include "daemon/transfers/downloads/BlockUnpacker.h"

#include <zlib.h>

#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"

namespace {

[[noreturn]] void Refuse(int result, const char* message)
{
	throw CInvalidPacket(CFormat("error %i: %s") % result % (message == nullptr ? "" : message));
}

} // namespace

CBlockUnpacker::CBlockUnpacker(uint64_t size) : m_stream(std::make_unique<z_stream>()), m_size(size)
{
	// If this throws, the destructor doesn't run, but the unique_ptr still frees the stream.
	if (const int result = inflateInit(m_stream.get()); result != Z_OK) {
		Refuse(result, m_stream->msg);
	}
}

CBlockUnpacker::~CBlockUnpacker()
{
	inflateEnd(m_stream.get());
}

std::vector<uint8_t> CBlockUnpacker::Unpack(std::span<const uint8_t> piece)
{
	// Room for one byte too many shows when there is more.
	std::vector<uint8_t> bytes(m_size - m_unpacked + 1);
	m_stream->next_in = const_cast<uint8_t*>(piece.data()); // zlib only reads it
	m_stream->avail_in = static_cast<uInt>(piece.size());
	m_stream->next_out = bytes.data();
	m_stream->avail_out = static_cast<uInt>(bytes.size());
	const int result = inflate(m_stream.get(), Z_SYNC_FLUSH);
	// Z_BUF_ERROR, when zlib can't get any further, is refused like damaged data.
	if (result != Z_OK && result != Z_STREAM_END) {
		Refuse(result, m_stream->msg);
	}
	// With 60 of 100 bytes unpacked there is room for 41: 40 leave one free, 41 are too many.
	if (m_stream->avail_out == 0) {
		Refuse(result, "more bytes than the block has");
	}
	bytes.resize(bytes.size() - m_stream->avail_out);
	m_unpacked += bytes.size();
	return bytes;
}
