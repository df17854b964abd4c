/*
 * Checks packets from building to unpacking: the headers for streams and datagrams, writing into a
 * payload of fixed size, and packing and unpacking within limits. PacketOf builds a packet from
 * bytes, and Received rebuilds it from header and payload alone, so that nothing else the sender's
 * object holds can help the receiving side.
 */
#include "data/Packet.h"

#include <random>

#include <gtest/gtest.h>

#include "data/MD4Hash.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "support/Asserts.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

constexpr uint32_t MAX_FROM_PEER = 50000;
constexpr uint32_t MAX_FROM_SERVER = 250000;

std::vector<uint8_t> Copy(std::span<const uint8_t> bytes)
{
	return {bytes.begin(), bytes.end()};
}

/// The packet as the other side gets it.
CPacket Received(CPacket packet)
{
	const std::vector<uint8_t> payload = Copy(packet.GetPayload());
	return CPacket(packet.GetHeader(), payload);
}

CPacket PacketOf(const std::vector<uint8_t>& payload, uint8_t protocol = OP_EDONKEYPROT)
{
	CMemFile file;
	file.WriteBytes(payload);
	return CPacket(file, protocol, 0x01);
}

/// Bytes that pack well, but not better than ten to one.
std::vector<uint8_t> PackableBytes()
{
	// The default seed gives the same bytes at each call, which a test relies on when it compares
	// an unpacked payload with a second call. Eight possible values carry 3 bits each, so the 3000
	// bytes hold about 1125 bytes of information.
	std::mt19937 random;
	std::vector<uint8_t> bytes(3000);
	for (uint8_t& byte : bytes) {
		byte = static_cast<uint8_t>(random() % 8);
	}
	return bytes;
}

} // namespace

TEST(Packet, HasAHeaderForStreamsAndOneForDatagrams)
{
	CPacket packet = PacketOf({0xAA, 0xBB, 0xCC});
	// The length field is little-endian and counts the opcode with the payload, 1 + 3 = 4. The
	// datagram header has no length.
	EXPECT_EQ(HexOf(packet.GetHeader()), "02 04 00 00 00 01");
	EXPECT_EQ(HexOf(packet.GetUDPHeader()), "02 01");
	EXPECT_EQ(HexOf(packet.GetPacket()), "02 04 00 00 00 01 AA BB CC");
	EXPECT_EQ(HexOf(Received(packet).GetPacket()), "02 04 00 00 00 01 AA BB CC");
	EXPECT_EQ(HexOf(packet.DetachPacket()), "02 04 00 00 00 01 AA BB CC");
	EXPECT_EQ(packet.GetPacketSize(), 0U);
	EXPECT_EQ(CPacket::GetMaxUDPDataSize(), 7582U);
}

TEST(Packet, IsFilledInPlaceAndNeverBeyondItsEnd)
{
	CPacket packet(0x01, 17, OP_EDONKEYPROT);
	packet.CopyHashToDataBuffer(CMD4Hash(FromHex("01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 10").data()));
	// Offset 13 is the last at which four bytes fit into 17. The value goes in little-endian and
	// replaces the last three bytes of the hash.
	packet.CopyUInt32ToDataBuffer(0x11121314, 13);
	packet.CopyUInt32ToDataBuffer(0xFFFFFFFF, 14);
	// The subtraction wraps to a huge offset, to which adding 4 would give a harmless looking 2. A
	// bounds check that adds offset and size would let it pass.
	packet.CopyUInt32ToDataBuffer(0xFFFFFFFF, std::size_t{2} - sizeof(uint32_t)); // for a payload of 2 bytes
	EXPECT_NE(TakeLastAssertion().find("Bad offset in CopyUInt32ToDataBuffer."), std::string::npos);
	// There is room for one byte at offset 16, but the copy is refused as a whole and the last
	// byte stays 11.
	packet.CopyToDataBuffer(16, FromHex("FF FF"));
	EXPECT_NE(TakeLastAssertion(), "");
	EXPECT_EQ(HexOf(packet.GetPayload()), "01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 14 13 12 11");
}

TEST(Packet, ALengthThatMakesNoSenseCountsAsNone)
{
	// The size is the length field less one for the opcode: 4 gives 3, and 0x7FFFFFEF gives
	// 2147483630. A length of 0 would wrap below zero and 0x80000000 is too large, so both give 0.
	for (const auto& [header, size] : std::vector<std::pair<const char*, uint32_t>>{
	         {"02 04 00 00 00 01", 3},
	         {"02 00 00 00 00 01", 0},
	         {"02 00 00 00 80 01", 0},
	         {"02 EF FF FF 7F 01", 2147483630},
	     }) {
		const std::vector<uint8_t> bytes = FromHex(header);
		EXPECT_EQ(CPacket::SizeFromHeader(std::span<const uint8_t, 6>(bytes)), size) << header;
	}
}

TEST(Packet, IsPackedWhenThatMakesItSmaller)
{
	for (const auto& [plain, packed] : std::vector<std::pair<uint8_t, uint8_t>>{
	         {OP_EDONKEYPROT, OP_PACKEDPROT}, {OP_KADEMLIAHEADER, OP_KADEMLIAPACKEDPROT}}) {
		CPacket packet = PacketOf(PackableBytes(), plain);
		packet.PackPacket();
		EXPECT_EQ(packet.GetProtocol(), packed);
		EXPECT_LT(packet.GetPacketSize(), 2000U);
		EXPECT_EQ(packet.GetPacket().size(), packet.GetPacketSize() + CPacket::HEADER_SIZE);
	}
	// Where packing gains nothing, the payload has to stay as it was.
	const std::vector<uint8_t> tooShort = FromHex("01 02 03");
	CPacket packet = PacketOf(tooShort);
	packet.PackPacket();
	EXPECT_NE(packet.GetProtocol(), OP_PACKEDPROT);
	EXPECT_EQ(Copy(packet.GetPayload()), tooShort);
}

TEST(Packet, IsUnpackedUpToTheAllowedSize)
{
	CPacket sent = PacketOf(PackableBytes());
	sent.PackPacket();
	CPacket packet = Received(sent);
	// One byte less than the payload needs is refused, and the packet stays packed, so that the
	// next call can still succeed.
	EXPECT_FALSE(packet.UnPackPacket(2999));
	EXPECT_EQ(packet.GetProtocol(), OP_PACKEDPROT);
	EXPECT_TRUE(packet.UnPackPacket(3000));
	EXPECT_EQ(packet.GetProtocol(), OP_PELDAPROT);
	EXPECT_EQ(Copy(packet.GetPayload()), PackableBytes());
}

TEST(Packet, OnlyAServerMaySendWhatSwellsMoreThanTenfold)
{
	// Equal bytes shrink to less than a tenth. The peer's call therefore fails although 20000 is
	// below its limit, while the second argument lifts the rule for servers.
	CPacket sent = PacketOf(std::vector<uint8_t>(20000));
	sent.PackPacket();
	CPacket packet = Received(sent);
	EXPECT_FALSE(packet.UnPackPacket(MAX_FROM_PEER));
	EXPECT_TRUE(packet.UnPackPacket(MAX_FROM_SERVER, true));
	EXPECT_EQ(packet.GetPacketSize(), 20000U);
}

TEST(Packet, DamagedOnesAreUnpackedOrRefused)
{
	CPacket sent = PacketOf(PackableBytes());
	sent.PackPacket();
	const auto header = sent.GetHeader();
	ForEachMutation({Copy(sent.GetPayload())},
	    [&](std::span<const uint8_t> input) {
		    CPacket packet(header, Copy(input));
		    const bool isUnpacked = packet.UnPackPacket(MAX_FROM_PEER);
		    // Some damaged input may still unpack; what counts is that the protocol agrees with
		    // the returned value.
		    EXPECT_EQ(packet.GetProtocol(), isUnpacked ? OP_PELDAPROT : OP_PACKEDPROT);
	    },
	    {.rounds = 1000});
}
