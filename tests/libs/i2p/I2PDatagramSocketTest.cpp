/*
 * Drives wxI2PDatagramSocket against a router whose faults and manners each test can choose. An
 * Endpoint joins a socket with the user that gets its events, and TwoEndpoints sends from one to
 * the other and checks what arrives. Sessions come up through answers from the router, so tests
 * run the loop until the user is connected before they send. The longest silences are static and
 * shared by all sockets, so a test that shortens one sets it before its endpoints exist and puts
 * it back at its end.
 */
#include <array>
#include <numeric>
#include <thread>

#include <gtest/gtest.h>

#include "libs/i2p/DatagramSender.h"
#include "libs/i2p/I2PNetwork.h"
#include "libs/i2p/SamCommands.h"
#include "libs/i2p/SamLogger.h"
#include "support/SamClient.h"

namespace {

// The user is declared before the socket, so it is built first and destroyed last, and is still
// there while the socket goes.
struct Endpoint {
	explicit Endpoint(const wxString& privateKey = {}, std::function<void(CI2PSocketEvent&)> onEvent = {})
	    : user(std::move(onEvent)), socket(new wxI2PDatagramSocket(privateKey))
	{
		user.Use(*socket);
	}

	uint32_t Send(const CI2PAddress& to, const std::vector<uint8_t>& bytes)
	{
		return socket->SendTo(to, bytes.data(), static_cast<uint32_t>(bytes.size())).LastCount();
	}

	// Reads one datagram into a buffer of the largest size and cuts it to the count read. If
	// nothing waits, the address stays null and the result is empty, so a caller can pass the null
	// address to check for that.
	std::vector<uint8_t> Receive(const CI2PAddress& sender)
	{
		CI2PAddress from;
		std::vector<uint8_t> bytes(MAX_DATAGRAM_RECEIVED);
		socket->RecvFrom(from, bytes.data(), MAX_DATAGRAM_RECEIVED);
		EXPECT_EQ(from, sender);
		bytes.resize(socket->LastCount());
		return bytes;
	}

	SocketUser user;
	SocketPointer<wxI2PDatagramSocket> socket;
};

std::vector<uint8_t> SomeBytes(std::size_t size)
{
	std::vector<uint8_t> bytes(size);
	// The content follows from the size, so a receiver can check a datagram knowing only its
	// length: size 3 gives 3, 4, 5, and size 1000 starts at 232, since the bytes wrap at 256.
	std::iota(bytes.begin(), bytes.end(), static_cast<uint8_t>(size));
	return bytes;
}

std::vector<std::string> TakeFirstCommands(Router& router, std::size_t count)
{
	std::vector<std::string> commands = router.TakeCommands();
	// Without the minimum, a short list would be filled up with empty commands.
	commands.resize(std::min(commands.size(), count));
	return commands;
}

/// One sends to the other.
struct TwoEndpoints : I2PNetwork {
	explicit TwoEndpoints(const RouterFaults& faults = {}, const RouterManners& manners = {})
	    : I2PNetwork(faults, manners)
	{
		// Both members exist by now, and waiting here lets each test send at once.
		EXPECT_TRUE(loop.RunUntil([&] { return sender.user.IsConnected() && receiver.user.IsConnected(); }));
	}

	void Send(std::size_t size)
	{
		// The count tells that the socket took the datagram, not that it will arrive: it is also
		// the full size for one that is too large and gets dropped.
		EXPECT_EQ(sender.Send(receiver.socket->GetLocal(), SomeBytes(size)), size);
	}

	void OnEvent(const CI2PSocketEvent& event)
	{
		if (event.GetSocketEvent() == wxSOCKET_INPUT) {
			const std::vector<uint8_t> bytes = receiver.Receive(sender.socket->GetLocal());
			EXPECT_EQ(bytes, SomeBytes(bytes.size()));
			received.push_back(bytes.size());
		}
	}

	// Declared before the receiver, whose events write here, so it outlives that socket.
	std::vector<std::size_t> received; ///< the size of each
	Endpoint sender;
	Endpoint receiver{{}, [this](const CI2PSocketEvent& event) { OnEvent(event); }};
};

} // namespace

TEST(I2PDatagramSocket, GetsItsKeysOnceAndComesBackUnderThem)
{
	I2PNetwork network({}, KIND_MANNERS);
	Endpoint first;
	ASSERT_TRUE(network.loop.RunUntil([&] { return first.user.IsConnected(); }));
	const wxString key = first.socket->GetPrivKey();
	const CI2PAddress destination = first.socket->GetLocal();
	EXPECT_TRUE(destination.IsValid());
	// The session ID is made from the key, so the same text is expected again when the second
	// endpoint uses that key.
	const std::string create = "SESSION CREATE STYLE=DATAGRAM DESTINATION=" + key.utf8_string() +
	                           " ID=" + sam_command::MakeSessionId(key).utf8_string() +
	                           " i2cp.messageReliability=None  ";
	EXPECT_EQ(TakeFirstCommands(network.router, 4), (std::vector<std::string>{"HELLO VERSION MIN=3.0 MAX=3.0",
	                                                    "DEST GENERATE", create, "NAMING LOOKUP NAME=ME"}));

	network.router.Restart();
	// The loss has to be seen before the commands are thrown away; what is taken afterwards then
	// starts with the second endpoint.
	ASSERT_TRUE(network.loop.RunUntil([&] { return first.user.IsLost(); }));
	(void)network.router.TakeCommands();
	EXPECT_EQ(first.user.lastError, "SAM socket has been disconnected");
	EXPECT_FALSE(first.socket->IsOk());

	Endpoint second(key);
	ASSERT_TRUE(network.loop.RunUntil([&] { return second.user.IsConnected(); }));
	EXPECT_EQ(second.socket->GetLocal(), destination);
	// A socket that is given a key skips DEST GENERATE, which leaves three commands.
	EXPECT_EQ(TakeFirstCommands(network.router, 3),
	    (std::vector<std::string>{"HELLO VERSION MIN=3.0 MAX=3.0", create, "NAMING LOOKUP NAME=ME"}));
}

TEST(I2PDatagramSocket, CarriesEachDatagramWholeAndOnce)
{
	TwoEndpoints network;
	std::vector<std::size_t> sizes(40, 100); // the router loses the first one
	sizes.resize(80, 1000);
	// 7600 is the largest size that is sent. Two equal ones in a row show that a repeated size
	// isn't mistaken for a duplicate.
	for (const std::size_t size : {1, 2, 7599, 7600, 7600, 3}) {
		sizes.push_back(size);
	}
	for (const std::size_t size : sizes) {
		network.Send(size);
	}
	network.Send(7601); // dropped, for it would be lost
	// This one shows that the session goes on after the drop, and its arrival leaves no place in
	// the list for the 7601.
	network.Send(4);
	sizes.push_back(4);
	EXPECT_TRUE(network.loop.RunUntil([&] { return network.received.size() >= sizes.size(); }));
	// Comparing the whole list also checks the order, and a datagram that came twice would shift
	// the rest.
	EXPECT_EQ(network.received, sizes);
}

TEST(I2PDatagramSocket, FindsAnotherWayWhereThePortForDatagramsIsClosed)
{
	RouterFaults faults{.hasNoDatagramPort = true};
	// With the port closed, datagrams travel as DATAGRAM SEND commands on the control connection.
	faults.answers["DATAGRAM SEND"].delay = std::chrono::milliseconds(150); // then several have come at once
	TwoEndpoints network(faults);
	const std::vector<std::size_t> all = {1, 7600, 100, 2};
	for (const std::size_t size : all) {
		network.Send(size);
	}
	EXPECT_TRUE(network.loop.RunUntil([&] { return network.received.size() >= all.size(); }));
	EXPECT_EQ(network.received, all);
}

TEST(I2PDatagramSocket, ManyGoOutAtOnceAlsoWhereNobodyHearsHimself)
{
	constexpr std::size_t COUNT = 1000; // one at a time they would need fifty seconds
	TwoEndpoints network({}, JAVA_MANNERS);
	const auto start = std::chrono::steady_clock::now();
	for (std::size_t i = 0; i < COUNT; ++i) {
		network.Send(100);
	}
	EXPECT_TRUE(network.loop.RunUntil([&] { return network.received.size() >= COUNT; }));
	// The limit lies below the time that sending one by one would take, so a sender that waits for
	// each fails here.
	EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(40));
}

TEST(I2PDatagramSocket, AQuietSessionLivesOnWhereNobodyHearsHimself)
{
	CDatagramSender::SetLongestSilence(std::chrono::milliseconds(60));
	TwoEndpoints network({}, JAVA_MANNERS);
	network.Send(1);
	EXPECT_TRUE(network.loop.RunUntil([&] { return !network.received.empty(); }));
	// RunUntil returns false when its time is up, so this idles for a full second, more than
	// sixteen times the permitted silence of 60 ms, and expects no loss.
	EXPECT_FALSE(
	    network.loop.RunUntil([&] { return network.sender.user.IsLost(); }, std::chrono::seconds(1)));
	CDatagramSender::SetLongestSilence(std::chrono::minutes(3));
}

TEST(I2PDatagramSocket, NoticesThatTheRouterHasForgottenIt)
{
	I2PNetwork network({}, {.keyEnd = std::chrono::seconds(1)});
	key_rest::SetLength({});
	CDatagramSender::SetLongestSilence(std::chrono::milliseconds(300));
	wxString key;
	{
		// The block ends the first endpoint, and only its key is kept for the second.
		Endpoint first;
		ASSERT_TRUE(network.loop.RunUntil([&] { return first.user.IsConnected(); }));
		key = first.socket->GetPrivKey();
	}
	Endpoint second(key); // dies with the first one
	ASSERT_TRUE(network.loop.RunUntil([&] { return second.user.IsConnected(); }));
	int sent = 0;
	EXPECT_TRUE(network.loop.RunUntil([&] {
		// The next one is sent only when as many have come back as were sent. Once the router has
		// forgotten the session, one stays out, nothing more is sent, and the socket has to find
		// out from the silence alone.
		if (second.user.Count(wxSOCKET_INPUT) == sent) {
			second.Send(second.socket->GetLocal(), SomeBytes(1));
			++sent;
		}
		return second.user.IsLost();
	}));
	EXPECT_EQ(second.socket->GetErrorCode(), I2PError::NobodyAnswers);
	CDatagramSender::SetLongestSilence(std::chrono::minutes(3));
}

TEST(I2PDatagramSocket, NoticesThatTheRouterHangs)
{
	wxI2PSessionSocket::SetLongestSilence(std::chrono::milliseconds(150));
	I2PNetwork network;
	const Endpoint endpoint;
	ASSERT_TRUE(network.loop.RunUntil([&] { return endpoint.user.IsConnected(); }));
	// A second without traffic is no loss while NAMING LOOKUP is answered. Taking away only that
	// answer brings the loss below, so this command serves as the sign of life.
	EXPECT_FALSE(network.loop.RunUntil([&] { return endpoint.user.IsLost(); }, std::chrono::seconds(1)));
	RouterFaults faults;
	faults.answers["NAMING LOOKUP"].line = "";
	network.router.SetFaults(faults);
	EXPECT_TRUE(network.loop.RunUntil([&] { return endpoint.user.IsLost(); }));
	EXPECT_EQ(endpoint.user.lastError, "The I2P router doesn't answer any more");
	wxI2PSessionSocket::SetLongestSilence(std::chrono::seconds(30));
}

TEST(I2PDatagramSocket, SurvivesARouterThatFallsSilentWhileTheMachineIsBusy)
{
	wxI2PSessionSocket::SetLongestSilence(std::chrono::milliseconds(60));
	I2PNetwork network;
	Endpoint endpoint;
	ASSERT_TRUE(network.loop.RunUntil([&] { return endpoint.user.IsConnected(); }));
	RouterFaults faults{.hasNoDatagramPort = true};
	faults.answers["NAMING LOOKUP"].line = "";
	faults.answers["DATAGRAM SEND"].line = "";
	network.router.SetFaults(faults);
	// The condition itself blocks the loop for 150 ms, longer than the permitted 60 ms, so each
	// time the loop resumes its timers are overdue while unanswered sends are still waiting.
	EXPECT_TRUE(network.loop.RunUntil([&] {
		endpoint.Send(endpoint.socket->GetLocal(), SomeBytes(1));
		std::this_thread::sleep_for(std::chrono::milliseconds(150)); // now several timers are due at once
		return endpoint.user.IsLost();
	}));
	wxI2PSessionSocket::SetLongestSilence(std::chrono::seconds(30));
}

TEST(I2PDatagramSocket, LargeOnesFollowEachOtherSlowly)
{
	I2PNetwork network({}, KIND_MANNERS);
	Endpoint self;
	ASSERT_TRUE(network.loop.RunUntil([&] { return self.user.IsConnected(); }));
	const auto start = std::chrono::steady_clock::now();
	for (int i = 0; i < 5; ++i) {
		self.Send(self.socket->GetLocal(), SomeBytes(7600));
	}
	ASSERT_TRUE(network.loop.RunUntil([&] { return self.user.Count(wxSOCKET_INPUT) == 5; }));
	// Five datagrams have four gaps between them, so 200 ms means at least 50 ms a gap on average.
	EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200));
}

TEST(I2PDatagramSocket, RefusesToSendToNobody)
{
	I2PNetwork network;
	Endpoint sender;
	ASSERT_TRUE(network.loop.RunUntil([&] { return sender.user.IsConnected(); }));
	// A name has no destination bytes to send to, so nothing is taken and the count is 0.
	EXPECT_EQ(sender.Send(CI2PAddress::FromString("name"), SomeBytes(1)), 0U);
	EXPECT_EQ(sender.socket->LastError(), wxSOCKET_INVSOCK);
}

TEST(I2PDatagramSocket, DropsWhatIsTooLargeAndGoesOn)
{
	I2PNetwork network({}, KIND_MANNERS);
	Endpoint receiver;
	ASSERT_TRUE(network.loop.RunUntil([&] { return receiver.user.IsConnected(); }));
	// A plain SAM session is used because the socket under test would itself drop anything above
	// 7600 bytes.
	SamSession peer(network.router.GetPort(), "DATAGRAM", "peer");
	const std::string to = "DATAGRAM SEND DESTINATION=" + receiver.socket->GetLocal().GetDestinationText();
	// 10240 is the largest size that is received, and 10241 the first that is dropped. The final 5
	// shows that the bytes of the dropped ones were consumed and not read as commands.
	for (const std::size_t size : {10240, 10241, 65535, 5}) {
		peer.control.Send(to + " SIZE=" + std::to_string(size) + "\n" + std::string(size, 'x'));
	}
	ASSERT_TRUE(network.loop.RunUntil([&] { return receiver.user.Count(wxSOCKET_INPUT) == 2; }));
	const CI2PAddress from = CI2PAddress::FromDestinationText(peer.destination);
	EXPECT_EQ(receiver.Receive(from).size(), 10240U);
	EXPECT_EQ(receiver.Receive(from).size(), 5U);
	// Only two were kept, so a third read finds nothing.
	EXPECT_EQ(receiver.Receive(CI2PAddress::null).size(), 0U);
}

TEST(I2PDatagramSocket, KeepsTheNewestWhenNobodyReads)
{
	I2PNetwork network({}, KIND_MANNERS);
	Endpoint self;
	ASSERT_TRUE(network.loop.RunUntil([&] { return self.user.IsConnected(); }));
	std::jthread([&] { // as the thread that shares out the bandwidth does
		for (std::size_t i = 1; i <= 150; ++i) {
			self.Send(self.socket->GetLocal(), SomeBytes(i));
		}
	})
	    .join();
	// Every arrival is reported, even where an older datagram has to give way to it.
	ASSERT_TRUE(network.loop.RunUntil([&] { return self.user.Count(wxSOCKET_INPUT) == 150; }));
	// The first read gives size 50: sizes 1 to 49 are gone, and the 101 from 50 to 150 remain.
	EXPECT_EQ(self.Receive(self.socket->GetLocal()), SomeBytes(50));
}

TEST(I2PDatagramSocket, AStrangerCannotEndTheSession)
{
	// The router and the session are temporaries that end with this line; only the text of the
	// destination is used later.
	const std::string stranger = SamSession(Router().GetPort(), "DATAGRAM", "stranger").destination;
	const std::string unusable = std::string(512, 'A') + "BQAE"; // not the null certificate
	// All zero bytes, which is the null address and so nobody's.
	const std::string nobody(516, 'A');
	RouterFaults faults;
	// One answer carries everything: a datagram before the session is ready, a reply whose address
	// can't be used, datagrams from two senders that can't be used, and a good one. No line break
	// follows a payload, so the socket must take exactly SIZE bytes to find the next line.
	faults.answers["NAMING LOOKUP"].line = //
	    "DATAGRAM RECEIVED DESTINATION=" + stranger +
	    " SIZE=5\nearlyNAMING REPLY RESULT=OK NAME=ME VALUE=" + unusable +
	    "\nDATAGRAM RECEIVED DESTINATION=" + unusable +
	    " SIZE=3\nbadDATAGRAM RECEIVED DESTINATION=" + nobody +
	    " SIZE=6\nnobodyDATAGRAM RECEIVED DESTINATION=" + stranger + " SIZE=4\ngood";
	I2PNetwork network(faults);
	Endpoint socket;
	ASSERT_TRUE(network.loop.RunUntil([&] { return socket.user.Count(wxSOCKET_INPUT) > 0; }));
	// Four bytes is the good datagram; had any of the three before it been queued, that one would
	// be read first.
	EXPECT_EQ(socket.Receive(CI2PAddress::FromDestinationText(stranger)).size(), 4U);
	EXPECT_TRUE(socket.socket->IsOk());
	// The address is taken from the start of the socket's own key, not from the VALUE in the
	// reply.
	EXPECT_EQ(socket.socket->GetLocal().GetText(), socket.socket->GetPrivKey().Left(516));
}

TEST(I2PDatagramSocket, FailsWithTheReasonThatTheRouterGave)
{
	// Each row replaces the answer to one command and leaves the others normal, so the failure
	// comes at that step. Version 3.1 is refused despite its OK, since the socket asks for exactly
	// 3.0. A DESTINATION within a message is blanked out before the user sees it, and an answer of
	// the wrong kind or with unusable keys ends as an unknown error.
	for (const auto& [command, answer, reason] : std::vector<std::array<const char*, 3>>{
	         {"HELLO VERSION", "HELLO REPLY RESULT=NOVERSION", "Bad SAM version in your I2P router"},
	         {"HELLO VERSION", "HELLO REPLY RESULT=OK VERSION=3.1", "Bad SAM version in your I2P router"},
	         {"DEST GENERATE", "DEST REPLY PUB=a", "DEST answer received without keys"},
	         {"SESSION CREATE", "SESSION STATUS RESULT=DUPLICATED_DEST", "Duplicated destination"},
	         {"SESSION CREATE", "SESSION STATUS RESULT=I2P_ERROR MESSAGE=no tunnels", "no tunnels"},
	         {"SESSION CREATE", "SESSION STATUS", "SESSION STATUS answer received with unknown status"},
	         {"SESSION CREATE", "WHAT IS THIS", "Failed parsing input from SAM"},
	         {"SESSION CREATE", "SESSION STATUS RESULT=I2P_ERROR MESSAGE=key DESTINATION=secret",
	             "key DESTINATION=..."},
	         {"SESSION CREATE", "STREAM STATUS RESULT=OK", "Unknown error"},
	         {"DEST GENERATE", "DEST REPLY PUB=a PRIV=a", "Unknown error"},
	     }) {
		RouterFaults faults;
		faults.answers[command].line = answer;
		I2PNetwork network(faults);
		Endpoint socket;
		ASSERT_TRUE(network.loop.RunUntil([&] { return socket.user.IsLost(); })) << answer;
		EXPECT_EQ(socket.user.lastError, reason);
		EXPECT_FALSE(socket.user.IsConnected());
	}
}

TEST(I2PDatagramSocket, SurvivesARouterThatGoesWhileItSends)
{
	I2PNetwork network;
	Endpoint socket;
	ASSERT_TRUE(network.loop.RunUntil([&] { return socket.user.IsConnected(); }));
	network.router.Restart();
	// The loop doesn't run between these sends, so the socket hasn't yet handled the loss and
	// writes to a router that has gone.
	for (int i = 0; i < 20; ++i) {
		socket.Send(socket.socket->GetLocal(), SomeBytes(7600));
	}
	ASSERT_TRUE(network.loop.RunUntil([&] { return socket.user.IsLost(); }));
}

TEST(I2PDatagramSocket, FailsWhenThereIsNoRouter)
{
	I2PNetwork network;
	// This must come before the endpoint is built, for the socket starts to connect then.
	I2PNetwork::UseRouter(1);
	Endpoint socket;
	ASSERT_TRUE(network.loop.RunUntil([&] { return socket.user.IsLost(); }));
	// The failure is reported exactly once.
	EXPECT_EQ(socket.user.Count(wxSOCKET_LOST), 1);
}

TEST(I2PDatagramSocket, CanWaitUntilItIsReady)
{
	I2PNetwork network;
	// The loop is never run here, so a blocking socket has to be ready when its constructor
	// returns.
	const SocketPointer<wxI2PDatagramSocket> socket(new wxI2PDatagramSocket({}, wxSOCKET_BLOCK));
	EXPECT_TRUE(socket->IsOk());
}

TEST(I2PDatagramSocket, KeepsItsKeyOutOfTheLog)
{
	// Puts itself in place of the session logger and restores the previous one when it goes. It is
	// declared before the network and the socket, so it also catches what they log while closing.
	struct AllLines : CSamLogger {
		~AllLines() override { g_samLoggers.session = previous; }
		void Log(SamLogLevel, const wxString& line) override { text += line; }
		bool IsEnabled(SamLogLevel) const override { return true; }
		CSamLogger* previous = std::exchange(g_samLoggers.session, this);
		wxString text;
	} log;
	I2PNetwork network;
	Endpoint socket;
	ASSERT_TRUE(network.loop.RunUntil([&] { return socket.user.IsConnected(); }));
	// The key begins with the public destination, which may be logged; only the part after it is
	// secret.
	const wxString secret = socket.socket->GetPrivKey().Mid(CI2PAddress::TEXT_SIZE);
	// An empty log would let the search below pass without proving anything.
	EXPECT_GT(log.text.length(), 1000U);
	// Wherever the cuts fall, one piece starts at one of these 16 places, and its first 8
	// characters would be found.
	for (std::size_t i = 0; i < 16; ++i) { // a dump cuts it into pieces of 16
		EXPECT_EQ(log.text.find(secret.Mid(i, 8)), wxString::npos);
	}
}
