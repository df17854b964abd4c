/*
 * Runs a whole daemon listener on the loopback address and talks to it through real sockets,
 * either with RemoteClient, which speaks in packets, or with ByteClient, which sends raw bytes.
 * The clients are given the server's event loop, and the daemon gets on only while that loop runs:
 * RunPending() lets it handle what is waiting, RunUntil() goes on until a condition holds. Short
 * times passed to RemoteServer keep the tests quick. ListenAt() adds a second listener to the same
 * daemon for the cases where an address or port can't be had.
 */
#include <filesystem>
#include <fstream>
#include <sstream>

#include <gtest/gtest.h>
#include <unistd.h>

#include "RemoteClient.h"
#include "RemoteServer.h"
#include "libs/platform/Clock.h"
#include "libs/platform/Socket.h"
#include "support/DescriptorLimit.h"
#include "support/OtherUser.h"

using namespace std::chrono_literals;

namespace {

/// Whether the system will ask the other side, when it is silent, if it is still there.
bool IsWatched(uint16_t localPort)
{
	std::ifstream connections("/proc/self/net/tcp");
	const std::string local = wxString::Format("0100007F:%04X", localPort).ToStdString();
	for (std::string line; std::getline(connections, line);) {
		std::istringstream fields(line);
		std::string number, from, to, state, queues, timer;
		fields >> number >> from >> to >> state >> queues >> timer;
		if (from == local && state == "01") {
			return timer.starts_with("02:");
		}
	}
	return false;
}

// The listing itself holds a descriptor open and counts it, so only the difference between two
// calls means something.
long OpenFiles()
{
	return std::distance(
	    std::filesystem::directory_iterator("/proc/self/fd"), std::filesystem::directory_iterator());
}

/// Of the next file or socket that is opened.
rlim_t GetNextDescriptor()
{
	// dup() takes the lowest free number. Used as the limit on descriptors, that number leaves no
	// room for another one. Descriptor 0 must be open for this.
	const int next = dup(0);
	close(next);
	return static_cast<rlim_t>(next);
}

/// A second listener of the same daemon. The file tells where it listens.
ExternalConn ListenAt(RemoteServer& server, const char* host, uint16_t port, const std::string& addressFile)
{
	wxIPV4address address;
	address.Hostname(host);
	address.Service(port);
	wxString message;
	return {RemoteServices{server.core, server.settings.Prefs(), server.statistics, server.transfers},
	    address, message, {.login = 10min, .nextTry = 10ms}, CPath(wxString::FromUTF8(addressFile))};
}

} // namespace

TEST(ExternalConn, ARemoteControlLogsInWithTheseBytes)
{
	RemoteServer server;
	ByteClient client(server.loop, server.Port());
	client.Send(
	    "00000020 0000001e 02 0003 0200 06 00000002 7400 0202 06 00000002 3100 0004 03 00000002 0204");
	std::vector<uint8_t> answer = client.Receive(26);
	// The salt differs from run to run, so it is read out first and then cut off. The answer has 8
	// bytes of header and 0x12 = 18 of content, 26 in all; without the 8 of the salt 18 remain,
	// which can be compared exactly.
	const CECPacket salt = ReadPacket(std::span(answer).subspan(8), false);
	answer.resize(18);
	EXPECT_EQ(answer, FromHex("00000020 00000012 4f 0001 0016 05 00000008"));

	const CMD4Hash digest =
	    GetLoginDigest(RemoteServer::Password(), salt.GetTagByNameSafe(EC_TAG_PASSWORD_SALT).GetInt());
	// The length counts what follows the header: 10 bytes up to the digest and its own 16 make
	// 0x1a = 26.
	client.Send("00000020 0000001a 50 0001 0002 09 00000010" + digest.Encode().ToStdString());
	EXPECT_EQ(client.Receive(26), FromHex("00000020 00000012 04 0001 0a16 06 00000008 322e332e322e3500"));
	client.Close();
	EXPECT_TRUE(server.loop.RunUntil([&] { return server.log.Contains("External connection closed."); }));
}

TEST(ExternalConn, RefusedLoginsLeaveNoOpenFilesAndFewLogLines)
{
	RemoteServer server({.pause = 1ms});
	// Lets the server finish its start, so that files it opens then are not taken for leaks.
	server.loop.RunPending();
	const long before = OpenFiles();
	for (int i = 0; i < 200; ++i) {
		RemoteClient client(server.loop, server.Port());
		EXPECT_EQ(TextOf(client.LogIn("wrong")), "Authentication failed: wrong password.");
		// The others are closed from this side, when the client is destroyed. Both ways have to
		// free the descriptor.
		if (i % 2 == 0) { // some ask once more, which closes the connection
			client.Send(CECPacket(EC_OP_AUTH_REQ));
			EXPECT_TRUE(client.Bytes().IsClosedByPeer());
		}
	}
	// Closing takes some rounds of the loop, so the count is waited for.
	EXPECT_TRUE(server.loop.RunUntil([&] { return OpenFiles() == before; }));
	// 200 refusals must not write 200 lines, or strangers could fill the log.
	EXPECT_LT(server.log.Lines().size(), 50U);
}

TEST(ExternalConn, ManyWindowsThatLogInAreNoStrangersInTheLog)
{
	RemoteServer server({.pause = 1ms});
	for (int i = 0; i < 30; ++i) {
		RemoteClient window(server.loop, server.Port());
		EXPECT_EQ(window.LogIn(RemoteServer::Password()).GetOpCode(), EC_OP_AUTH_OK);
	}
	// Successful logins are logged one by one, unlike refusals, whose lines are limited.
	EXPECT_EQ(std::ranges::count(server.log.Lines(), "New external connection accepted"), 30);
}

TEST(ExternalConn, AfterAWrongPasswordTheNextOneWaits)
{
	RemoteServer server({.pause = 500ms});
	const auto start = std::chrono::steady_clock::now();
	EXPECT_EQ(TextOf(RemoteClient(server.loop, server.Port()).LogIn("wrong")),
	    "Authentication failed: wrong password.");
	// The wait holds for other connections too, even with the right password, so opening a new one
	// doesn't get around it. The right password is only delayed, not refused.
	RemoteClient user(server.loop, server.Port());
	EXPECT_EQ(user.LogIn(RemoteServer::Password()).GetOpCode(), EC_OP_AUTH_OK);
	EXPECT_GE(std::chrono::steady_clock::now() - start, 499ms); // the daemon counts whole ones
	EXPECT_EQ(user.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
}

TEST(ExternalConn, WithANewPasswordOnlyWhoeverHasSetItStaysLoggedIn)
{
	RemoteServer server({.pause = 1ms});
	RemoteClient user(server.loop, server.Port());
	user.LogIn(RemoteServer::Password());
	RemoteClient thief(server.loop, server.Port());
	thief.LogIn(RemoteServer::Password());
	const wxString next = MD5Sum(wxString("next")).GetHash();
	CMD4Hash digest;
	ASSERT_TRUE(digest.Decode(next));
	CECTag group = CECEmptyTag(EC_TAG_PREFS_WEBSERVER);
	group.AddTag(CECTag(EC_TAG_REMOTECONTROL_PASSWORD, digest));
	// The change is made over a connection that is logged in itself. It must survive, or the user
	// would be thrown out by their own setting.
	EXPECT_EQ(user.Ask({EC_OP_SET_PREFERENCES, {std::move(group)}}).GetOpCode(), EC_OP_NOOP);

	EXPECT_TRUE(thief.Bytes().IsClosedByPeer());
	EXPECT_TRUE(server.log.Contains("all others were logged out"));
	EXPECT_EQ(user.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
	// Password() still gives the old password, which must not work any more, while the new one
	// does.
	EXPECT_EQ(RemoteClient(server.loop, server.Port()).LogIn(RemoteServer::Password()).GetOpCode(),
	    EC_OP_AUTH_FAIL);
	EXPECT_EQ(RemoteClient(server.loop, server.Port()).LogIn(next).GetOpCode(), EC_OP_AUTH_OK);
}

TEST(ExternalConn, AnAddressOfAnotherMachineIsRefused)
{
	RemoteServer server;
	RemoteClient user(server.loop, server.Port());
	user.LogIn(RemoteServer::Password());
	for (const auto& [address, taken] : std::vector<std::pair<const char*, const char*>>{
	         {"127.0.0.1", "127.0.0.1"},
	         {"203.0.113.7", "127.0.0.1"},
	         {"localhost", "127.0.0.1"},
	         {"0.0.0.0", "0.0.0.0"},
	         {"", ""},
	         {"127.0.0.1 or so", ""},
	     }) {
		CECTag group = CECEmptyTag(EC_TAG_PREFS_WEBSERVER);
		group.AddTag(CECTag(EC_TAG_REMOTECONTROL_ADDRESS, wxString(address)));
		EXPECT_EQ(user.Ask({EC_OP_SET_PREFERENCES, {std::move(group)}}).GetOpCode(), EC_OP_NOOP);
		EXPECT_EQ(CPreferences::ECAddress, taken) << address;
	}
	EXPECT_TRUE(server.log.Contains("Remote controls can't connect to '203.0.113.7'"));
}

TEST(ExternalConn, ATakenPortIsTriedAgain)
{
	RemoteServer server;
	const std::string addressFile = server.settings.File("remoteaddress");
	// The first listener still holds this port, so the second has to take another one and keep
	// trying for the wanted one.
	const ExternalConn second = ListenAt(server, "127.0.0.1", server.Port(), addressFile);
	EXPECT_TRUE(server.log.Contains("change ECPort in orvex.conf"));
	const auto readPort = [&] { return std::stoi(ReadWholeFile(addressFile).substr(strlen("127.0.0.1:"))); };
	const int other = readPort(); // where the user's own window finds the daemon meanwhile
	EXPECT_NE(other, server.Port());
	RemoteClient window(server.loop, static_cast<uint16_t>(other));
	EXPECT_EQ(window.LogIn(RemoteServer::Password()).GetOpCode(), EC_OP_AUTH_OK);
	{
		const OtherUser neighbour; // may have the port, and pass on the login of a window
		ByteClient client(server.loop, static_cast<uint16_t>(other));
		// Only root can act as somebody else. Otherwise the connection belongs to the same user,
		// and nothing is checked here.
		EXPECT_TRUE(!OtherUser::IsHere() || client.IsClosedByPeer());
	}

	// Frees the port. The second listener moves there at its next try and writes the file anew,
	// while the window that came in at the other port stays connected.
	server.listener.reset();
	EXPECT_TRUE(server.loop.RunUntil([&] { return readPort() == server.Port(); }));
	EXPECT_EQ(window.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
	EXPECT_EQ(
	    RemoteClient(server.loop, server.Port()).LogIn(RemoteServer::Password()).GetOpCode(), EC_OP_AUTH_OK);
}

TEST(ExternalConn, UntilTheMachineHasTheAddressOnlyItsOwnUsersConnect)
{
	RemoteServer server;
	const std::string addressFile = server.settings.File("remoteaddress");
	// The machine lacks this address, so the listener falls back to loopback. Port 0 lets the
	// system choose a free one.
	const ExternalConn second = ListenAt(server, "203.0.113.7", 0, addressFile);
	EXPECT_TRUE(server.log.Contains("only programs that run here can connect"));
	EXPECT_TRUE(ReadWholeFile(addressFile).starts_with("127.0.0.1:"));
}

TEST(ExternalConn, TheOwnWindowFindsItAlsoWhenTheDiskHadNoRoomForItsAddress)
{
	RemoteServer server;
	const std::string folder = server.settings.File("later");
	// The folder doesn't exist yet, so writing fails at first, as it would on a full disk. The
	// listener must try again by itself once there is a place for the file.
	const ExternalConn second = ListenAt(server, "127.0.0.1", 0, folder + "/remoteaddress");
	EXPECT_TRUE(server.log.Contains("can't tell your window where it listens"));
	std::filesystem::create_directory(folder);
	EXPECT_TRUE(server.loop.RunUntil([&] { return std::filesystem::exists(folder + "/remoteaddress"); }));
}

TEST(ExternalConn, ARemoteControlThatVanishesInSilenceIsNoticed)
{
	RemoteServer server;
	RemoteClient client(server.loop, server.Port());
	client.LogIn(RemoteServer::Password());
	// Asks for the server's port, so it sees the daemon's end of the connection. While data waits
	// to be acknowledged the kernel shows another timer, so one look might come too early.
	EXPECT_TRUE(server.loop.RunUntil([&] { return IsWatched(server.Port()); }));
}

TEST(ExternalConn, AStrangerHasLittleTimeToLogIn)
{
	RemoteServer server({.login = 1s});
	RemoteClient client(server.loop, server.Port());
	client.LogIn(RemoteServer::Password());
	ByteClient stranger(server.loop, server.Port());
	// These are 7 of the 8 bytes of a header. Starting a packet without finishing it must not win
	// more time.
	stranger.Send("00000020 000001");
	EXPECT_TRUE(stranger.IsClosedByPeer());
	// This client has been silent for as long, but the limit ends with the login.
	EXPECT_EQ(client.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
}

TEST(ExternalConn, TheOldestOfTooManyStrangersGoes)
{
	RemoteServer server;
	RemoteClient user(server.loop, server.Port());
	user.LogIn(RemoteServer::Password());
	std::vector<std::unique_ptr<ByteClient>> strangers;
	for (int i = 0; i < 301; ++i) {
		strangers.push_back(std::make_unique<ByteClient>(server.loop, server.Port()));
		// Has each one accepted before the next comes, so that the first is surely the oldest.
		server.loop.RunPending();
	}
	EXPECT_TRUE(strangers.front()->IsClosedByPeer());
	strangers.back()->Send("00000020 00000003 080000");
	// 8 bytes of header and then the opcode: the newest stranger is still served, even if only
	// with a refusal.
	EXPECT_EQ(strangers.back()->Receive(9).back(), EC_OP_AUTH_FAIL);
	EXPECT_EQ(user.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
}

TEST(ExternalConn, AnotherUserOfThisMachineLocksNobodyOut)
{
	RemoteServer server;
	RemoteClient user(server.loop, server.Port());
	// The user stays halfway through the login, still a stranger to the daemon, while the others
	// crowd in.
	const CECPacket salt = user.Ask(LoginRequest());
	std::vector<std::unique_ptr<RemoteClient>> strangers;
	{
		// Only connections made in this block belong to the other user. They stay open after it,
		// since the vector outside holds them.
		const OtherUser other;
		if (!OtherUser::IsHere()) {
			GTEST_SKIP() << "only root can be somebody else";
		}
		for (int i = 0; i < 300; ++i) {
			strangers.push_back(std::make_unique<RemoteClient>(server.loop, server.Port()));
			strangers.back()->Send(LoginRequest());
			// Without a hash this counts as a failed login, so the others take up places and also
			// cause waits. Neither may hit the user.
			strangers.back()->Send(CECPacket(EC_OP_AUTH_PASSWORD));
			server.loop.RunPending();
		}
	}
	EXPECT_EQ(user.Ask(PasswordRequest(RemoteServer::Password(), salt)).GetOpCode(), EC_OP_AUTH_OK);
}

TEST(ExternalConn, DearRequestsLeaveHalfOfTheTimeToOthers)
{
	RemoteServer server;
	RemoteClient greedy(server.loop, server.Port());
	greedy.LogIn(RemoteServer::Password());
	CECPacket dear(EC_OP_CLEAR_COMPLETED);
	// 60,000 objects with 10 tags in each make 660,000 tags, enough work to be measured.
	for (unsigned i = 0; i < 60'000; ++i) {
		CECTag object(EC_TAG_ECID, i);
		for (unsigned j = 0; j < 10; ++j) {
			object.AddTag(CECEmptyTag(EC_TAG_ECID));
		}
		dear.AddTag(std::move(object));
	}
	// Encoded once and before the clocks start, so that its cost isn't counted as work of the
	// requests.
	const std::vector<uint8_t> frame = Frame(EC_FLAG_MARKER, dear);
	const std::chrono::microseconds start = platform::MonotonicNow();
	const std::chrono::microseconds workBefore = platform::ThreadTime();
	for (int i = 0; i < 4; ++i) {
		greedy.Bytes().Send(frame);
		EXPECT_EQ(greedy.Receive().GetOpCode(), EC_OP_NOOP);
	}
	const std::chrono::microseconds work = platform::ThreadTime() - workBefore;
	// If a request takes w and an equal rest follows, the fourth answer comes after 4w of work and
	// 3w of rest. These 7w are more than the 4w * 3 / 2 = 6w asked for.
	EXPECT_GE(platform::MonotonicNow() - start, work * 3 / 2) << work.count(); // the last one is just over
}

TEST(ExternalConn, ManyWhoComeAtOnceNeedntComeAgain)
{
	// The loop isn't run in this test, so nobody accepts. The connections succeed only because the
	// system queues them, and the queue must have room for all 30.
	const RemoteServer server; // busy with something else
	std::vector<platform::Descriptor> callers;
	const auto start = platform::MonotonicNow();
	for (int i = 0; i < 30; ++i) {
		std::error_code error;
		callers.push_back(platform::ConnectToLoopback(server.Port(), error));
		EXPECT_FALSE(error) << error.message();
	}
	EXPECT_LT(platform::MonotonicNow() - start, 10s); // whoever finds no room loses a second
}

TEST(ExternalConn, WithoutAFreeFileHandleACallerIsTurnedAwayOnce)
{
	RemoteServer server;
	static_cast<void>(RemoteClient(server.loop, server.Port()).LogIn("wrong"));
	ASSERT_TRUE(server.loop.RunUntil([&] { return server.log.Contains("External connection closed."); }));
	server.loop.RunPending(); // deletes it, see DescriptorLimit
	// Connects before the limit is set, since its own socket needs a descriptor too.
	ByteClient caller(server.loop, server.Port());
	{
		const DescriptorLimit none(GetNextDescriptor());
		EXPECT_TRUE(caller.IsClosedByPeer());
		// One more round would log the error again if the caller were still waiting to be
		// accepted.
		server.loop.RunPending();
	}
	EXPECT_EQ(std::ranges::count(server.log.Lines(), "ERROR: couldn't accept a new external connection"), 1);
	EXPECT_EQ(
	    RemoteClient(server.loop, server.Port()).LogIn(RemoteServer::Password()).GetOpCode(), EC_OP_AUTH_OK);
}

TEST(ExternalConn, TheSettingsDecideWhetherItListens)
{
	RemoteServer server;
	const RemoteServices services{server.core, server.settings.Prefs(), server.statistics, server.transfers};
	wxIPV4address address;
	address.Hostname("127.0.0.1");
	address.Service(server.Port());
	// Each listener adds its line to this text, so the order of the blocks is the order of the
	// lines expected at the end.
	wxString message;
	{
		const ExternalConn second(services, address, message);
	}
	CPreferences::ECPassword = "";
	{
		const ExternalConn second(services, address, message);
	}
	// The password is still empty here, yet only the config file is named: that setting is looked
	// at first.
	CPreferences::AcceptExternalConnections = false;
	{
		const ExternalConn second(services, address, message);
	}
	EXPECT_EQ(message,
	    wxString::Format("Could not listen for external connections at 127.0.0.1:%d!\n", server.Port()) +
	        "External connections disabled due to empty password!\n"
	        "External connections disabled in config file\n");
}

TEST(ExternalConn, ItsEndClosesAllConnections)
{
	RemoteServer server;
	RemoteClient client(server.loop, server.Port());
	client.LogIn(RemoteServer::Password());
	ByteClient stranger(server.loop, server.Port());
	// Lets the daemon accept the stranger, so that both a logged-in connection and a waiting one
	// are there when the listener goes.
	server.loop.RunPending();
	server.listener.reset();
	EXPECT_TRUE(client.Bytes().IsClosedByPeer());
	EXPECT_TRUE(stranger.IsClosedByPeer());
	EXPECT_FALSE(server.log.Contains("External connection closed."));
}

TEST(ExternalConn, GarbageAfterTheLoginClosesOnlyThatConnection)
{
	RemoteServer server;
	RemoteClient good(server.loop, server.Port());
	RemoteClient bad(server.loop, server.Port());
	good.LogIn(RemoteServer::Password());
	bad.LogIn(RemoteServer::Password());
	// Read as a header, this announces a packet of 0xffffffff bytes. The daemon has to give up at
	// once instead of waiting for them.
	bad.Bytes().Send("ffffffff ffffffff ffffffff");
	EXPECT_TRUE(bad.Bytes().IsClosedByPeer());
	EXPECT_EQ(good.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
}
