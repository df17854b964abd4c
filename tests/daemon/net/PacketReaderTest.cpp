/*
 * Cuts streams of bytes into packets and checks sizes, contents and refusals. A header has six
 * bytes: the protocol, a little-endian size and the opcode, and the size counts the opcode as well
 * as the payload. MakeStream builds such streams and ReadAll feeds them to a single reader in
 * pieces.
 */
#include <algorithm>

#include <gtest/gtest.h>

#include "daemon/net/PacketReader.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Exceptions.h"
#include "support/Asserts.h"
#include "support/Mutate.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes MakeHeader(uint32_t sizeField)
{
	Bytes header{OP_EDONKEYPROT, 0, 0, 0, 0, 42};
	StoreLittleEndian(&header[1], sizeField);
	return header;
}

/// The payload sizes of the packets, and "bad" when a header was refused.
std::string ReadAll(std::span<const uint8_t> stream, std::size_t pieceSize = SIZE_MAX)
{
	CPacketReader reader;
	std::string found;
	try {
		while (!stream.empty()) {
			std::span<const uint8_t> piece = stream.first(std::min(stream.size(), pieceSize));
			stream = stream.subspan(piece.size());
			// Take removes what it has used from the front of the piece. A packet without payload
			// must come out with the last byte of its header, since an empty piece ends the loop.
			while (!piece.empty()) {
				if (const std::optional<CPacket> packet = reader.Take(piece)) {
					found += std::to_string(packet->GetPacketSize()) + ' ';
					EXPECT_EQ(std::ranges::count(packet->GetPayload(), 7), packet->GetPacketSize());
				}
			}
		}
	} catch (const CInvalidPacket&) {
		found += "bad";
	}
	return found;
}

Bytes MakeStream(const std::vector<uint32_t>& payloads)
{
	Bytes stream;
	for (const uint32_t size : payloads) {
		const Bytes header = MakeHeader(size + 1);
		stream.insert(stream.end(), header.begin(), header.end());
		stream.resize(stream.size() + size, 7);
	}
	return stream;
}

} // namespace

TEST(PacketReader, CutsAStreamIntoItsPackets)
{
	// Pieces of 1 and 5 bytes split every header; 100,000 is more than the whole stream.
	for (const std::size_t pieceSize : {std::size_t{1}, std::size_t{5}, std::size_t{100'000}}) {
		EXPECT_EQ(ReadAll(MakeStream({0, 1, 0, 70'000, 3}), pieceSize), "0 1 0 70000 3 ");
	}
	EXPECT_EQ(ReadAll(MakeStream({CPacketReader::MAX_PAYLOAD})), "2000000 ");
}

TEST(PacketReader, RefusesImpossibleSizes)
{
	// A size of 0 leaves no room for the opcode, and 2,000,002 is one more than the largest
	// payload with its opcode.
	for (const uint32_t sizeField : {0U, 2'000'002U, 0xFFFFFFFFU}) {
		EXPECT_EQ(ReadAll(MakeHeader(sizeField)), "bad") << sizeField;
		EXPECT_EQ(TakeLastAssertion(), ""); // it is the sender's mistake, not ours
	}
}

TEST(PacketReader, TakesNoMemoryForBytesThatOnlyAHeaderPromises)
{
	Bytes stream = MakeStream({1'999'999});
	stream.resize(100);
	ForEachMutation({stream, MakeStream({3, 0, 60})},
	    [](std::span<const uint8_t> bytes) {
		    CPacketReader reader;
		    try {
			    while (!bytes.empty()) {
				    (void)reader.Take(bytes);
			    }
		    } catch (const CInvalidPacket&) {
		    }
	    },
	    {.allocation = 10'000});
}
