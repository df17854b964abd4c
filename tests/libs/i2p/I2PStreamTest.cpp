/*
 * Tests streams from both ends, with the sockets talking to a router in the same program.
 * ListeningNetwork creates the network and then a Listener, whose session also carries outgoing
 * streams. A StreamEnd is either the end that a test opens or the one that the Listener accepts.
 * The usual path is Connect, a connection event at the listener, Accept, the word "welcome", and
 * its arrival at the caller. Events are handled while the loop runs, so results are awaited with
 * RunUntil.
 */
#include <deque>
#include <thread>

#include <gtest/gtest.h>

#include "libs/i2p/I2PNetwork.h"
#include "libs/i2p/SamCommands.h"
#include "support/SamClient.h"

namespace {

/// One end of a stream, with all that arrived there.
struct StreamEnd {
	// The socket held until now is given up here, so the handler has to be set again for the new
	// one.
	void Use(SocketPointer<wxI2PSocketClient> stream)
	{
		socket = std::move(stream);
		user.Use(*socket);
	}

	void Say(const std::string& text)
	{
		EXPECT_EQ(socket->Write(text.data(), static_cast<uint32_t>(text.size())), text.size());
	}

	void OnEvent(CI2PSocketEvent& event)
	{
		if (event.GetSocketEvent() == wxSOCKET_INPUT) {
			char bytes[10000];
			// One event reads 10000 bytes at most, and the rest has to be announced by further
			// events. A text of 3,000,000 bytes needs at least 300 of them.
			received.append(bytes, socket->Read(bytes, sizeof(bytes)));
		}
	}

	// The lambda keeps the address of this object, which therefore must stay where it was created.
	// The socket is declared after its user, so it is let go first, while its handler still
	// exists.
	SocketUser user{[this](CI2PSocketEvent& event) { OnEvent(event); }};
	SocketPointer<wxI2PSocketClient> socket{new wxI2PSocketClient};
	std::string received;
};

/// Takes every stream, and greets the peer.
struct Listener {
	explicit Listener(const wxString& privateKey = {}) : socket(new wxI2PSocketServer(privateKey))
	{
		user.Use(*socket);
	}

	void OnEvent(CI2PSocketEvent& event)
	{
		// The first connection event tells that the session is ready: exchange returns false and
		// no stream is accepted. From the second one on it returns true, and each event stands for
		// a stream that waits for Accept.
		if (event.GetSocketEvent() == wxSOCKET_CONNECTION && std::exchange(isReady, true)) {
			streams.emplace_back().Use(socket->Accept());
			streams.back().Say("welcome");
		}
	}

	bool isReady = false;
	// A deque creates the ends in place and doesn't move them when it grows at its end. Their
	// handlers and the references held by tests depend on that.
	std::deque<StreamEnd> streams;
	SocketUser user{[this](CI2PSocketEvent& event) { OnEvent(event); }};
	SocketPointer<wxI2PSocketServer> socket;
};

/// A listener, whose session also carries the streams that the test opens.
struct ListeningNetwork : I2PNetwork {
	explicit ListeningNetwork(const RouterFaults& faults = {}, const RouterManners& manners = {})
	    : I2PNetwork(faults, manners)
	{
		// The test body starts with a session that is ready; without one, Connect would fail at
		// once.
		EXPECT_TRUE(loop.RunUntil([&] { return listener.isReady; }));
	}

	void Connect(StreamEnd& end)
	{
		end.user.Use(*end.socket);
		// False is also the result of a refusal. Only the missing error shows that the request is
		// under way.
		EXPECT_FALSE(end.socket->Connect(listener.socket->GetLocal())) << "the answer comes as an event";
		EXPECT_EQ(end.socket->LastError(), wxSOCKET_NOERROR);
	}

	void WaitForAccepts(long wanted)
	{
		// Kept outside the lambda, because each round adds just the accepts among the commands
		// taken in that round.
		long accepts = 0;
		EXPECT_TRUE(loop.RunUntil([&] {
			accepts += std::ranges::count_if(router.TakeCommands(),
			    [](const std::string& line) { return line.starts_with("STREAM ACCEPT"); });
			return accepts >= wanted;
		}));
	}

	// Created after the base class, which tells the sockets the router's port, and destroyed
	// before it, while the router and the loop still exist.
	Listener listener;
};

} // namespace

TEST(I2PStream, CarriesEveryByteHoweverTheRouterCutsThem)
{
	RouterFaults joined;
	joined.answers["STREAM CONNECT"].withNext = true;
	joined.answers["STREAM ACCEPT"].withNext = true;
	// The same exchange runs with a router without faults, with pieces of 100 bytes, which make 50
	// out of the 5000 bytes of text, and with withNext set for the answers to both stream
	// commands.
	for (const RouterFaults& faults : {RouterFaults{}, RouterFaults{.pieceSize = 100}, joined}) {
		ListeningNetwork network(faults);
		StreamEnd caller;
		network.Connect(caller);
		// The comparison is exact: a lost or doubled byte, or a bit of the router's answer taken
		// for data, would keep it false until the time is up.
		ASSERT_TRUE(network.loop.RunUntil([&] { return caller.received == "welcome"; }));
		EXPECT_EQ(caller.user.Count(wxSOCKET_CONNECTION), 1);
		EXPECT_EQ(caller.socket->GetPeer(), network.listener.socket->GetLocal());

		// The greeting has arrived, so the listener has already stored its end and at(0) finds it.
		StreamEnd& called = network.listener.streams.at(0);
		EXPECT_EQ(called.socket->GetPeer(), caller.socket->GetLocal());
		const std::string text(5000, 'x');
		caller.Say(text);
		ASSERT_TRUE(network.loop.RunUntil([&] { return called.received == text; }));
		caller.socket->Close();
		ASSERT_TRUE(network.loop.RunUntil([&] { return called.user.IsLost(); }));
	}
}

TEST(I2PStream, AThousandOneAfterTheOther)
{
	ListeningNetwork network;
	for (int i = 0; i < 1000; ++i) {
		StreamEnd caller;
		network.Connect(caller);
		ASSERT_TRUE(network.loop.RunUntil([&] { return caller.received == "welcome"; })) << i;
		// Drops the listener's end, as the end of the round drops the caller's, so streams don't
		// pile up over the thousand rounds.
		network.listener.streams.clear();
	}
}

TEST(I2PStream, AHundredAtOnce)
{
	ListeningNetwork network;
	std::deque<StreamEnd> callers(100);
	// Connect doesn't wait for the answer, so all hundred requests are made before the loop
	// handles the first event.
	for (StreamEnd& caller : callers) {
		network.Connect(caller);
	}
	ASSERT_TRUE(network.loop.RunUntil([&] {
		return std::ranges::all_of(
		    callers, [](const StreamEnd& caller) { return caller.received == "welcome"; });
	}));
}

TEST(I2PStream, ARefusedOneIsLostOnce)
{
	RouterFaults faults;
	faults.answers["STREAM CONNECT"].line = "STREAM STATUS RESULT=CANT_REACH_PEER";
	ListeningNetwork network(faults);
	StreamEnd caller;
	network.Connect(caller);
	EXPECT_FALSE(caller.socket->WaitOnConnect());
	// Handles the events that are still queued after the wait, so a second loss would be counted,
	// too.
	network.loop.RunPending();
	EXPECT_EQ(caller.user.Count(wxSOCKET_LOST), 1);
	EXPECT_EQ(caller.user.lastError, "Can't reach peer");
	EXPECT_FALSE(caller.user.IsConnected());
	// With a null buffer this also shows that a lost socket copies nothing.
	EXPECT_EQ(caller.socket->Read(nullptr, 1), 0U);
}

TEST(I2PStream, CanBeWaitedFor)
{
	ListeningNetwork network;
	const SocketPointer<wxI2PSocketClient> caller(new wxI2PSocketClient);
	SamSession peer(network.router.GetPort(), "STREAM", "peer");
	// The peer has to accept before the caller connects: the next call blocks, and nothing in this
	// thread could do it meanwhile.
	const SamClient accepter = peer.Accept();
	// With true as second argument the result comes from Connect itself, and the event loop isn't
	// run.
	EXPECT_TRUE(caller->Connect(CI2PAddress::FromDestinationText(peer.destination), true));
}

TEST(I2PStream, NeedsASessionThatIsReady)
{
	I2PNetwork network;
	// The session ends with this statement and only its address stays. That is enough, as both
	// attempts below have to fail before a peer matters.
	const CI2PAddress peer =
	    CI2PAddress::FromDestinationText(SamSession(network.router.GetPort(), "STREAM", "peer").destination);
	StreamEnd caller;
	caller.user.Use(*caller.socket);
	EXPECT_FALSE(caller.socket->Connect(peer));
	EXPECT_EQ(caller.socket->LastError(), wxSOCKET_INVSOCK);

	// The session has been asked for, but no event has been handled yet, so it isn't ready when
	// the early one connects.
	const Listener listener;
	StreamEnd early;
	early.user.Use(*early.socket);
	EXPECT_FALSE(early.socket->Connect(peer));
	ASSERT_TRUE(network.loop.RunUntil([&] { return listener.isReady; }));
	// A connect that failed at once has told so by its result and must not send a lost event
	// later, when the session is ready.
	EXPECT_FALSE(caller.user.IsLost() || early.user.IsLost());
}

TEST(I2PStream, OtherThreadsMayWrite)
{
	ListeningNetwork network;
	StreamEnd caller;
	network.Connect(caller);
	ASSERT_TRUE(network.loop.RunUntil([&] { return caller.received == "welcome"; }));
	const std::string text(3'000'000, 'y');
	// Declared after the text and the caller, so it is joined before they are destroyed.
	std::jthread writer([&] {
		for (std::size_t written = 0; written < text.size();) {
			// Write may take just a part, or nothing while there is no room. The loop goes on
			// behind what was taken, and yields to let the bytes drain.
			written +=
			    caller.socket->Write(text.data() + written, static_cast<uint32_t>(text.size() - written));
			std::this_thread::yield();
		}
	});
	StreamEnd& called = network.listener.streams.at(0);
	// Compares sizes while waiting and the three million bytes just once, afterwards.
	ASSERT_TRUE(network.loop.RunUntil([&] { return called.received.size() == text.size(); }));
	EXPECT_EQ(called.received, text);
}

TEST(I2PStream, IsNotTakenForSlowWhileTheMainThreadIsBusy)
{
	ListeningNetwork network;
	StreamEnd caller;
	network.Connect(caller);
	ASSERT_TRUE(network.loop.RunUntil([&] { return caller.received == "welcome"; }));
	// The thread is joined at once, and the main thread handles no event between the write and the
	// flush. FlushOutput thus has to succeed without help from the loop.
	std::jthread([&] { caller.Say("text"); }).join();
	EXPECT_TRUE(caller.socket->FlushOutput());
	StreamEnd& called = network.listener.streams.at(0);
	EXPECT_TRUE(network.loop.RunUntil([&] { return called.received == "text"; }));
}

TEST(I2PSocketServer, HearsThatTheRouterHasForgottenIt)
{
	RouterFaults faults;
	// The router answers the caller, but the id it doesn't know is that of the listener's session.
	// So the listener has to be told of the loss, though its own connection brought no error.
	faults.answers["STREAM CONNECT"].line = "STREAM STATUS RESULT=INVALID_ID";
	ListeningNetwork network(faults);
	StreamEnd caller;
	network.Connect(caller);
	ASSERT_TRUE(network.loop.RunUntil([&] { return network.listener.user.IsLost(); }));
	EXPECT_FALSE(network.listener.socket->IsOk());
}

TEST(I2PSocketServer, ComesBackUnderAnotherIdWhenItsOwnIsTaken)
{
	I2PNetwork network({}, KIND_MANNERS);
	const wxString key = wxString(SamSession(network.router.GetPort(), "STREAM", "a").privateKey);
	// The id is made from the key, so a foreign session can take it before the listener asks for
	// it.
	const std::string id = sam_command::MakeSessionId(key).utf8_string();
	const SamSession old(network.router.GetPort(), "STREAM", id, key.utf8_string());
	const Listener refused(key);
	ASSERT_TRUE(network.loop.RunUntil([&] { return refused.user.IsLost(); }));
	EXPECT_EQ(refused.user.lastError, "Duplicated ID");

	// The old session still lives and holds the first id, so getting ready with the same key
	// proves that another id was used.
	const Listener listener(key);
	ASSERT_TRUE(network.loop.RunUntil([&] { return listener.isReady; }));
	StreamEnd caller;
	caller.user.Use(*caller.socket);
	caller.socket->Connect(CI2PAddress::FromDestinationText(old.destination));
	EXPECT_TRUE(network.loop.RunUntil([&] { return caller.user.IsConnected(); }));
}

TEST(I2PSocketServer, LeavesItsKeyARestBeforeItComesBack)
{
	// The network sets the rest to twice this time, 400 ms.
	I2PNetwork network({}, {.keyEnd = std::chrono::milliseconds(200)});
	wxString key;
	{
		const Listener first;
		ASSERT_TRUE(network.loop.RunUntil([&] { return first.isReady; }));
		key = first.socket->GetPrivKey();
	}
	const Listener again(key);
	ASSERT_TRUE(network.loop.RunUntil([&] { return again.isReady; }));
	// Nothing may happen here, so the wait has to run out. Its 300 ms are longer than the keyEnd
	// of 200 ms, so a late end of the first session would fall into it.
	EXPECT_FALSE(network.loop.RunUntil([&] { return again.user.IsLost(); }, std::chrono::milliseconds(300)));
	const SamSession peer(network.router.GetPort(), "STREAM", "peer");
	SamClient caller = peer.Connect(again.socket->GetLocal().GetDestinationText());
	EXPECT_TRUE(network.loop.RunUntil([&] { return !again.streams.empty(); }));
}

TEST(I2PSocketServer, ComesBackWhileItsOldStreamsAreStillThere)
{
	ListeningNetwork network({}, KIND_MANNERS);
	StreamEnd caller;
	network.Connect(caller);
	ASSERT_TRUE(network.loop.RunUntil([&] { return caller.received == "welcome"; }));
	network.router.Restart();
	ASSERT_TRUE(
	    network.loop.RunUntil([&] { return network.listener.user.IsLost() && caller.user.IsLost(); }));

	// The lost listener, its stream and the caller still exist as objects. They must not keep the
	// key from being used again.
	Listener again(network.listener.socket->GetPrivKey());
	ASSERT_TRUE(network.loop.RunUntil([&] { return again.isReady; }));
	EXPECT_EQ(again.socket->GetLocal(), network.listener.socket->GetLocal());
	// This third listener is refused by its constructor already, without a run of the loop,
	// because the second one holds the key.
	EXPECT_TRUE(Listener(again.socket->GetPrivKey()).socket->Error()) << "the key is in use";
}

TEST(I2PSocketServer, GoesOnAfterAnAcceptThatFailed)
{
	const std::string notNullCertificate = std::string(512, 'A').append("BQAE");
	// None of these answers brings a stream: an error, an OK with nothing behind it, and two with
	// a peer that isn't accepted as an address, where the connection stays open and the listener
	// has to give it up by itself.
	for (const RouterAnswer& answer : std::vector<RouterAnswer>{
	         {.line = "STREAM STATUS RESULT=I2P_ERROR"},
	         {.line = "STREAM STATUS RESULT=OK"},
	         {.line = "STREAM STATUS RESULT=OK\n" + notNullCertificate, .staysOpen = true},
	         {.line = "STREAM STATUS RESULT=OK\nnobody", .staysOpen = true},
	     }) {
		RouterFaults faults;
		faults.answers["STREAM ACCEPT"] = answer;
		ListeningNetwork network(faults);
		// The second accept shows that the listener asked again after the first had failed. Only
		// then are the faults removed, so that a later accept can succeed.
		network.WaitForAccepts(2);
		network.router.SetFaults({});
		StreamEnd caller;
		network.Connect(caller);
		ASSERT_TRUE(network.loop.RunUntil([&] { return caller.received == "welcome"; }));
		EXPECT_FALSE(network.listener.user.IsLost());
	}
}

TEST(I2PSocketServer, AStreamWaitsForTheHandlerThatComesLater)
{
	ListeningNetwork network;
	// The router needs an accept that is waiting before the peer connects.
	network.WaitForAccepts(1);
	// From here on the listener's handler hears nothing, so the stream arrives without being
	// announced to anybody.
	network.listener.socket->Notify(false);
	SamSession peer(network.router.GetPort(), "STREAM", "peer");
	SamClient caller = peer.Connect(network.listener.socket->GetLocal().GetDestinationText());
	EXPECT_EQ(caller.ReadLine(), "STREAM STATUS RESULT=OK");
	network.loop.RunPending();

	SocketUser later;
	later.Use(*network.listener.socket);
	ASSERT_TRUE(network.loop.RunUntil([&] { return later.IsConnected(); }));
	// One stream came, so the first call gets it and the second finds nothing.
	EXPECT_TRUE(network.listener.socket->Accept());
	EXPECT_FALSE(network.listener.socket->Accept());
}
