/*
 * Runs two nodes at one router in a single event loop and checks what a PacketSocket delivers,
 * refuses and reports when a stream ends. A test calls bob with alice, picks up his end with
 * WaitForCall and then runs the loop until a condition holds, while arriving packets gather in the
 * packets list of either socket. Raw SAM clients play wiretaps and strangers. Where their blocking
 * reads would have to alternate with the nodes, they run in std::async threads, so that the loop
 * can go on.
 */
#include <future>

#include <gtest/gtest.h>

#include "daemon/net/StreamNode.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Bytes.h"
#include "libs/common/Exceptions.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "support/CapturedLog.h"
#include "support/SamClient.h"

using namespace std::chrono_literals;

namespace {

const std::string NICKNAME = "Alice in the Orvex network";

// Fills the payload with repetitions of NICKNAME, the last one cut to fit. The text has 26
// characters, so 1,000 bytes take 38 whole copies (988 bytes) and the first 12 characters of
// another. With size 0 the loop doesn't run and the payload stays empty.
CPacket MakePacket(uint32_t size, uint8_t opcode = 1)
{
	CPacket packet(opcode, size, OP_PELDAPROT);
	for (uint32_t i = 0; i < size; i += static_cast<uint32_t>(NICKNAME.size())) {
		const std::string_view text = std::string_view(NICKNAME).substr(0, size - i);
		packet.CopyToDataBuffer(i, AsBytes(text));
	}
	return packet;
}

/// Two programs at one router.
struct TwoNodes {
	TwoNodes()
	{
		// EXPECT and not ASSERT, because ASSERT returns from the function, which a constructor
		// can't do. A failure here is therefore noted while the test goes on.
		EXPECT_TRUE(i2p.loop.RunUntil([&] { return alice.IsReady() && bob.IsReady(); }));
	}

	PacketSocket& CallBob(bool isHidden = false)
	{
		return alice.Call(bob.GetDest(), bob.network.own.userHash, isHidden);
	}
	/// The other end of what was called last.
	[[nodiscard]] PacketSocket& WaitForCall()
	{
		// Any stream in the list ends the wait at once. A test that calls more than once must
		// compare the number of streams instead, or it may get the one from an earlier call.
		EXPECT_TRUE(i2p.loop.RunUntil([&] { return !bob.streams.empty(); }));
		return *bob.streams.back();
	}
	[[nodiscard]] bool RunUntil(const std::function<bool()>& condition)
	{
		return i2p.loop.RunUntil(condition);
	}

	// The order matters: the nodes are built from the settings, and as members are destroyed in
	// reverse, both nodes are gone before the network, the log and the settings.
	Settings settings;
	CapturedLog log;
	I2PNetwork i2p;
	StreamNode alice{settings, 1};
	StreamNode bob{settings, 2};
};

/// Stands between two programs and writes down what they say.
class Wiretap {
public:
	// Takes calls at a destination of its own and passes them on to the given one. Accepting
	// blocks until somebody calls, so it happens in a thread while the test runs the loop.
	Wiretap(uint16_t routerPort, std::string to)
	    : m_session(routerPort, "STREAM", "wiretap"), m_to(std::move(to)),
	      m_work(std::async(std::launch::async, [this] { Run(); }))
	{
	}

	[[nodiscard]] CI2PAddress GetDest() const
	{
		return CI2PAddress::FromDestinationText(m_session.destination);
	}
	/// Both directions, when both programs have closed the stream.
	[[nodiscard]] std::pair<std::string, std::string> GetRecords()
	{
		// Waits until both relays have ended, after which no thread writes to the records any
		// more. The future gives its result once, so this may be called once for each Wiretap.
		m_work.get();
		return {m_request, m_response};
	}

private:
	void Run()
	{
		SamClient caller = m_session.Accept();
		caller.ReadLine(); // the router's answer
		caller.ReadLine(); // who calls
		SamClient called = m_session.Connect(m_to);
		// The router's answer to the connect. Left unread, it would stand at the start of the
		// recorded response.
		called.ReadLine();
		// Each direction blocks in its own reads, so one of them needs another thread. The future
		// is declared after both clients, so leaving Run waits for that relay before the clients
		// are destroyed.
		const auto back = std::async(std::launch::async, [&] { Relay(called, caller, m_response); });
		Relay(caller, called, m_request);
	}

	static void Relay(SamClient& from, SamClient& to, std::string& record)
	{
		// An empty read means that the sender has closed. The end is then handed on, so that the
		// other program learns of it too.
		for (std::string bytes = from.ReadOnce(); !bytes.empty(); bytes = from.ReadOnce()) {
			record += bytes;
			to.Send(bytes);
		}
		to.EndSending();
	}

	SamSession m_session;
	std::string m_to;
	std::string m_request;
	std::string m_response;
	// Must stay the last member: the thread starts when this is initialized and uses all the
	// members above. On destruction it goes first, and its destructor waits for the thread.
	std::future<void> m_work;
};

} // namespace

TEST(ZQSocket, CarriesPacketsOfEverySizeBothWays)
{
	for (const bool isHidden : {false, true}) {
		TwoNodes nodes;
		PacketSocket& caller = nodes.CallBob(isHidden);
		// From no payload at all up to the largest allowed one. The small packet at the end shows
		// that both sides are still in step after the largest.
		const std::vector<uint32_t> sizes{0, 1, 10'240, CPacketReader::MAX_PAYLOAD, 5};
		for (const uint32_t size : sizes) {
			caller.SendPacket(MakePacket(size)); // before the stream stands
		}
		PacketSocket& called = nodes.WaitForCall();
		ASSERT_TRUE(nodes.RunUntil([&] { return called.packets.size() == sizes.size(); }));
		for (const uint32_t size : sizes) {
			called.SendPacket(MakePacket(size), size); // file data now
		}
		// File data goes out when the throttler grants it, so the socket has to be on its list.
		nodes.bob.network.throttler->AddToStandardList(0, called);
		ASSERT_TRUE(nodes.RunUntil([&] { return caller.packets.size() == sizes.size(); }));
		for (std::size_t i = 0; i < sizes.size(); ++i) {
			EXPECT_EQ(called.packets[i].GetPacketSize(), sizes[i]);
			EXPECT_TRUE(
			    std::ranges::equal(called.packets[i].GetPayload(), MakePacket(sizes[i]).GetPayload()));
		}
		EXPECT_TRUE(caller.isOpen);
		EXPECT_EQ(caller.IsStreamObfuscated(), isHidden);
		EXPECT_EQ(called.IsStreamObfuscated(), isHidden);
	}
}

TEST(ZQSocket, OnlyAPlainStreamTellsTheProtocol)
{
	for (const bool isHidden : {false, true}) {
		TwoNodes nodes;
		Wiretap wiretap(nodes.i2p.router.GetPort(), nodes.bob.GetDest().GetText().utf8_string());
		// The address is that of the wiretap, but the user hash is bob's, as he is the one who has
		// to understand the handshake.
		PacketSocket& caller = nodes.alice.Call(wiretap.GetDest(), nodes.bob.network.own.userHash, isHidden);
		caller.SendPacket(MakePacket(1'000));
		PacketSocket& called = nodes.WaitForCall();
		ASSERT_TRUE(nodes.RunUntil([&] { return called.packets.size() == 1; }));
		called.SendPacket(MakePacket(1'000));
		ASSERT_TRUE(nodes.RunUntil([&] { return caller.packets.size() == 1; }));
		// Both ends have to close, since GetRecords waits for both directions.
		caller.Close();
		called.Close();

		const auto [request, response] = wiretap.GetRecords();
		for (const std::string& record : {request, response}) {
			// 1,000 bytes of payload and 6 of header; a hidden stream can only be longer.
			ASSERT_GE(record.size(), 1'006U);
			EXPECT_EQ(record.find(NICKNAME) == std::string::npos, isHidden);
		}
		// A plain stream starts with a protocol byte from 2 to 4, and a hidden one must start with
		// something else. The sign of char does no harm: a byte of 0xE0 is either 224 or -32, both
		// outside the range.
		EXPECT_EQ(request[0] < 2 || request[0] > 4, isHidden);
	}
}

TEST(ZQSocket, EndsAStreamThatBreaksTheRules)
{
	// The six bytes are protocol, length with the lowest byte first, and opcode; the explicit 6
	// keeps the zero bytes in the string. The length counts the opcode, so the first case claims
	// 0x7FFFFFFF bytes and the second has no room even for its opcode. The third starts outside 2
	// to 4 and is taken for a hidden handshake, with 300 more bytes to judge it by. The last is
	// well formed with an empty payload, and fails because its handler throws.
	for (const auto& [bytes, error] : std::vector<std::pair<std::string, StreamError>>{
	         {std::string("\x04\xFF\xFF\xFF\x7F\x01", 6), ZQS_ERR_TOO_BIG},
	         {std::string("\x02\0\0\0\0\x01", 6), ZQS_ERR_TOO_BIG},
	         {std::string("\x01\x01\0\0\0\x01", 6) + std::string(300, 'x'), ZQS_ERR_OBFUSCATION},
	         {std::string("\x04\x01\0\0\0\x63", 6), ZQS_ERR_PACKET},
	     }) {
		TwoNodes nodes;
		// Set before the stranger connects, so that the handler is there when the first packet
		// comes.
		nodes.bob.onCalled = [](PacketSocket& stream) {
			stream.onPacket = [](const CPacket&) { throw CInvalidPacket("nonsense"); };
		};
		const SamSession stranger(nodes.i2p.router.GetPort(), "STREAM", "stranger");
		SamClient client = stranger.Connect(nodes.bob.GetDest().GetText().utf8_string());
		const PacketSocket& called = nodes.WaitForCall();
		client.ReadLine();
		client.Send(bytes);
		ASSERT_TRUE(nodes.RunUntil([&] { return called.closed.has_value(); })) << error;
		EXPECT_EQ(*called.closed, error);
		EXPECT_EQ(client.ReadOnce(), "") << "the stream is still open";
	}
}

TEST(ZQSocket, PacketsOfAnUnknownProtocolEndAHiddenStreamToo)
{
	TwoNodes nodes;
	PacketSocket& caller = nodes.CallBob(true);
	// Protocol 1 under a valid handshake: the error is found in the decoded packet, not in the
	// handshake. The caller isn't told the reason and just sees the stream lost.
	caller.SendPacket(CPacket(1, 100, 1));
	const PacketSocket& called = nodes.WaitForCall();
	ASSERT_TRUE(nodes.RunUntil([&] { return called.closed && caller.closed; }));
	EXPECT_EQ(*called.closed, ZQS_ERR_BAD_PROTOCOL);
	EXPECT_EQ(*caller.closed, ZQS_LOST);
}

TEST(ZQSocket, WhatWasSentBeforeTheStreamEndsStillArrives)
{
	TwoNodes nodes;
	PacketSocket& caller = nodes.CallBob(true);
	nodes.alice.network.throttler->AddToStandardList(0, caller);
	for (int i = 0; i < 50; ++i) {
		caller.SendPacket(MakePacket(1'000), 1'000);
	}
	uint64_t sent = 0;
	ASSERT_TRUE(nodes.RunUntil([&] {
		// TakeSentBytes gives what was sent since the last call, so the test adds it up. Headers
		// count as well: 50 * 1,006 = 50,300 bytes. Closing earlier would test packets that never
		// left the queue.
		return (sent += caller.TakeSentBytes().completeFiles) == 50 * (1'000 + CPacket::HEADER_SIZE);
	}));
	caller.Close();
	const PacketSocket& called = nodes.WaitForCall();
	ASSERT_TRUE(nodes.RunUntil([&] { return called.closed.has_value(); }));
	EXPECT_EQ(called.packets.size(), 50U);
}

TEST(ZQSocket, ReadsNoFasterThanItMay)
{
	TwoNodes nodes;
	PacketSocket& caller = nodes.CallBob();
	PacketSocket& called = nodes.WaitForCall();
	called.SetDownloadLimit(0);
	bool isInHandler = false;
	called.onPacket = [&](const CPacket& packet) {
		// Raising the limit in the handler lets more data in, but the next packet has to wait
		// until this handler has returned. std::exchange gives the old value, which is true only
		// in a nested call.
		EXPECT_FALSE(std::exchange(isInHandler, true)) << "a packet inside the handler of another";
		called.SetDownloadLimit(2'000);
		called.packets.push_back(packet);
		isInHandler = false;
	};
	for (int i = 0; i < 5; ++i) {
		caller.SendPacket(MakePacket(1'000));
	}
	EXPECT_FALSE(nodes.i2p.loop.RunUntil([&] { return !called.packets.empty(); }, 200ms));
	// A packet takes 1,006 bytes with its header, so 900 leave the first one 106 short and nothing
	// may be delivered yet.
	called.SetDownloadLimit(900);
	EXPECT_FALSE(nodes.i2p.loop.RunUntil([&] { return !called.packets.empty(); }, 200ms));
	called.SetDownloadLimit(106); // the rest of the first; the others follow from its handler
	EXPECT_TRUE(nodes.RunUntil([&] { return called.packets.size() == 5; }));
}

TEST(ZQSocket, APacketThatMustWaitHoldsBackAllBehindIt)
{
	TwoNodes nodes;
	PacketSocket& caller = nodes.CallBob();
	PacketSocket& called = nodes.WaitForCall();
	bool mayGo = false;
	// A pause above zero holds the packet back, and the question is asked again later. Setting
	// mayGo is therefore enough to let it through.
	called.getPause = [&](const CPacket& packet) { return packet.GetOpCode() == 3 && !mayGo ? 10ms : 0ms; };
	for (uint8_t opcode = 1; opcode <= 5; ++opcode) {
		caller.SendPacket(MakePacket(100'000, opcode));
	}
	ASSERT_TRUE(nodes.RunUntil([&] { return called.packets.size() == 2; }));
	EXPECT_FALSE(nodes.i2p.loop.RunUntil([&] { return called.packets.size() > 2; }, 100ms));
	mayGo = true;
	ASSERT_TRUE(nodes.RunUntil([&] { return called.packets.size() == 5; }));
	for (uint8_t opcode = 1; opcode <= 5; ++opcode) {
		EXPECT_EQ(called.packets[opcode - 1U].GetOpCode(), opcode);
	}
}

TEST(ZQSocket, APacketThatMustWaitArrivesAlsoWhenTheStreamEndsMeanwhile)
{
	for (const uint32_t size : {100U, 10'000U}) {
		TwoNodes nodes;
		PacketSocket& caller = nodes.CallBob();
		PacketSocket& called = nodes.WaitForCall();
		bool mayGo = false;
		called.getPause = [&](const CPacket&) { return mayGo ? 0ms : 10ms; };
		for (uint8_t opcode = 1; opcode <= 5; ++opcode) {
			caller.SendPacket(MakePacket(size, opcode), size);
		}
		nodes.alice.network.throttler->AddToStandardList(0, caller);
		uint64_t sent = 0;
		ASSERT_TRUE(
		    nodes.RunUntil([&] { return (sent += caller.TakeSentBytes().completeFiles) >= 5 * size; }));
		caller.Close();
		EXPECT_FALSE(nodes.i2p.loop.RunUntil([&] { return !called.packets.empty(); }, 300ms));
		mayGo = true;
		// The end may be reported only after the waiting packets have been handed over, so all
		// five must be there at this moment.
		ASSERT_TRUE(nodes.RunUntil([&] { return called.closed.has_value(); }));
		EXPECT_EQ(called.packets.size(), 5U) << size;
	}
}

TEST(ZQSocket, NobodyIsAskedAboutAPacketThatWaitsAtAClosedSocket)
{
	TwoNodes nodes;
	PacketSocket& caller = nodes.CallBob();
	PacketSocket& called = nodes.WaitForCall();
	unsigned questions = 0;
	called.getPause = [&](const CPacket&) {
		++questions;
		return 10ms;
	};
	caller.SendPacket(MakePacket(10));
	ASSERT_TRUE(nodes.RunUntil([&] { return questions > 0; }));
	// The end of the stream is delivered by hand, so that it surely comes while the packet is
	// waiting.
	CI2PSocketEvent end(wxID_ANY, wxSOCKET_LOST, called);
	called.ProcessEvent(end);
	called.Close();
	// From here on only a question asked after Close counts. 50 ms leave time for several pauses
	// of 10 ms.
	questions = 0;
	EXPECT_FALSE(nodes.i2p.loop.RunUntil([&] { return questions > 0; }, 50ms));
}

TEST(ZQSocket, AHandlerMayEndItsSocket)
{
	TwoNodes nodes;
	PacketSocket& caller = nodes.CallBob();
	nodes.bob.onCalled = [&](PacketSocket& stream) {
		// Destroys the very socket whose handler is running. The second packet may already have
		// been read, so the socket must not touch itself after the handler returns.
		stream.onPacket = [&](const CPacket&) { nodes.bob.streams.clear(); };
	};
	caller.SendPacket(MakePacket(10));
	caller.SendPacket(MakePacket(10));
	EXPECT_TRUE(nodes.RunUntil([&] { return caller.closed.has_value(); }));
	caller.SendPacket(MakePacket(10));
	EXPECT_FALSE(caller.IsConnected());
}

TEST(ZQSocket, AStreamThatWasGivenUpDoesNotOpenAnyMore)
{
	TwoNodes nodes;
	PacketSocket& caller = nodes.CallBob();
	caller.Close();
	// Stands for an event that was already on its way when the socket was closed.
	CI2PSocketEvent late(wxID_ANY, wxSOCKET_CONNECTION, caller);
	caller.ProcessEvent(late);
	EXPECT_FALSE(caller.isOpen);
}

TEST(ZQSocket, AHundredBrokenHandshakesDoNotDisturbATransfer)
{
	TwoNodes nodes;
	PacketSocket& caller = nodes.CallBob(true);
	nodes.alice.network.throttler->AddToStandardList(0, caller);
	PacketSocket& called = nodes.WaitForCall();
	constexpr std::size_t PACKETS = 2'000;
	for (std::size_t i = 0; i < PACKETS; ++i) {
		caller.SendPacket(MakePacket(10'240), 10'240);
	}

	const auto strangers = std::async(std::launch::async, [&] {
		const SamSession session(nodes.i2p.router.GetPort(), "STREAM", "strangers");
		for (char i = 0; i < 100; ++i) {
			SamClient client = session.Connect(nodes.bob.GetDest().GetText().utf8_string());
			client.ReadLine();
			// The first bytes run from 5 to 104 and so avoid 2 to 4, which would begin a plain
			// stream. Each stranger thus fails in the handshake.
			client.Send(std::string(300, static_cast<char>(i + 5)));
			EXPECT_EQ(client.ReadOnce(), "");
		}
	});
	auto lastTurn = std::chrono::steady_clock::now();
	auto longestTurn = 0ns;
	ASSERT_TRUE(nodes.RunUntil([&] {
		const auto now = std::chrono::steady_clock::now();
		// The condition is checked once a turn, so the time between two checks shows how long the
		// loop was held up.
		longestTurn = std::max<std::chrono::nanoseconds>(longestTurn, now - std::exchange(lastTurn, now));
		return called.packets.size() == PACKETS && strangers.wait_for(0s) == std::future_status::ready;
	}));
	EXPECT_LT(longestTurn, 1s);
	EXPECT_TRUE(std::ranges::all_of(called.packets, [](const CPacket& packet) {
		static const CPacket expected = MakePacket(10'240);
		return std::ranges::equal(packet.GetPayload(), expected.GetPayload());
	}));
}

TEST(ZQSocket, TransfersGoOnAfterTheRouterWasAway)
{
	TwoNodes nodes;
	nodes.alice.network.throttler->SetLimit(200'000);
	for (int round = 0; round < 4; ++round) {
		PacketSocket& caller = nodes.CallBob(true);
		nodes.alice.network.throttler->AddToStandardList(0, caller);
		for (int i = 0; i < 100; ++i) {
			caller.SendPacket(MakePacket(10'240), 10'240);
			caller.SendPacket(MakePacket(100));
		}
		// Closed streams of earlier rounds are still in bob's list, so a new one is told by the
		// count. It is taken before the loop runs again, when the new call can't have arrived yet.
		const std::size_t before = nodes.bob.streams.size();
		ASSERT_TRUE(nodes.RunUntil([&] { return nodes.bob.streams.size() > before; }));
		PacketSocket& called = *nodes.bob.streams.back();
		// More than 110 of the 200 packets, so that the router goes away in the middle of the
		// transfer.
		ASSERT_TRUE(nodes.RunUntil([&] { return called.packets.size() > 110; })) << round;

		nodes.i2p.router.Restart();
		ASSERT_TRUE(nodes.RunUntil([&] { return caller.closed && called.closed; }));
		// Rounds 0 and 2 destroy alice's dead sockets before she opens again, and rounds 1 and 3
		// keep them. Opening has to work both ways.
		if (round % 2 == 0) {
			nodes.alice.streams.clear();
		}
		nodes.alice.Open();
		nodes.bob.Open();
		ASSERT_TRUE(nodes.RunUntil([&] { return nodes.alice.IsReady() && nodes.bob.IsReady(); }));
	}
}
