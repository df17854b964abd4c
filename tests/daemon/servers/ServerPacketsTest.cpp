/*
 * Checks both directions of the server protocol: packets built for servers are compared with
 * expected bytes, and handmade payloads go through the functions that read answers. Helpers
 * serialise addresses, tags and search records, Joined puts the pieces together, and Read hands
 * them to a reader as a CMemFile. Short forms from older servers stand beside complete ones: a
 * reader must accept the former, yet refuse payloads that end inside a required field.
 */
#include "daemon/servers/ServerPackets.h"

#include <algorithm>
#include <functional>

#include <gtest/gtest.h>

#include "TestServers.h"
#include "daemon/servers/ServerDatagrams.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "data/TagList.h"
#include "libs/common/Exceptions.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

std::vector<uint8_t> Joined(std::initializer_list<std::vector<uint8_t>> pieces)
{
	std::vector<uint8_t> bytes;
	for (const std::vector<uint8_t>& piece : pieces) {
		bytes.insert(bytes.end(), piece.begin(), piece.end());
	}
	return bytes;
}

std::vector<uint8_t> Address(uint8_t number)
{
	return Payload([&](CMemFile& out) { out.WriteAddress(Destination(number)); });
}

std::vector<uint8_t> Tags()
{
	return Payload([](CMemFile& out) {
		out.WriteUInt32(3);
		out.WriteTag(CTagString(ST_SERVERNAME, "name"));
		out.WriteTag(CTagInt64(ST_FILES, 1));
		// Version 17.2: the major number takes the upper 16 bits.
		out.WriteTag(CTagInt64(ST_VERSION, 17 << 16 | 2));
	});
}

std::vector<uint8_t> Record(const wxString& name)
{
	return Payload([&](CMemFile& out) {
		out.WriteHash(CMD4Hash());
		out.WriteAddress(Destination(1));
		out.WriteTagList({CTagString(TAG_FILENAME, name), CTagInt64(TAG_FILESIZE, 5)});
	});
}

template <typename Value>
Value Read(Value (*read)(CMemFile&), const std::vector<uint8_t>& payload)
{
	CMemFile file(payload);
	return read(file);
}

const std::vector<uint8_t> HASH(16, 0x2A);

} // namespace

TEST(ServerPackets, TheLoginNamesUsAndWhatWeUnderstand)
{
	struct Case {
		ObfuscationOptions obfuscation;
		std::string flags;
	};
	// An option counts only if those before it are set: with the first one off, the second and
	// third add nothing to 1D01. Turning them on in order gives 1D03, 1D07 and 1D0F.
	for (const Case& c : std::vector<Case>{{{false, true, true}, "1D01"}, {{true, false, true}, "1D03"},
	         {{true, true, false}, "1D07"}, {{true, true, true}, "1D0F"}}) {
		const std::string expected =
		    HexOf(FromHex("04 94 10 01000000 6E69636B 89 11 01000000 3C 88 12 01000000 " + c.flags +
		                  " 83 15 01000000 800C0407"));
		const CPacket packet = MakeLoginRequest({CMD4Hash(), Destination(7), "nick", c.obfuscation});
		EXPECT_EQ(packet.GetOpCode(), OP_LOGINREQUEST);
		EXPECT_EQ(packet.GetPayload()[16], 7);
		// Skips the 16 bytes of the hash and the 387 of the destination, which begins at index 16.
		EXPECT_EQ(HexOf(packet.GetPayload().subspan(403)), expected);
	}
}

TEST(ServerPackets, OldServersAnswerALoginInFewerWords)
{
	const std::vector<uint8_t> id = FromHex("07000000");
	const std::vector<uint8_t> flags = FromHex("11040000");
	const std::vector<uint8_t> port = FromHex("39300100");
	struct Case {
		std::vector<uint8_t> payload;
		uint32_t flags;
		CI2PAddress server;
		uint16_t port;
	};
	// The cases grow field by field, and whatever is absent must read as zero or empty. In the
	// last one 39 30 is 0x3039, low byte first, which is 12345.
	for (const Case& c : std::vector<Case>{
	         {id, 0, {}, 0},
	         {Joined({id, flags}), 0x411, {}, 0},
	         {Joined({id, flags, Address(3)}), 0x411, Destination(3), 0},
	         {Joined({id, flags, Address(3), Address(4), port}), 0x411, Destination(3), 12345},
	     }) {
		const LoginAnswer answer = Read(ReadLoginAnswer, c.payload);
		EXPECT_EQ(answer.clientId, 7U);
		EXPECT_EQ(answer.tcpFlags, c.flags);
		EXPECT_EQ(answer.serverDest, c.server);
		EXPECT_EQ(answer.obfuscationPortTCP, c.port);
	}
	EXPECT_THROW(Read(ReadLoginAnswer, {1, 2, 3}), CInvalidPacket);
	EXPECT_THROW(Read(ReadServerCounts, FromHex("01020304050607")), CInvalidPacket);
}

TEST(ServerPackets, AMessageBecomesLines)
{
	const auto linesOf = [](std::string_view text) { return ReadServerMessage(BytesOf(text)); };
	// The two leading bytes are skipped. Both CR and LF end a line, empty lines vanish, and E9,
	// which is no valid UTF-8 by itself, is read as Latin-1.
	EXPECT_EQ(linesOf("__a\r\n\nb\xC3\xA9\r\xE9"),
	    (std::vector<wxString>{"a", wxString::FromUTF8("b\xC3\xA9"), wxString::FromUTF8("\xC3\xA9")}));
	EXPECT_EQ(linesOf(std::string_view("__a\0b", 5)), std::vector<wxString>{"a"});
	EXPECT_EQ(linesOf("__\x1B[2Ja"), std::vector<wxString>{" [2Ja"}) << "not for the terminal";
	EXPECT_EQ(linesOf("__" + std::string(1600, 'x')),
	    (std::vector<wxString>{wxString('x', 1000), wxString('x', 600)}))
	    << "a destination or a link stays whole";
	EXPECT_TRUE(linesOf("_").empty());
	EXPECT_EQ(FindDynIP("hello [zqDynIP: host.i2p ] there"), "host.i2p");
	EXPECT_EQ(FindDynIP("] [zqDynIP: host.i2p]"), "");
	EXPECT_EQ(FindDynIP("[zqDynIP: ]"), "");
}

TEST(ServerMessages, TheNewestAreKept)
{
	const CapturedLog log;
	CServerMessages messages;
	messages.AddLine("welcome");
	EXPECT_EQ(messages.GetText(), "welcome\n");
	// With its line end this line alone exceeds the limit, so it is dropped as a whole, not cut,
	// when the next one arrives.
	messages.AddLine(wxString('x', CServerMessages::LIMIT));
	messages.AddLine("good bye");
	EXPECT_EQ(messages.GetText(), "good bye\n");
}

TEST(ServerPackets, AServerDescribesItself)
{
	CMemFile payload(Joined({HASH, FromHex("01020304 0506"), Tags()}));
	const ServerDescription ident = ReadServerIdent(payload, true);
	EXPECT_TRUE(ident.isFarm);
	EXPECT_EQ(ident.name, wxString("name"));
	EXPECT_EQ(ident.version, wxString("17.2"));
	EXPECT_FALSE(ident.description);
}

TEST(ServerPackets, SourcesMayComeWithTheirUserHash)
{
	CMemFile plain(Joined({HASH, {2}, Address(1), Address(2)}));
	EXPECT_EQ(ReadFoundSources(plain, false).sources[1].dest, Destination(2));
	// Bit 0x80 of the options says that a user hash follows: 83 brings one, while 03 ends its
	// source at once.
	CMemFile extended(Joined({HASH, {2}, Address(1), {0x83}, HASH, Address(2), {0x03}}));
	const std::vector<NamedSource> sources = ReadFoundSources(extended, true).sources;
	EXPECT_EQ(sources[0].userHash, CMD4Hash(HASH.data()));
	EXPECT_EQ(sources[1].connectOptions, 3);
	EXPECT_TRUE(sources[1].userHash.IsEmpty());
}

TEST(ServerDatagrams, OldServersTellOnlyTheBeginningOfTheirStatus)
{
	std::vector<uint8_t> payload(40);
	std::ranges::generate(payload, [number = uint8_t{0}]() mutable { return number++; });
	// The bytes count up from 0, so a value shows its offset: 0x2120 was read from bytes 32 and
	// 33, low byte first.
	const ServerStatus whole = Read(ReadServerStatus, payload);
	EXPECT_EQ(whole.challenge, 0x03020100U);
	EXPECT_EQ(whole.obfuscationPortUDP, 0x2120);
	EXPECT_EQ(whole.serverKeyUDP, 0x27262524U);
	// Twelve bytes hold three 32-bit numbers, the least that is accepted; fields beyond them read
	// as 0.
	payload.resize(12);
	const ServerStatus old = Read(ReadServerStatus, payload);
	EXPECT_EQ(old.files, 0x0B0A0908U);
	EXPECT_EQ(old.maxUsers, 0U);
	payload.resize(11);
	EXPECT_THROW(Read(ReadServerStatus, payload), CInvalidPacket);
}

TEST(ServerDatagrams, ADescriptionComesInOneOfTwoForms)
{
	// Both calls pass the same flag, so the form must be told from the bytes. The plain one has
	// two strings with 16-bit lengths, the description before the name.
	CMemFile tagged(Joined({FromHex("FFF03412"), Tags()}));
	const DescriptionAnswer answer = ReadDescriptionAnswer(tagged, false);
	EXPECT_EQ(answer.challenge, 0x1234F0FFU);
	EXPECT_EQ(answer.description.name, wxString("name"));
	CMemFile plain(FromHex("0100 58 0200 5959"));
	const DescriptionAnswer old = ReadDescriptionAnswer(plain, false);
	EXPECT_FALSE(old.challenge);
	EXPECT_EQ(old.description.description, wxString("X"));
	EXPECT_EQ(old.description.name, wxString("YY"));
}

TEST(ServerDatagrams, OneCarriesSeveralAnswers)
{
	const auto count = [](const std::vector<uint8_t>& payload) {
		return Read(ReadSearchRecords, payload).size();
	};
	// The bytes 02 99 announce another record. A lone 02, other bytes or a damaged later record
	// end the list but keep what was read before; damage in the first record throws.
	EXPECT_EQ(count(Joined({Record("a"), {0x02, 0x99}, Record("b"), {0x02}})), 2U);
	EXPECT_EQ(count(Joined({Record("a"), {0x02, 0x98}, Record("b")})), 1U);
	EXPECT_EQ(count(Joined({Record("a"), {0x02, 0x99}, {1, 2, 3}})), 1U);
	EXPECT_THROW(count({1, 2, 3}), CEOFException);
	EXPECT_EQ(Read(ReadSourcesOfFiles, Joined({HASH, {1}, Address(1), {0x02, 0x9B}, HASH, {0}})).size(), 2U);
}

TEST(ServerDatagrams, AHiddenPingNeverLooksLikeAPlainPacket)
{
	// A first byte drawn freely from 256 values would hit the protocol byte about 12 times in 3000
	// rounds, so the loop would hardly miss it.
	for (int i = 0; i < 3000; ++i) {
		const std::vector<uint8_t> ping = MakeHiddenPing();
		ASSERT_NE(ping[0], OP_EDONKEYPROT);
		ASSERT_TRUE(ping.size() >= 4 && ping.size() < 20);
		ASSERT_EQ(PacketOf(ping).GetPacketSize(), ping.size() - 2);
	}
}

TEST(ServerPackets, DamagedLoginAnswersAndListsDoNoHarm)
{
	const auto readAll = [](const std::vector<uint8_t>& sample, const std::function<void(CMemFile&)>& read) {
		ForEachMutation({sample},
		    [&](std::span<const uint8_t> input) {
			    CMemFile in(input);
			    // Damaged input may be refused with these two kinds of exception or be read as
			    // something odd; other exceptions are not caught here.
			    try {
				    read(in);
			    } catch (const CInvalidPacket&) {
			    } catch (const CSafeIOException&) {
			    }
		    },
		    {.rounds = 10'000});
	};
	readAll(Joined({FromHex("0700000011040000"), Address(3), Address(4), FromHex("39300100")}),
	    [](CMemFile& in) { (void)ReadLoginAnswer(in); });
	readAll(Joined({{2}, Address(3), Address(4)}), [](CMemFile& in) { (void)ReadServerAddresses(in); });
}
