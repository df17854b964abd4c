/*
 * Drives client UDP sockets against one another over an I2PNetwork held by the test, and checks
 * what the receiving end gets and what the log says. The sockets work on an event loop, so a test
 * sends first and then runs the loop until a condition holds. To prove that a datagram was
 * dropped, TwoNodes::Send has a marker follow it: whatever isn't there when the marker arrives
 * isn't coming. Nodes that send by themselves need their throttler thread running, and a sender
 * needs the way to the receiver, which it learns when the other writes first.
 */
#include "daemon/net/ClientUDPSocket.h"

#include <gmock/gmock.h>

#include "daemon/net/BanList.h"
#include "daemon/net/DatagramObfuscation.h"
#include "daemon/net/Node.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/RandomPool.h"
#include "libs/i2p/I2PNetwork.h"
#include "libs/platform/Clock.h"
#include "support/CapturedLog.h"
#include "support/Mutate.h"

using testing::ElementsAre;

namespace {

CPacket PacketOf(std::string_view payload, uint8_t protocol)
{
	// The opcode 0x11 is the same for every packet made here, so the receivers below can leave it
	// out of what they write down.
	CPacket packet(0x11, static_cast<uint32_t>(payload.size()), protocol);
	packet.CopyToDataBuffer(0, BytesOf(payload));
	return packet;
}

/// A node that writes down which datagrams reach it: protocol, payload, and "!" when the sender has its key.
struct DatagramNode : Node {
	explicit DatagramNode(const Settings& settings) : Node(settings)
	{
		network.own.userHash[0] = 1; // else it may be none
		network.own.userHash[1] = GetRandomUint8();
		for (const uint8_t protocol : {OP_KADEMLIAHEADER, OP_PELDAPROT}) {
			socket.SetReceiver(protocol, [this](const ReceivedDatagram& datagram) {
				// Skips protocol and opcode: the bytes 04 11 'h' 'i' are written down as "4 hi".
				const auto payload = datagram.bytes.subspan(2);
				received.push_back(std::to_string(datagram.bytes[0]) + " " + std::string(TextOf(payload)) +
				                   (datagram.hasOurKey ? "!" : ""));
				// The maximum keeps a key once seen, because a later datagram without one brings 0
				// and would wipe it out.
				senderKey = std::max(senderKey, datagram.senderKey);
				// Thrown only after the datagram is written down, so a test sees both the entry
				// and the error in the log. A payload meant to pass quietly must not be 7 bytes
				// long.
				if (payload.size() == 7) {
					throw CInvalidPacket("seven");
				}
			});
		}
		socket.Open("");
	}

	[[nodiscard]] CI2PAddress Dest() const { return socket.GetLocal(); }

	// The receivers capture this, so a node has to stay where it was built as long as its socket
	// can deliver.
	CClientUDPSocket& socket = *network.clientudp;
	std::vector<std::string> received;
	uint32_t senderKey = 0; ///< that a datagram brought along
};

struct TwoNodes {
	TwoNodes()
	{
		// Dest() is needed for every datagram, so both sockets have to be open before the first
		// one is sent.
		EXPECT_TRUE(net.loop.RunUntil([&] { return alice.socket.Ok() && bob.socket.Ok(); }));
		alice.network.throttler->StartThread();
		bob.network.throttler->StartThread();
		bob.socket.SendPacket(
		    PacketOf("", OP_PELDAPROT), alice.Dest(), {}); // so that she knows the way to him
		EXPECT_TRUE(net.loop.RunUntil([&] { return !alice.received.empty(); }));
	}

	/// Alice sends Bob this, and then a last datagram; returns what has reached him until then.
	std::vector<std::string> Send(std::string_view payload, uint8_t protocol, const DatagramKey& key)
	{
		// Entries from earlier calls would end the wait below too soon or turn up in the result.
		bob.received.clear();
		alice.socket.SendPacket(PacketOf(payload, protocol), bob.Dest(), key);
		alice.socket.SendPacket(PacketOf("end", OP_PELDAPROT), bob.Dest(), {});
		// OP_PELDAPROT is 4, hence "4 end". The marker goes without a key, so it arrives even when
		// the datagram before it can't be opened. Should Bob refuse the marker as well, this wait
		// fails.
		EXPECT_TRUE(
		    net.loop.RunUntil([&] { return !bob.received.empty() && bob.received.back() == "4 end"; }));
		bob.received.pop_back();
		return bob.received;
	}

	CapturedLog log;
	Settings settings;
	EnabledCategory socketLog{LogCategory::VarkUDPSocket};
	EnabledCategory dispatchLog{LogCategory::ClientUDP};
	// Declared before the nodes, so it is built before them and outlives them.
	I2PNetwork net{{}, KIND_MANNERS};
	DatagramNode alice{settings};
	DatagramNode bob{settings};
};

} // namespace

TEST(ClientUDPSocket, DatagramsArriveWhateverKeyHidesThem)
{
	TwoNodes test;
	const auto bobsKadId = CUInt128(0xB0B);
	test.bob.network.own.kadId = bobsKadId;
	// The key that Bob would hand to Alice, made from her destination. CryptoKadUDPKey is static,
	// so both nodes share it and the test can work out the keys of either side.
	const uint32_t bobsKey = GetUDPVerifyKey(test.alice.Dest(), CPreferences::CryptoKadUDPKey);

	EXPECT_THAT(test.Send("plain", OP_KADEMLIAHEADER, {}), ElementsAre("5 plain"));
	EXPECT_THAT(test.Send("client", OP_PELDAPROT, {.target = test.bob.network.own.userHash}),
	    ElementsAre("4 client"));
	// This has to come before the Kad datagrams: senderKey only grows, and neither a plain
	// datagram nor one hidden by a user hash brings a key.
	EXPECT_EQ(test.bob.senderKey, 0U);
	EXPECT_THAT(test.Send("by id", OP_KADEMLIAHEADER, {.target = CryptValueOf(bobsKadId), .isKad = true}),
	    ElementsAre("5 by id"));
	// With no target, the receiver key alone hides the datagram. The "!" shows that Bob recognised
	// his own key in it.
	EXPECT_THAT(test.Send("by key", OP_KADEMLIAHEADER, {.target = {}, .isKad = true, .receiverKey = bobsKey}),
	    ElementsAre("5 by key!"));
	EXPECT_EQ(test.bob.senderKey, GetUDPVerifyKey(test.bob.Dest(), CPreferences::CryptoKadUDPKey));

	// CMD4Hash reads 16 bytes from the pointer, and the text is exactly that long. Bob can't open
	// what is hidden for this hash, so it gets to no receiver.
	const DatagramKey ofAStranger{.target = CMD4Hash(BytesOf("somebody else...").data())};
	EXPECT_THAT(test.Send("lost", OP_PELDAPROT, ofAStranger), ElementsAre());
}

TEST(ClientUDPSocket, PackedDatagramsOfKadArriveUnpacked)
{
	TwoNodes test;
	const std::string text(200, 'x');
	CPacket packed = PacketOf(text, OP_KADEMLIAHEADER);
	packed.PackPacket();
	// Without this check the test could pass with a packet that was left unpacked.
	ASSERT_EQ(packed.GetProtocol(), OP_KADEMLIAPACKEDPROT);
	const std::string payload(TextOf(packed.GetPayload()));
	// The receiver sees protocol 5 and not the packed one: unpacking happens before a receiver is
	// chosen.
	EXPECT_THAT(test.Send(payload, OP_KADEMLIAPACKEDPROT, {}), ElementsAre("5 " + text));

	EXPECT_THAT(test.Send("no zlib", OP_KADEMLIAPACKEDPROT, {}), ElementsAre());
	EXPECT_TRUE(test.log.Contains("Failed to uncompress Kademlia packet"));
	CPacket bomb = PacketOf(std::string(5000, 'x'), OP_KADEMLIAHEADER); // swells far too much
	bomb.PackPacket();
	EXPECT_THAT(test.Send(TextOf(bomb.GetPayload()), OP_KADEMLIAPACKEDPROT, {}), ElementsAre());
}

TEST(ClientUDPSocket, OneBadDatagramHarmsNobody)
{
	TwoNodes test;
	// Seven letters, so Bob's receiver throws. Send still gets its marker, which shows that the
	// socket goes on after the exception.
	EXPECT_THAT(test.Send("invalid", OP_PELDAPROT, {}), ElementsAre("4 invalid"));
	EXPECT_TRUE(test.log.Contains("Invalid UDP packet encountered from "));
	EXPECT_THAT(test.Send("x", 2, {}), ElementsAre());
	EXPECT_TRUE(test.log.Contains("Unknown opcode on received packet: 0x2"));

	test.bob.network.bans->AddBannedClient(test.alice.Dest());
	// Send is no use here, for its marker would be dropped too. The log line tells when Bob has
	// refused the datagram.
	test.alice.socket.SendPacket(PacketOf("banned", OP_PELDAPROT), test.bob.Dest(), {});
	ASSERT_TRUE(
	    test.net.loop.RunUntil([&] { return test.log.Contains("Dropped packet from banned dest "); }));
	// Moves Bob's clock to the end of the ban, so nobody has to wait for it.
	test.bob.now += CBanList::BAN_TIME;
	EXPECT_THAT(test.Send("again", OP_PELDAPROT, {}), ElementsAre("4 again"));
}

TEST(ClientUDPSocket, ScrapsOfDatagramsAreDropped)
{
	TwoNodes test;
	const CI2PAddress bob = test.bob.Dest();
	SocketUser user;
	// A bare socket sends its bytes as they are, which a node's SendPacket wouldn't do.
	const auto stranger = MakeSocket<wxI2PDatagramSocket>(wxString());
	user.Use(*stranger);
	ASSERT_TRUE(test.net.loop.RunUntil([&] { return user.IsConnected(); }));
	// Opens to the single byte 04, a protocol with no opcode behind it. The sender's hash goes
	// into the encryption, so it must be that of the socket that sends.
	const auto hidden = EncryptSendClient(
	    BytesOf("\x04"), {.target = test.bob.network.own.userHash}, stranger->GetLocal().hashCode(), 0);
	for (const auto& [bytes, line] : std::vector<std::pair<std::vector<uint8_t>, const char*>>{
	         {{OP_PELDAPROT}, ": Invalid Packet received"}, {hidden, "packet too short"}}) {
		stranger->SendTo(bob, bytes.data(), static_cast<uint32_t>(bytes.size()));
		EXPECT_TRUE(test.net.loop.RunUntil([&] { return test.log.Contains(line); })) << line;
	}
	EXPECT_THAT(test.bob.received, ElementsAre());
}

TEST(ClientUDPSocket, TheLargestDatagramArrivesAndNoneIsLostInSilence)
{
	TwoNodes test;
	test.bob.network.own.kadId = CUInt128(0xB0B);
	const DatagramKey key{.target = CryptValueOf(CUInt128(0xB0B)), .isKad = true};
	// With protocol and opcode that is 7584 bytes, and hiding for a Kad id takes 16 more without
	// padding: 7600 in all. One more byte of payload is refused by the sender.
	const std::string largest(7582, 'x');
	EXPECT_THAT(test.Send(largest, OP_KADEMLIAHEADER, key), ElementsAre("5 " + largest));
	EXPECT_THAT(test.Send(largest + 'x', OP_KADEMLIAHEADER, key), ElementsAre());
	EXPECT_TRUE(test.log.Contains("Not sending packet. Reason: too large"));
}

TEST(ClientUDPSocket, ALongAnswerToOneHoldsUpNobodyElse)
{
	TwoNodes test;
	DatagramNode carl{test.settings};
	carl.network.throttler->StartThread();
	ASSERT_TRUE(test.net.loop.RunUntil([&] { return carl.socket.Ok(); }));
	// Bob's greeting from the constructor is still in there and would end the wait at once.
	test.alice.received.clear();
	carl.socket.SendPacket(PacketOf("how are you", OP_PELDAPROT), test.alice.Dest(), {});
	ASSERT_TRUE(test.net.loop.RunUntil([&] { return !test.alice.received.empty(); }));

	// 700,000 bytes wait for Bob before the one short answer to Carl is queued. Strictly in order,
	// Bob would have about 100 datagrams when Carl gets his; fewer than 50 shows that destinations
	// take turns.
	constexpr std::size_t MANY = 100;
	for (std::size_t i = 0; i < MANY; ++i) {
		test.alice.socket.SendPacket(PacketOf(std::string(7'000, 'x'), OP_PELDAPROT), test.bob.Dest(), {});
	}
	test.alice.socket.SendPacket(PacketOf("fine", OP_PELDAPROT), carl.Dest(), {});
	ASSERT_TRUE(test.net.loop.RunUntil([&] { return !carl.received.empty(); }));
	EXPECT_LT(test.bob.received.size(), MANY / 2);
}

TEST(ClientUDPSocket, ComesBackUnderItsDestinationWithWhatWaits)
{
	TwoNodes test;
	// With the thread stopped nothing leaves by itself, so the test decides when the queue is
	// served and at what time.
	test.alice.network.throttler->EndThread();
	const CI2PAddress before = test.alice.Dest();
	test.alice.socket.SendPacket(PacketOf("waited", OP_PELDAPROT), test.bob.Dest(), {});
	test.alice.socket.Reopen();
	ASSERT_TRUE(test.net.loop.RunUntil([&] { return test.alice.socket.Ok(); }));
	EXPECT_EQ(test.alice.Dest(), before);
	const auto now = platform::MonotonicNow();
	// The packet was queued before Reopen, so bytes sent here prove that the queue outlived the
	// old socket.
	EXPECT_GT(test.alice.socket.SendControlData(1000, 0, now).controlBytes, 0U);
	EXPECT_TRUE(test.net.loop.RunUntil([&] { return !test.bob.received.empty(); }));

	test.alice.socket.SendPacket(PacketOf("too late", OP_PELDAPROT), test.bob.Dest(), {});
	// The time is handed in, so two timeouts pass without waiting. The packet is too old by then
	// and costs no bytes.
	EXPECT_EQ(
	    test.alice.socket.SendControlData(1000, 0, now + 2 * CVarkUDPSocket::QUEUE_TIMEOUT).controlBytes, 0U);
}
