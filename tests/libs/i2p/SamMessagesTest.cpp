/*
 * Checks the text exchanged with the SAM bridge in both directions, and what of it is shown in the
 * log. Commands are compared byte by byte, since a stray newline would end one and start another.
 * Replies go through ParseSamReply, whose result is asked for single values or for the size of the
 * payload that follows. Damaged lines then run through the parser, the log filter and the address
 * reader together.
 */
#include <gtest/gtest.h>

#include "libs/i2p/I2PAddress.h"
#include "libs/i2p/SamCommands.h"
#include "libs/i2p/SamLogger.h"
#include "libs/i2p/SamReplyParser.h"
#include "support/Mutate.h"

using namespace sam_command;

TEST(SamCommands, AreTheBytesThatTheBridgeExpects)
{
	// Options are sorted by name and each has a space in front. CreateSession puts a space before
	// them as well, hence the two after "None" in the expected command.
	const wxString options = RenderOptions({{"outbound.length", "3"}, {"inbound.length", "2"}}) + ' ';
	// The payload of the datagram contains a newline and a byte above 127. Both count in SIZE=3
	// and go out unchanged.
	for (const auto& [command, bytes] : std::vector<std::pair<std::string, std::string>>{
	         {Hello(), "HELLO VERSION MIN=3.0 MAX=3.0\n"},
	         {GenerateDestination(), "DEST GENERATE\n"},
	         {CreateSession(Style::Stream, "key", "id", options),
	             "SESSION CREATE STYLE=STREAM DESTINATION=key ID=id i2cp.messageReliability=None "
	             " inbound.length=2 outbound.length=3 \n"},
	         {CreateSession(Style::Datagram, "key", "id", ""),
	             "SESSION CREATE STYLE=DATAGRAM DESTINATION=key ID=id i2cp.messageReliability=None \n"},
	         {ConnectStream("id", "peer"), "STREAM CONNECT ID=id DESTINATION=peer\n"},
	         {AcceptStream("id"), "STREAM ACCEPT ID=id\n"},
	         {ForwardStream("id", 80), "STREAM FORWARD ID=id PORT=80\n"},
	         {LookUpName("ME").value_or(""), "NAMING LOOKUP NAME=ME\n"},
	         {LookUpName("my-server2.i2p").value_or(""), "NAMING LOOKUP NAME=my-server2.i2p\n"},
	         {SendDatagram("peer", {{'a', '\n', 0x80}}), "DATAGRAM SEND DESTINATION=peer SIZE=3\na\n\x80"},
	     }) {
		EXPECT_EQ(command, bytes);
	}
}

TEST(SamCommands, NoValueStartsACommandOfItsOwn)
{
	// A newline, a space, a quote or a letter beyond ASCII makes the whole name invalid; it isn't
	// repaired.
	for (const char* name : {"a\nDEST GENERATE", "a\n", "a SILENT=true", "a\"b", "\xC3\xA9.i2p"}) {
		EXPECT_EQ(LookUpName(wxString::FromUTF8(name)), std::nullopt) << name;
	}
	// RenderOptions drops the quotes inside the value before it puts its own around it, but leaves
	// the newline. That becomes an underscore in CreateSession, so the only newline left is the
	// one that ends the command.
	const wxString options = RenderOptions({{"inbound.nickname", "my \"new\"\nname_TCP"}});
	EXPECT_EQ(options, " inbound.nickname=\"my new\nname_TCP\"");
	EXPECT_EQ(CreateSession(Style::Stream, "k", "i", options),
	    "SESSION CREATE STYLE=STREAM DESTINATION=k ID=i i2cp.messageReliability=None "
	    " inbound.nickname=\"my new_name_TCP\"\n");
}

TEST(SamCommands, WhoKnowsADestinationDoesntKnowTheIdOfItsSession)
{
	// wxString takes the character first and then the count, the reverse of std::string. The
	// secret follows the public destination, and the id has to depend on it.
	const wxString destination('A', CI2PAddress::TEXT_SIZE);
	EXPECT_EQ(MakeSessionId(destination + "secret"), MakeSessionId(destination + "secret"));
	EXPECT_NE(MakeSessionId(destination + "secret"), MakeSessionId(destination + "another"));
}

TEST(SamReplyParser, CutsALineIntoWordsAndValues)
{
	// Blanks and tabs in a row separate like one. A value starts after the first equals sign, so A
	// is "b=c=", while signs before a name are skipped. The last RESULT wins, and MESSAGE takes
	// the rest of the line, so "A=9" doesn't replace A.
	const SamReply reply =
	    ParseSamReply("STREAM \t STATUS  RESULT=OK A=b=c= FLAG ==X=1 RESULT=TWICE MESSAGE=to the  end A=9");
	EXPECT_TRUE(reply.Is("STREAM", "STATUS"));
	EXPECT_EQ(reply.Get("A"), "b=c=");
	EXPECT_EQ(reply.Get("FLAG"), "");
	EXPECT_EQ(reply.Get("X"), "1");
	EXPECT_EQ(reply.Get("RESULT"), "TWICE");
	EXPECT_EQ(reply.Get("MESSAGE"), "to the  end A=9");
	EXPECT_EQ(ParseSamReply("A B MESSAGE=last").Get("MESSAGE"), "last ");
	EXPECT_EQ(ParseSamReply(" \t ").first, "");
}

TEST(SamReplyParser, KnowsHowManyBytesFollow)
{
	// Without SIZE nothing follows, but a SIZE that can't be used gives no result instead of 0.
	// 4294967297 is 2^32 + 1 and would become 1 if it were cut to 32 bits.
	for (const auto& [line, size] : std::vector<std::pair<const char*, std::optional<uint32_t>>>{
	         {"DATAGRAM RECEIVED", 0},
	         {"DATAGRAM RECEIVED SIZE=65535", 65535},
	         {"DATAGRAM RECEIVED SIZE=65536", std::nullopt},
	         {"DATAGRAM RECEIVED SIZE=4294967297", std::nullopt},
	         {"DATAGRAM RECEIVED SIZE=-1", std::nullopt},
	         {"DATAGRAM RECEIVED SIZE=", std::nullopt},
	     }) {
		EXPECT_EQ(GetPayloadSize(ParseSamReply(line)), size) << line;
	}
}

TEST(SamReplyParser, LivesThroughDamagedLines)
{
	const std::string destination(CI2PAddress::TEXT_SIZE, 'B');
	ForEachMutation({BytesOf("DATAGRAM RECEIVED DESTINATION=" + destination + " SIZE=31"),
	                    BytesOf("SESSION STATUS RESULT=I2P_ERROR DESTINATION=a MESSAGE=no tunnels"),
	                    BytesOf("DEST REPLY PUB=a PRIV=b")},
	    [](std::span<const uint8_t> input) {
		    const SamReply reply = ParseSamReply(TextOf(input));
		    EXPECT_LE(GetPayloadSize(reply).value_or(0), 65535U);
		    // The three dots can be longer than the value they replace, for instance an empty one.
		    // Six more characters are room for two such values.
		    EXPECT_LE(HidePrivateKeys(reply.line).size(), input.size() + 6);
		    (void)CI2PAddress::FromDestinationText(reply.Get("DESTINATION"));
	    });
}

TEST(SamLogger, PrivateKeysStayOutOfTheLog)
{
	// DESTINATION is a private key in session lines and is hidden there, but in STREAM CONNECT it
	// is the public address of the peer and stays.
	for (const auto& [line, shown] : std::vector<std::pair<const char*, const char*>>{
	         {"SESSION CREATE STYLE=STREAM DESTINATION=secret ID=a\n",
	             "SESSION CREATE STYLE=STREAM DESTINATION=... ID=a\n"},
	         {"SESSION STATUS RESULT=OK DESTINATION=secret", "SESSION STATUS RESULT=OK DESTINATION=..."},
	         {"DEST REPLY PUB=public PRIV=secret", "DEST REPLY PUB=public PRIV=..."},
	         {"STREAM CONNECT ID=a DESTINATION=peer\n", "STREAM CONNECT ID=a DESTINATION=peer\n"},
	     }) {
		EXPECT_EQ(HidePrivateKeys(line), shown);
	}
}
