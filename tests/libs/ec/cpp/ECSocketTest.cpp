/*
 * Connections run over the loopback of this machine, with one event loop that drives the sockets.
 * The server side is always a real socket; its peer is a client of raw bytes, which can send
 * broken or partial frames, or a real client with or without events. A frame has 4 bytes of flags,
 * 4 of length and then the body. A client without events blocks while it waits, so it runs in a
 * thread of its own while the loop serves the other end. Replies can be made as large as a test
 * needs by naming their size in the request.
 */
#include <thread>

#include <gtest/gtest.h>

#include "libs/ec/cpp/ECVarkSocket.h"
#include "libs/ec/cpp/Frame.h"
#include "support/ByteClient.h"

namespace {

/// The daemon's end of one connection. Answers each request with a packet of the size that it names.
class Server : public CECVarkSocket {
public:
	// Waits for a connection, so a client must be connecting already or do so from another thread.
	explicit Server(wxSocketServer& listener) : CECVarkSocket(true) { listener.AcceptWith(*this, true); }
	// Leaves no time for a turn of reading, as if it were used up at once.
	void HasNoTime() { m_longestTurn = std::chrono::milliseconds(0); }

	std::vector<CECPacket> received;
	std::chrono::milliseconds work{0}; ///< that each request takes
	bool authorized = true;
	int lost = 0;
	bool sent = false;

private:
	std::optional<CECPacket> OnPacketReceived(const CECPacket& packet, uint32_t /*frameLength*/) override
	{
		received.push_back(packet);
		std::this_thread::sleep_for(work);
		// Other packets are just recorded, so a test can send them without replies piling up.
		if (packet.GetOpCode() != EC_OP_GET_LOG) {
			return std::nullopt;
		}
		CECPacket reply(EC_OP_LOG);
		const std::size_t size = packet.GetTagByNameSafe(EC_TAG_ECID).GetInt();
		// The string goes out with a zero byte at its end, so its data is one byte longer than the
		// size asked for.
		reply.AddTag(CECTag(EC_TAG_STRING, std::string(size, 'x')));
		return reply;
	}
	void OnError() override { CloseConnection(); }
	void OnLost() override { ++lost; }
	void OnOutputDone() override { sent = true; }
	bool IsAuthorized() override { return authorized; }
};

// Records what arrives and answers nothing, so two ends can't keep each other busy.
class Client : public CECVarkSocket {
public:
	using CECVarkSocket::CECVarkSocket;
	int connected = 0;
	std::vector<CECPacket> received;

private:
	std::optional<CECPacket> OnPacketReceived(const CECPacket& packet, uint32_t /*frameLength*/) override
	{
		received.push_back(packet);
		return std::nullopt;
	}
	void OnConnect() override { ++connected; }
	void OnOutputDone() override {}
};

/// A socket with events goes away when they have been handled.
struct Destroyer {
	void operator()(CECVarkSocket* socket) const { socket->InternalDestroy(); }
};

// Asks the server for a string of this many letters.
CECPacket Request(std::size_t replySize)
{
	CECPacket request(EC_OP_GET_LOG);
	request.AddTag(CECTag(EC_TAG_ECID, replySize));
	return request;
}

class ECSocket : public testing::Test {
protected:
	static constexpr uint32_t LOCALHOST = 0x0100007F;

	ECSocket()
	{
		wxIPV4address address;
		address.Hostname("127.0.0.1");
		// Port 0 lets the system pick a free one, which is read back below, so tests can run side
		// by side.
		address.Service(0);
		listener = std::make_unique<wxSocketServer>(address, wxSOCKET_REUSEADDR);
		listener->GetLocal(address);
		port = address.Service();
	}

	std::unique_ptr<Server, Destroyer> Accept()
	{
		return std::unique_ptr<Server, Destroyer>(new Server(*listener));
	}

	// Stands before the listener, so it is made first and destroyed last.
	EventLoop loop;
	std::unique_ptr<wxSocketServer> listener;
	uint16_t port = 0;
};

} // namespace

TEST_F(ECSocket, FramesOfAllFlagsArriveByteByByte)
{
	ByteClient client(loop, port);
	const auto server = Accept();
	// 0x20 is the marker, 1 means compressed and 2 means brief numbers. The replies stay in the
	// full form, because the server was not told that the peer accepts another.
	for (const uint32_t flags : {0x20U, 0x21U, 0x22U, 0x23U, 0x20U | 0x808094U}) {
		for (const uint8_t byte : Frame(flags, Request(3))) {
			client.Send({&byte, 1});
			// Lets the server see each byte alone, so headers and bodies arrive in pieces.
			loop.RunPending();
		}
		// 8 bytes of header and a body of 14, which ends with "xxx" and its zero byte.
		EXPECT_EQ(client.Receive(22), FromHex("00000020 0000000e 380001 0000 06 00000004 78787800")) << flags;
	}
	EXPECT_EQ(server->received.size(), 5U);
}

TEST_F(ECSocket, ManyFramesAtOnceAllArrive)
{
	ByteClient client(loop, port);
	const auto server = Accept();
	std::vector<uint8_t> frames;
	for (int i = 0; i < 500; ++i) {
		const std::vector<uint8_t> frame = Frame(0x20, CECPacket(EC_OP_NOOP));
		frames.insert(frames.end(), frame.begin(), frame.end());
	}
	client.Send(frames);
	// No more data comes after the one large piece, so frames that are left when a turn ends must
	// be handled without new input.
	EXPECT_TRUE(loop.RunUntil([&] { return server->received.size() == 500; }));
}

TEST_F(ECSocket, WhoAsksForMuchLeavesTurnsToOthers)
{
	ByteClient busy(loop, port);
	const auto busyServer = Accept();
	ByteClient other(loop, port);
	const auto otherServer = Accept();
	// 20 requests of 25 ms take half a second if nobody interrupts them.
	busyServer->work = std::chrono::milliseconds(25);
	for (int i = 0; i < 20; ++i) {
		busy.Send(Frame(0x20, CECPacket(EC_OP_NOOP)));
	}
	other.Send(Frame(0x20, CECPacket(EC_OP_NOOP)));
	EXPECT_TRUE(loop.RunUntil([&] { return !otherServer->received.empty(); }));
	// The other one had its turn before half of the work was done. The rest must still be
	// finished, as checked next.
	EXPECT_LT(busyServer->received.size(), 10U);
	EXPECT_TRUE(loop.RunUntil([&] { return busyServer->received.size() == 20; }));
}

TEST_F(ECSocket, WhoIsHeldUpByABusyMachineIsReadAllTheSame)
{
	ByteClient client(loop, port);
	const auto server = Accept();
	// Even with no time for a turn there must be progress, or the frames would wait for ever.
	server->HasNoTime();
	for (int i = 0; i < 3; ++i) {
		client.Send(Frame(0x20, CECPacket(EC_OP_NOOP)));
	}
	EXPECT_TRUE(loop.RunUntil([&] { return server->received.size() == 3; }));
}

TEST_F(ECSocket, ThePeerGetsWhatItAccepts)
{
	ByteClient client(loop, port);
	const auto server = Accept();
	server->AcceptFlags(EC_FLAG_NUMBERS_UTF8);
	client.Send(Frame(0x20, Request(3)));
	EXPECT_EQ(client.Receive(17), FromHex("00000022 00000009 3801 0006 04 78787800"));

	// Adds to the flags from before, since the next reply still has brief numbers.
	server->AcceptFlags(EC_FLAG_COMPRESSED);
	// With 1016 letters the brief body has 1023 bytes and goes out as it is. One letter more, as
	// below, and the reply is compressed, with 0x21 instead of 0x22.
	client.Send(Frame(0x20, Request(1024 - 8)));
	EXPECT_EQ(client.Receive(4), FromHex("00000022"));
	// Takes the rest of the frame, so that the next reply begins at its flags.
	static_cast<void>(client.Receive(4 + 2 + 5 + 1017 - 1));
	client.Send(Frame(0x20, Request(1025 - 8)));
	EXPECT_EQ(client.Receive(4), FromHex("00000021"));
}

TEST_F(ECSocket, BadFramesCloseTheConnectionOnce)
{
	for (const char* frame : {
	         "00000000 00000003 010000", // no marker
	         "00000028 00000003 010000", // a reserved bit
	         "00000020 01000001",        // too long
	         "00000020 00000000",        // empty
	         "00000020 00000003 010001", // fewer tags than promised
	         "00000021 00000003 010000", // not compressed
	     }) {
		ByteClient client(loop, port);
		const auto server = Accept();
		client.Send(frame);
		EXPECT_TRUE(client.IsClosedByPeer()) << frame;
		EXPECT_TRUE(server->received.empty()) << frame;
		// Closing after an error must not report the loss a second time.
		EXPECT_EQ(server->lost, 1) << frame;
	}
}

TEST_F(ECSocket, AStrangerMaySendOnlyLittle)
{
	CECPacket large(EC_OP_AUTH_REQ);
	// 3 bytes of packet, 7 of tag and the data make 2048, which is still accepted. The next one
	// has one byte more.
	large.AddTag(CECTag(EC_TAG_STRING, std::vector<uint8_t>(2048 - 3 - 7)));
	CECPacket larger(EC_OP_AUTH_REQ);
	larger.AddTag(CECTag(EC_TAG_STRING, std::vector<uint8_t>(2048 - 3 - 6)));
	CECPacket bomb(EC_OP_AUTH_REQ);
	// Zero bytes shrink to little on the way, but unfold to 16394 bytes.
	bomb.AddTag(CECTag(EC_TAG_STRING, std::vector<uint8_t>(16384)));

	for (const std::vector<uint8_t>& refused : {Frame(0x20, larger), Frame(0x21, bomb)}) {
		ByteClient client(loop, port);
		const auto server = Accept();
		server->authorized = false;
		client.Send(Frame(0x20, large));
		client.Send(refused);
		EXPECT_TRUE(client.IsClosedByPeer());
		// The first packet got through before the second closed the connection.
		EXPECT_EQ(server->received.size(), 1U);
	}
}

TEST_F(ECSocket, APeerThatNeverReadsIsNotReadEither)
{
	ByteClient client(loop, port);
	const auto server = Accept();
	constexpr std::size_t REQUESTS = 30;
	for (std::size_t i = 0; i < REQUESTS; ++i) {
		// Asks for 30 replies of a megabyte each without reading one.
		client.Send(Frame(0x20, Request(1000000)));
	}
	loop.RunPending();
	const std::size_t answered = server->received.size();
	// The server stops taking requests while its replies are stuck, so they can't fill its memory.
	EXPECT_LT(answered, REQUESTS);
	for (std::size_t i = 0; i < REQUESTS; ++i) {
		// 8 bytes of header, 3 of packet, 7 of tag, and the letters with their zero byte. Reading
		// the replies makes room, so the remaining requests are answered too.
		EXPECT_EQ(client.Receive(8 + 3 + 7 + 1000001).size(), 8U + 3 + 7 + 1000001);
	}
	EXPECT_EQ(server->received.size(), REQUESTS);
	EXPECT_TRUE(loop.RunUntil([&] { return server->sent; }));
}

TEST_F(ECSocket, APeerThatGoesWithoutReadingIsLost)
{
	ByteClient client(loop, port);
	const auto server = Accept();
	for (int i = 0; i < 30; ++i) {
		client.Send(Frame(0x20, Request(1000000)));
	}
	client.Close();
	// The server may have stopped reading by now, and must notice the end all the same.
	EXPECT_TRUE(loop.RunUntil([&] { return server->lost == 1; }));
}

TEST_F(ECSocket, AnAnswerBeyondTheLimitBecomesAFailure)
{
	ByteClient client(loop, port);
	const auto server = Accept();
	// The letters alone reach 0x1000000 bytes, so with the bytes around them the body is too long.
	// The peer gets a short packet instead and isn't left waiting.
	client.Send(Frame(0x20, Request(0x1000000)));
	EXPECT_EQ(client.Receive(9), FromHex("00000020 00000022 05"));
}

TEST_F(ECSocket, AClientWithEventsConnectsAndTalks)
{
	const std::unique_ptr<Client, Destroyer> client(new Client(true));
	// False means that the connection isn't there yet. OnConnect reports it later from the loop.
	EXPECT_FALSE(client->ConnectTo(LOCALHOST, port));
	EXPECT_EQ(client->connected, 0);
	const auto server = Accept();
	ASSERT_TRUE(loop.RunUntil([&] { return client->connected == 1; }));
	for (int i = 0; i < 100; ++i) {
		// Sends without waiting for replies, so requests and replies are under way at the same
		// time.
		EXPECT_TRUE(client->SendPacket(Request(100000)));
	}
	ASSERT_TRUE(loop.RunUntil([&] { return client->received.size() == 100; }));
	EXPECT_EQ(client->received.back().GetTagByNameSafe(EC_TAG_STRING).GetTagDataLen(), 100001U);

	client->CloseConnection();
	// A closed connection refuses to send instead of keeping the packet.
	EXPECT_FALSE(client->SendPacket(Request(1)));
	EXPECT_TRUE(loop.RunUntil([&] { return server->lost == 1; }));
}

TEST_F(ECSocket, AClientWithoutEventsWaitsForEachReply)
{
	// Added up in the thread and compared here after the join.
	std::atomic<std::size_t> done{0};
	std::thread thread([&] {
		Client client(false);
		if (client.ConnectTo(LOCALHOST, port)) {
			client.AcceptFlags(EC_FLAG_COMPRESSED | EC_FLAG_NUMBERS_UTF8);
			for (const std::size_t size : {std::size_t{3}, std::size_t{5000000}, std::size_t{100}}) {
				const std::optional<CECPacket> reply = client.SendRecvPacket(Request(size));
				// A missing reply adds nothing, so the sum 3 + 5000000 + 100 shows that each one
				// came whole. The zero byte isn't part of this string.
				done += reply ? reply->GetTagByNameSafe(EC_TAG_STRING).GetStringDataSTL().size() : 0;
			}
		}
		client.Close();
	});
	const auto server = Accept();
	// The loop has to run while the thread waits for its replies, so the join comes after it.
	EXPECT_TRUE(loop.RunUntil([&] { return server->lost == 1; }));
	thread.join();
	EXPECT_EQ(done, 5000103U);
}

TEST_F(ECSocket, AClientWithoutEventsGivesUpOnHalfAReply)
{
	struct HastyClient : Client {
		HastyClient() : Client(false) {}
		// Ignores the time that was asked for and waits 200 ms, so the test is short.
		bool InternalWaitForRead(long, long) override { return Client::InternalWaitForRead(0, 200); }
	};
	std::atomic<bool> failed{false};
	std::thread thread([&] {
		HastyClient client;
		failed = client.ConnectTo(LOCALHOST, port) && !client.SendRecvPacket(Request(3));
	});
	// A plain socket, so nothing answers by itself.
	const std::unique_ptr<wxSocketBase> server(listener->Accept(true));
	// The header promises 14 bytes of body, and one follows.
	server->Write("\0\0\0\x20\0\0\0\x0e\x38", 9);
	// The connection stays open until the client has failed, so it is the waiting that ends and
	// not the connection.
	EXPECT_TRUE(loop.RunUntil([&] { return failed.load(); }));
	server->Close();
	thread.join();
}
