/*
 * Tests a CRemoteConnect against daemons in the same process, over real sockets on 127.0.0.1. The
 * fixture listens on a port that the system picks, and whoever connects is handed to a Daemon,
 * whose script turns a request into a reply or into nothing. What the connection tells the user is
 * collected in one vector, from which the tests take the oldest entry first. A test waits by
 * running the event loop until a condition holds, and it must keep accepting, because the
 * connection calls again by itself after a break.
 */
#include "gui/mirror/RemoteConnect.h"

#include <map>

#include <gtest/gtest.h>

#include "libs/common/MD5Sum.h"
#include "libs/ec/cpp/LoginDigest.h"
#include "support/EventLoop.h"

namespace {

using namespace std::chrono_literals;

// The connection wants the MD5 hash in hex and not the password itself: the plain word "secret" is
// turned away before anybody is called.
const wxString PASSWORD = MD5Sum(wxString("secret")).GetHash();
constexpr uint64_t SALT = 0xAB;

/// A daemon that answers what the test says.
class Daemon : public CECVarkSocket {
public:
	using Script = std::function<std::optional<CECPacket>(const CECPacket& request)>;

	explicit Daemon(Script script) : CECVarkSocket(true), m_script(std::move(script)) {}

private:
	// A nullopt from the script leaves the request unanswered; the tests of silence and of broken
	// connections need that.
	std::optional<CECPacket> OnPacketReceived(const CECPacket& packet, uint32_t /*frameLength*/) override
	{
		return m_script(packet);
	}
	void OnOutputDone() override {}

	Script m_script;
};

struct Destroyer {
	void operator()(CECVarkSocket* socket) const { socket->InternalDestroy(); }
};

CECPacket Refusal(const char* reason)
{
	CECPacket refusal(EC_OP_AUTH_FAIL);
	refusal.AddTag(CECTag(EC_TAG_STRING, reason));
	return refusal;
}

/// Lets in who knows the password, and then repeats each request.
std::optional<CECPacket> Sound(const CECPacket& request)
{
	// The login takes two requests: the first is answered with the salt, the second brings a
	// digest made from the password hash and that salt. Only a digest that equals our own
	// calculation gets EC_OP_AUTH_OK.
	if (request.GetOpCode() == EC_OP_AUTH_REQ) {
		CECPacket salt(EC_OP_AUTH_SALT);
		salt.AddTag(CECTag(EC_TAG_PASSWORD_SALT, SALT));
		return salt;
	}
	if (request.GetOpCode() == EC_OP_AUTH_PASSWORD) {
		const CMD4Hash digest = request.GetTagByNameSafe(EC_TAG_PASSWORD_HASH).GetMD4Data();
		return digest == GetLoginDigest(PASSWORD, SALT) ? CECPacket(EC_OP_AUTH_OK) : Refusal("wrong");
	}
	// The echo keeps the opcode of the request, so a test can see from a reply which request it
	// belongs to.
	return request;
}

/// How a piece of news begins in the tests.
const std::map<ConnectionNews, wxString> MARKS{{ConnectionNews::Made, "+"}, {ConnectionNews::Refused, "-"},
    {ConnectionNews::Broken, "broken: "}, {ConnectionNews::Gone, "gone: "}};

class RemoteConnect : public testing::Test {
protected:
	RemoteConnect() { Listen(0); }

	void Listen(uint16_t wanted)
	{
		wxIPV4address address;
		address.Hostname("127.0.0.1");
		address.Service(wanted);
		EXPECT_TRUE(loop.RunUntil([&] { // a port that was ours may have gone to another program for a moment
			listener = std::make_unique<wxSocketServer>(address, wxSOCKET_REUSEADDR);
			return listener->IsOk();
		}));
		// With 0 wanted, the system has chosen the port, and only the bound socket knows which.
		// The tests hand this number to ConnectToCore, and to Listen again when a daemon comes
		// back.
		listener->GetLocal(address);
		port = address.Service();
	}
	/// What the user hears next.
	wxString WaitForNews()
	{
		EXPECT_TRUE(loop.RunUntil([&] { return !told.empty(); }));
		// When the wait has timed out, nothing is there to take: the test has failed already, and
		// an empty text is returned instead of touching the front of an empty vector.
		const wxString first = told.empty() ? wxString() : told.front();
		told.erase(told.begin(), told.begin() + (told.empty() ? 0 : 1));
		return first;
	}
	/// Whoever connects gets a daemon, until the user hears of it. Some only look whether anybody listens.
	wxString AcceptAndWaitForNews(const Daemon::Script& script)
	{
		std::unique_ptr<Daemon, Destroyer> next(new Daemon(script));
		EXPECT_TRUE(loop.RunUntil([&] {
			if (listener->AcceptWith(*next, false)) { // WaitForAccept may miss one for ever
				// The accepted socket replaces the last daemon, which is destroyed, and a new one
				// stands ready for the next caller. So daemon is the peer accepted last. Each gets
				// its own copy of the script, and a challenge remembered by Proving starts from 0
				// again.
				daemon = std::exchange(next, std::unique_ptr<Daemon, Destroyer>(new Daemon(script)));
			}
			return !told.empty();
		}));
		return WaitForNews();
	}
	wxString LogIn(const wxString& password, const Daemon::Script& script)
	{
		// A false means that the login was given up before any call, so no news will come and
		// waiting for it would only time out. Its cause has no mark in front, unlike the news.
		if (!connection->ConnectToCore("localhost", port, password)) {
			return connection->GetLoginMessage();
		}
		return AcceptAndWaitForNews(script);
	}
	/// The text of the refusal that comes for a request.
	void Ask(wxString& refusal)
	{
		// The handler writes through the reference when the reply or the refusal comes, so the
		// caller's string must live until then.
		connection->SendRequest(CECPacket(EC_OP_NOOP),
		    [&](const CECPacket& reply) { refusal = reply.GetTagByNameSafe(EC_TAG_STRING).GetStringData(); });
	}

	// The order of the members matters: they are destroyed from the last to the first, so the
	// connection, whose callback writes into told, goes before told does, and the loop goes last.
	EventLoop loop;
	std::vector<wxString> told;
	std::unique_ptr<CRemoteConnect, Destroyer> connection{new CRemoteConnect(
	    [this](ConnectionNews news, const wxString& message) {
		    // Trying has no entry in MARKS, and at() would throw for it.
		    if (news != ConnectionNews::Trying) {
			    told.push_back(MARKS.at(news) + message);
		    }
	    },
	    true, {.silence = 2s, .nextTry = 20ms, .restart = 100ms})};
	std::unique_ptr<wxSocketServer> listener;
	std::unique_ptr<Daemon, Destroyer> daemon;
	uint16_t port = 0;
};

const char* const WELCOME = "+Succeeded! Connection established.";
const char* const LOST = "broken: The connection to Orvex is lost. It is made anew.";
const char* const SILENT = "broken: Orvex doesn't answer. The connection is made anew.";

/// Lets everybody in, but says nothing afterwards.
std::optional<CECPacket> Silent(const CECPacket& request)
{
	const bool isLogin = request.GetOpCode() == EC_OP_AUTH_REQ || request.GetOpCode() == EC_OP_AUTH_PASSWORD;
	return isLogin ? Sound(request) : std::nullopt;
}

/// Proves that it knows the password, as the real one does.
Daemon::Script Proving()
{
	return [challenge = uint64_t{0}](const CECPacket& request) mutable {
		std::optional<CECPacket> reply = Sound(request);
		if (request.GetOpCode() == EC_OP_AUTH_REQ) {
			// The challenge comes with the first request, but the proof is due with the welcome,
			// so the script has to remember it in between. A wrong password gets the refusal
			// without any proof.
			challenge = request.GetTagByNameSafe(EC_TAG_CHALLENGE).GetInt();
		} else if (reply->GetOpCode() == EC_OP_AUTH_OK) {
			reply->AddTag(CECTag(EC_TAG_PASSWORD_HASH, GetDaemonDigest(PASSWORD, challenge)));
		}
		return reply;
	};
}

/// Knows no password, lets the window answer its own challenge, and welcomes it with that.
Daemon::Script Pretending()
{
	return [](const CECPacket& request) {
		if (request.GetOpCode() == EC_OP_AUTH_REQ) {
			CECPacket salt(EC_OP_AUTH_SALT);
			// The salt is the window's own challenge, so the window answers with a login digest
			// over that very number. Sent back as proof, it would pass only if GetLoginDigest and
			// GetDaemonDigest agreed for the same input; the tests expect that it doesn't pass.
			salt.AddTag(CECTag(EC_TAG_PASSWORD_SALT, request.GetTagByNameSafe(EC_TAG_CHALLENGE).GetInt()));
			return std::optional(salt);
		}
		CECPacket welcome(EC_OP_AUTH_OK);
		welcome.AddTag(
		    CECTag(EC_TAG_PASSWORD_HASH, request.GetTagByNameSafe(EC_TAG_PASSWORD_HASH).GetMD4Data()));
		return std::optional(welcome);
	};
}

/// As if he came through a tunnel, which has another port.
std::optional<CECPacket> Tunnelled(const CECPacket& request)
{
	std::optional<CECPacket> reply = Sound(request);
	if (reply->GetOpCode() == EC_OP_AUTH_OK) {
		// Port 1 is not the one the window's socket has, and from that difference the connection
		// concludes that it isn't talking to its own machine.
		reply->AddTag(CECTag(EC_TAG_CLIENT_PORT, 1U));
	}
	return reply;
}

} // namespace

TEST_F(RemoteConnect, EachReplyGoesToWhoAskedForIt)
{
	EXPECT_EQ(LogIn(PASSWORD, Sound), WELCOME);
	EXPECT_TRUE(connection->IsConnectedToLocalMachine());
	std::vector<int> replies;
	const auto remember = [&](const CECPacket& reply) { replies.push_back(reply.GetOpCode()); };
	connection->SendRequest(CECPacket(EC_OP_GET_UPDATE), remember);
	// This reply has a handler of its own that drops it. If replies went to the wrong handler,
	// EC_OP_NOOP would turn up in the list or one of the others would be missing.
	connection->SendRequest(CECPacket(EC_OP_NOOP), [](const CECPacket&) {});
	connection->SendRequest(CECPacket(EC_OP_GET_LOG), remember);
	EXPECT_TRUE(loop.RunUntil([&] { return replies.size() == 2; }));
	EXPECT_EQ(replies, (std::vector<int>{EC_OP_GET_UPDATE, EC_OP_GET_LOG}));
}

TEST_F(RemoteConnect, WhatCannotBeAPasswordIsNotSent)
{
	for (const auto& [password, fault] : std::vector<std::pair<wxString, wxString>>{
	         {"", "You must specify a non-empty password."},
	         {"D495655882F9D46F63A4F23FEACB0C09", "You must specify a non-empty password."},
	         {wxString('0', 32), "You must specify a non-empty password."},
	         {"secret", "Invalid password, not a MD5 hash!"},
	     }) {
		EXPECT_EQ(LogIn(password, Sound), fault) << password;
	}
}

TEST_F(RemoteConnect, WithoutAHostOrAPortNobodyIsCalled)
{
	EXPECT_FALSE(connection->ConnectToCore("", port, PASSWORD));
	EXPECT_EQ(connection->GetLoginMessage(), "No host was named.");
	EXPECT_FALSE(connection->ConnectToCore("localhost", 0, PASSWORD));
	EXPECT_EQ(connection->GetLoginMessage(), "The port must be a number from 1 to 65535.");
}

TEST_F(RemoteConnect, ARefusedLoginIsToldOnceWithItsCause)
{
	const auto refuse = [](CECPacket refusal) {
		return [refusal](const CECPacket& /*request*/) { return std::optional(refusal); };
	};
	// The window's own version must lie between 0x0203 and 0x0205, as the first is told as older
	// and the second as newer. When the protocol version moves, both numbers have to move with it.
	const auto withVersion = [](uint32_t version) {
		CECPacket refusal = Refusal("Invalid protocol version.");
		refusal.AddTag(CECTag(EC_TAG_PROTOCOL_VERSION, version));
		return refusal;
	};
	for (const auto& [script, cause] : std::vector<std::pair<Daemon::Script, wxString>>{
	         {refuse(Refusal("wrong")), "-External Connection: Access denied because: wrong"},
	         {refuse(Refusal(std::string(1000, 'a').c_str())),
	             "-External Connection: Access denied because: " + wxString('a', 300) + L"\u2026"},
	         {refuse(Refusal(std::string(1'000'000, 'a').c_str())), "-What listens there isn't Orvex."},
	         {refuse(withVersion(0x0203)),
	             "-The Orvex there is older than this program. Both must have the same version."},
	         {refuse(withVersion(0x0205)),
	             "-This program is older than the Orvex there. Both must have the same version."},
	         {[this](const CECPacket&) {
		          // Written past the packet layer, so the window receives bare text where it
		          // expects a frame. The daemon was put in its place when it was accepted, before
		          // its script could be asked.
		          daemon->InternalWrite("HTTP/1.1 400 Bad Request", 24);
		          return std::nullopt;
	          },
	             "-What listens there isn't Orvex."},
	         {[](const CECPacket&) { return std::nullopt; },
	             "-The connection was taken, but nobody answers. Is that Orvex?"},
	     }) {
		EXPECT_EQ(LogIn(PASSWORD, script), cause);
		// A second piece of news might still be queued; without this turn of the loop the check
		// below would pass merely because it had not arrived yet.
		loop.RunPending();
		EXPECT_TRUE(told.empty());
	}
}

TEST_F(RemoteConnect, AHostWithoutADaemonIsNamedWithTheCause)
{
	listener.reset();
	for (const auto& [host, cause] : std::vector<std::pair<wxString, wxString>>{
	         {"no.such.host.invalid", "-Unknown host"},
	         {"::1", "-::1 has no IPv4 address, and Orvex needs one."},
	         {"localhost",
	             wxString::Format("-Nobody listens at localhost:%d. Is Orvex running there, and is this "
	                              "its port?",
	                 int{port})},
	     }) {
		// The call itself succeeds even for a host that can't be reached: the cause follows as
		// news.
		ASSERT_TRUE(connection->ConnectToCore(host, port, PASSWORD));
		EXPECT_EQ(WaitForNews(), cause);
	}
}

TEST_F(RemoteConnect, ABrokenConnectionComesBackAndWhoeverWaitsIsTold)
{
	const std::vector<std::pair<std::function<void(Daemon&)>, const char*>> ends{
	    {[](Daemon& peer) { peer.CloseConnection(); }, LOST},
	    {[](Daemon& peer) { peer.InternalWrite("\0\0\0\0\0\0\0\1\1", 9); }, LOST}, // no frame
	    {[](Daemon& /*peer*/) {}, SILENT},
	};
	EXPECT_EQ(LogIn(PASSWORD, Silent), WELCOME);
	for (const auto& [end, news] : ends) {
		wxString waiting;
		wxString late;
		// One request is open when the connection ends, the other is made after it, and each is
		// refused with its own text. Silent must be the script here, since Sound would have
		// answered the first one. Nobody accepts the new call until the end of the round, so the
		// second can't slip into a new connection.
		Ask(waiting);
		end(*daemon);
		EXPECT_EQ(WaitForNews(), news);
		Ask(late);
		EXPECT_TRUE(connection->IsRequestQueueFull());
		EXPECT_TRUE(loop.RunUntil([&] { return !late.empty(); }));
		EXPECT_EQ(waiting, "The connection broke before Orvex had confirmed this.");
		EXPECT_EQ(late, "There is no connection to Orvex now: this was not done.");
		EXPECT_EQ(AcceptAndWaitForNews(Silent), WELCOME);
	}
}

TEST_F(RemoteConnect, WhatWasNotDoneIsTheLastThatTheUserHearsOfABreak)
{
	EXPECT_EQ(LogIn(PASSWORD, Silent), WELCOME);
	// The handler writes into the same vector as the news, so the order there shows which of the
	// two the user hears first.
	connection->SendRequest(
	    CECPacket(EC_OP_NOOP), [&](const CECPacket& /*reply*/) { told.emplace_back("refused"); });
	daemon->CloseConnection();
	EXPECT_EQ(WaitForNews(), LOST);
	EXPECT_EQ(WaitForNews(), "refused");
}

TEST_F(RemoteConnect, ALongAnswerOverASlowLineIsNoSilence)
{
	const auto answerSlowly = [this](const CECPacket& request) {
		return request.GetOpCode() == EC_OP_NOOP ? std::nullopt : Sound(request);
	};
	EXPECT_EQ(LogIn(PASSWORD, answerSlowly), WELCOME);
	bool isAnswered = false;
	connection->SendRequest(CECPacket(EC_OP_NOOP), [&](const CECPacket& reply) {
		EXPECT_EQ(reply.GetOpCode(), EC_OP_NOOP);
		isAnswered = true;
	});
	// Eleven bytes with 400ms before each take 4.4s, more than the 2s of silence allowed, yet no
	// single gap reaches 2s. The length is given because the text contains zeros and would
	// otherwise end at the first. Each failed wait is the pause and also shows that no break was
	// told.
	for (const char byte : std::string("\0\0\0\x20\0\0\0\3\1\0\0", 11)) {
		EXPECT_FALSE(loop.RunUntil([&] { return !told.empty(); }, 400ms)) << "in all twice as long";
		daemon->InternalWrite(&byte, 1);
	}
	EXPECT_TRUE(loop.RunUntil([&] { return isAnswered; }));
}

TEST_F(RemoteConnect, OnlyADaemonThatHasClosedItAndIsNotThereAnyMoreIsGone)
{
	EXPECT_EQ(LogIn(PASSWORD, Sound), WELCOME);
	// The listener goes first: if it were still open when the connection breaks, the next call
	// would find somebody there.
	listener.reset();
	daemon->CloseConnection();
	EXPECT_EQ(WaitForNews(), LOST);
	EXPECT_TRUE(WaitForNews().StartsWith("gone: Nobody listens at"));

	Listen(port);
	EXPECT_EQ(LogIn(PASSWORD, Tunnelled), WELCOME);
	EXPECT_FALSE(connection->IsConnectedToLocalMachine());
	listener.reset();
	daemon->CloseConnection();
	EXPECT_EQ(WaitForNews(), LOST);
	// 300ms is three times the restart time set in the fixture, so "gone" would have been told by
	// now. The connection goes on trying instead and returns below without a new ConnectToCore.
	EXPECT_FALSE(loop.RunUntil([&] { return !told.empty(); }, 300ms)) << "only the tunnel has ended";
	Listen(port);
	EXPECT_EQ(AcceptAndWaitForNews(Sound), WELCOME);
}

TEST_F(RemoteConnect, WhoeverTakesThePortOfADaemonIsNotTakenForIt)
{
	EXPECT_EQ(LogIn(PASSWORD, Proving()), WELCOME);
	daemon->CloseConnection();
	EXPECT_EQ(WaitForNews(), LOST);
	// Accepted by hand, because AcceptAndWaitForNews would demand news, and here none may come.
	// The window has seen a proof from the first daemon and passes over this one without a word.
	std::unique_ptr<Daemon, Destroyer> impostor(new Daemon(Pretending()));
	EXPECT_TRUE(loop.RunUntil([&] { return listener->AcceptWith(*impostor, false); }));
	// The message is evaluated only if the check fails, and then told has an entry, so front() is
	// valid.
	EXPECT_FALSE(loop.RunUntil([&] { return !told.empty(); }, 300ms)) << told.front();
	EXPECT_EQ(AcceptAndWaitForNews(Proving()), WELCOME);

	// A login that the user asks for ends with a refusal he can read, unlike the attempt above
	// that the connection made by itself.
	ASSERT_TRUE(connection->ConnectToCore("127.0.0.1", port, PASSWORD, true));
	EXPECT_TRUE(
	    AcceptAndWaitForNews(Pretending()).StartsWith("-What listens there doesn't know your password."));
}
