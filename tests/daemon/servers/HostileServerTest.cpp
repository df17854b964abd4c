/*
 * Feeds the server sockets with damaged, unasked, repeated and oversized packets, calling their
 * handlers directly instead of sending over a network. Well-formed samples are mutated many times,
 * and afterwards the tests look for effects that must not be there: search results, changed names,
 * sources from strangers, long log lines. Other tests bound the log lines and the time that a
 * server can cost.
 */
#include <gtest/gtest.h>

#include "TestServers.h"
#include "daemon/net/Accounts.h"
#include "daemon/servers/ServerSocket.h"
#include "libs/common/Exceptions.h"
#include "libs/platform/Clock.h"
#include "support/Mutate.h"

namespace {

// Makes these members of the stream socket callable from the tests, which act as the network.
struct TestStream : CServerSocket {
	using CServerSocket::CServerSocket;
	using CServerSocket::GetPauseBefore;
	using CServerSocket::PacketReceived;
};

struct TestDatagrams : CServerUDPSocket {
	using CServerUDPSocket::CServerUDPSocket;
	using CServerUDPSocket::OnPacketReceived;
};

// One found file. It serves both transports: the stream packet puts a count before it, the
// datagram does not.
void WriteRecord(CMemFile& out)
{
	out.WriteHash(CMD4Hash());
	out.WriteAddress(Destination(1));
	out.WriteTagList({CTagString(TAG_FILENAME, "name"), CTagInt64(TAG_FILESIZE, 5)});
}

// The 1 is the number of sources, and one address follows it. Mutations can make the two disagree.
void WriteSources(CMemFile& out)
{
	out.WriteHash(CMD4Hash());
	out.WriteUInt8(1);
	out.WriteAddress(Destination(1));
}

} // namespace

TEST(HostileServer, MaySayAnythingOnItsStream)
{
	TestServers test;
	const CServer& server = test.Add(Destination(1));
	// The stream belongs to the second server, while the checks at the end look at the first. What
	// one server says of itself must not rename another.
	const auto stream = MakeSocket<TestStream>(test.servers, test.Add(Destination(2)).shared_from_this());
	const std::vector<std::pair<uint8_t, std::vector<uint8_t>>> samples{
	    {OP_SEARCHRESULT, Payload([](CMemFile& out) { out.WriteUInt32(1), WriteRecord(out); })},
	    {OP_SERVERSTATUS, std::vector<uint8_t>(8, 1)},
	    {OP_CALLBACKREQUESTED,
	        Payload([](CMemFile& out) { out.WriteAddress(Destination(1)), out.WriteUInt16(1); })},
	    {OP_SERVERMESSAGE, BytesOf("__ERROR\rWARNING\nserver version 17.15\n[zqDynIP: a]\nb")},
	    {OP_SERVERIDENT, Payload([](CMemFile& out) {
		     // These 22 bytes come before the number of tags, which is 1 here.
		     out.WriteBytes(std::vector<uint8_t>(22, 0x2A));
		     out.WriteUInt32(1);
		     out.WriteTag(CTagString(ST_SERVERNAME, "name"));
	     })},
	    {OP_FOUNDSOURCES, Payload(WriteSources)},
	    {OP_FOUNDSOURCES_OBFUSCATED, Payload(WriteSources)},
	    {0x99, {1, 2, 3}},
	};
	for (const auto& [opcode, sample] : samples) {
		ForEachMutation({sample},
		    [&](std::span<const uint8_t> input) {
			    // The packet gets the length of the mutated input, so a shortened sample arrives
			    // as a complete but too short payload.
			    CPacket packet(opcode, static_cast<uint32_t>(input.size()), OP_EDONKEYPROT);
			    packet.CopyToDataBuffer(0, input);
			    try {
				    // The handler may reject input with an exception of this family. Any other
				    // kind is not caught here.
				    stream->PacketReceived(packet);
			    } catch (const CVarkException&) { // ends the connection
			    }
		    },
		    {.rounds = 10'000, .allocation = 16 << 20});
	}
	EXPECT_EQ(server.GetListName(), "server");
	EXPECT_TRUE(test.servers.searchlist->results.GetSearchResults(0).empty()) << "nobody asked";
}

TEST(HostileServer, MaySendAnyDatagramAndSoMayStrangers)
{
	TestServers test;
	CServer& server = test.Add(Destination(1));
	TestDatagrams socket(test.servers);
	// Puts protocol and opcode before the content, so the mutations reach these two bytes as well.
	const auto sample = [](uint8_t opcode, const std::function<void(CMemFile&)>& write) {
		return Payload(
		    [&](CMemFile& out) { out.WriteUInt8(OP_EDONKEYPROT), out.WriteUInt8(opcode), write(out); });
	};
	const std::vector<std::vector<uint8_t>> samples{
	    sample(OP_GLOBSEARCHRES, WriteRecord),
	    sample(OP_GLOBFOUNDSOURCES, WriteSources),
	    sample(OP_GLOBSERVSTATRES, [](CMemFile& out) { out.WriteBytes(std::vector<uint8_t>(40, 1)); }),
	    sample(OP_SERVER_DESC_RES, [](CMemFile& out) { out.WriteString("text"), out.WriteString("name"); }),
	};
	for (const std::vector<uint8_t>& each : samples) {
		ForEachMutation({each},
		    [&](std::span<const uint8_t> input) {
			    if (input.size() < CPacket::UDP_HEADER_SIZE) {
				    return; // the socket drops it
			    }
			    // Destination 1 is in the server list and 2 is not, so each input is tried as
			    // coming from a server and from a stranger.
			    for (const uint8_t sender : std::initializer_list<uint8_t>{1, 2}) {
				    // Four bytes of 1 read as this number in either byte order, so it matches the
				    // status sample, which is filled with ones. It is set anew each time, in case
				    // an earlier datagram has changed it.
				    server.questions.pingChallenge = 0x01010101;
				    std::vector<uint8_t> datagram(input.begin(), input.end());
				    socket.OnPacketReceived(Destination(sender), datagram);
			    }
		    },
		    {.rounds = 10'000});
	}
	EXPECT_TRUE(test.servers.searchlist->results.GetSearchResults(0).empty());

	// Mutated datagrams may have added sources already, so only the difference counts.
	const std::size_t before = test.user.sources;
	std::vector<uint8_t> datagram = samples[1];
	socket.OnPacketReceived(Destination(2), datagram);
	EXPECT_EQ(test.user.sources, before) << "only servers know sources";
	socket.OnPacketReceived(Destination(1), datagram);
	EXPECT_EQ(test.user.sources, before + 1);
}

TEST(HostileServer, FillsNeitherTheLogNorOurTime)
{
	TestServers test;
	const std::shared_ptr<CServer> server = test.Add(Destination(1)).shared_from_this();
	auto stream = MakeSocket<TestStream>(test.servers, server);
	const CapturedLog log;
	// 3 opcodes with 3,000 packets each make 9,000 bad packets, which may leave no more than 1,000
	// lines in the log.
	for (const uint8_t opcode : {OP_REJECT, OP_SEARCHRESULT, OP_SERVERIDENT}) { // each without a payload
		for (int i = 0; i < 3'000; ++i) {
			stream->PacketReceived(CPacket(opcode, 0, OP_EDONKEYPROT));
		}
		stream = MakeSocket<TestStream>(test.servers, server); // it has hung up, and takes us again
	}
	EXPECT_LE(log.Lines().size(), 1'000U);
	// Charges a minute of work to this peer. Its next packet must then be made to wait, even
	// though it is empty.
	test.node.network.accounts->AddWork(
	    CAccounts::Kind::Chosen, stream->GetPeer(), std::chrono::minutes(1), platform::MonotonicNow());
	EXPECT_GT(stream->GetPauseBefore(CPacket(OP_REJECT, 0, OP_EDONKEYPROT)).count(), 0);
}

TEST(HostileServer, WritesNoBooksIntoListsFilesAndTheLog)
{
	TestServers test;
	CServer& server = test.Add(Destination(1));
	const auto stream = MakeSocket<TestStream>(test.servers, server.shared_from_this());
	const auto send = [&](uint8_t opcode, const std::vector<uint8_t>& payload) {
		CMemFile body(payload);
		stream->PacketReceived(CPacket(body, OP_EDONKEYPROT, opcode));
	};
	// Far longer than the 1,001 characters that are accepted below for the name, the description
	// and the dynamic address.
	const wxString book(60'000, 'a');
	send(OP_SERVERIDENT, Payload([&](CMemFile& out) {
		out.WriteBytes(std::vector<uint8_t>(22, 1));
		out.WriteUInt32(2);
		out.WriteTag(CTagString(ST_SERVERNAME, book));
		out.WriteTag(CTagString(ST_DESCRIPTION, book));
	}));
	// Puts a huge value into the field for the dynamic address, and ends with a line that has an
	// error word but no text.
	send(OP_SERVERMESSAGE, BytesOf("__[zqDynIP: " + std::string(1'900'000, 'b') + "]\rERROR"));
	std::string lines = "__";
	// 900,000 lines of two bytes each. Handling whose cost grew with the square of the number of
	// lines would take far more than the second allowed.
	for (int i = 0; i < 900'000; ++i) {
		lines += "c\n";
	}
	// Read after the text has been built, so that the loop above does not count.
	const std::chrono::microseconds start = platform::ThreadTime();
	send(OP_SERVERMESSAGE, BytesOf(lines));
	EXPECT_LT(platform::ThreadTime() - start, std::chrono::seconds(1));
	for (const wxString& text : {server.GetListName(), server.GetDescription(), server.GetDynIP()}) {
		EXPECT_LE(text.length(), 1'001U);
	}
	// Covers everything logged since the test began, so the limit holds for the server's messages
	// as well as for its name and description.
	for (const std::string& line : test.log.Lines()) {
		EXPECT_LE(line.size(), 1'200U);
	}
}
