#include <algorithm>

#include <gtest/gtest.h>

#include "daemon/net/PacketReader.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/ByteOrder.h"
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
	while (!stream.empty()) {
		const std::span room = reader.GetRoom();
		const std::size_t count = std::min({room.size(), stream.size(), pieceSize});
		std::ranges::copy(stream.first(count), room.begin());
		stream = stream.subspan(count);
		if (!reader.Add(count)) {
			return found + "bad";
		}
		if (const std::optional<CPacket> packet = reader.TakePacket()) {
			found += std::to_string(packet->GetPacketSize()) + ' ';
			EXPECT_TRUE(std::ranges::all_of(packet->GetPayload(), [](uint8_t byte) { return byte == 7; }));
		}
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
	for (const std::size_t pieceSize : {std::size_t{1}, std::size_t{5}, std::size_t{100'000}}) {
		EXPECT_EQ(ReadAll(MakeStream({0, 1, 0, 70'000, 3}), pieceSize), "0 1 0 70000 3 ");
	}
	EXPECT_EQ(ReadAll(MakeStream({CPacketReader::MAX_PAYLOAD})), "2000000 ");
}

TEST(PacketReader, RefusesImpossibleSizes)
{
	for (const uint32_t sizeField : {0U, 2'000'002U, 0xFFFFFFFFU}) {
		EXPECT_EQ(ReadAll(MakeHeader(sizeField)), "bad") << sizeField;
	}
}

TEST(PacketReader, TakesNoMemoryForBytesThatOnlyAHeaderPromises)
{
	Bytes stream = MakeStream({1'999'999});
	stream.resize(100);
	ForEachMutation({stream, MakeStream({3, 0, 60})},
	    [](std::span<const uint8_t> bytes) {
		    CPacketReader reader;
		    for (const uint8_t byte : bytes) {
			    reader.GetRoom()[0] = byte;
			    if (!reader.Add(1)) {
				    break;
			    }
			    (void)reader.TakePacket();
		    }
	    },
	    {.allocation = 150'000});
}
