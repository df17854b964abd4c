/*
 * Starts the real daemon against a local router and a prepared server list, and watches it from
 * two sides: through its log output and through a remote control. The order matters. The questions
 * of the remote control suppose a finished login, so the log lines are awaited first. The end of
 * the daemon comes before the last look at its server list.
 */
#include <gtest/gtest.h>

#include "daemon/core/Home.h"
#include "daemon/remote/RemoteClient.h"
#include "daemon/servers/FakeServer.h"
#include "daemon/servers/Server.h"
#include "router/Router.h"
#include "support/Program.h"

namespace {

/// What "server.met" holds when the daemon knows these servers.
std::string MakeServerMet(const std::vector<std::pair<wxString, CI2PAddress>>& servers)
{
	const std::vector<uint8_t> bytes = Payload([&](CMemFile& out) {
		// One byte, a 32-bit count, then the records. The last check of the test reads the lowest
		// byte of this count at index 1.
		out.WriteUInt8(0xE0);
		out.WriteUInt32(static_cast<uint32_t>(servers.size()));
		for (const auto& [name, destination] : servers) {
			CServer server(destination);
			server.SetListName(name);
			server.WriteTo(out);
		}
	});
	return {bytes.begin(), bytes.end()};
}

} // namespace

TEST(ServerDaemon, FindsTheOnlyGoodServerByItself)
{
	const FastDaemons fast;
	Router router(0, FAST_MANNERS);
	FakeServer silent(router.GetPort(), "silent", {});
	FakeServer good(router.GetPort(), "good", FakeServer::Good());
	Values settings = SettingsFor(router);
	settings.merge(
	    Values{{"Pelda/Autoconnect", "1"}, {"Pelda/ConnectToKad", "0"}, {"Pelda/ConnectToED2K", "1"}});
	const Home home(settings);
	const CI2PAddress nobody = CI2PAddress::FromBinary(CI2PAddress::Raw{1});
	WriteWholeFile(home.File("server.met"),
	    MakeServerMet({{"unreachable", nobody}, {"silent", silent.GetDest()}, {"good", good.GetDest()}}));

	Program daemon("orvexd", home.With({"--log-stdout"}));
	daemon.WaitFor("Connection established on: good");
	daemon.WaitFor("Connected to good with HighID");
	// Nothing but the login has reached the server by now, so a second login or an early request
	// would show here.
	EXPECT_EQ(good.GetOpcodes(), std::vector<uint8_t>{OP_LOGINREQUEST});
	good.Send({OP_SERVERMESSAGE, {0, 0, 'w', 'e', 'l', 'c', 'o', 'm', 'e'}});
	daemon.WaitFor("ServerMessage: welcome");

	EventLoop loop;
	RemoteClient user(loop, home.WaitForRemotePort());
	EXPECT_EQ(user.LogIn(PASSWORD_DIGEST).GetOpCode(), EC_OP_AUTH_OK);
	EXPECT_EQ(TextOf(user.Ask(EC_OP_GET_SERVER_LOG)), "welcome\n");
	const CECTag state = user.Ask(EC_OP_GET_CONNSTATE).GetTagByNameSafe(EC_TAG_CONNSTATE);
	EXPECT_EQ(state.GetInt(), 0x41U); // the server, and the I2P network
	EXPECT_EQ(state.GetTagByNameSafe(EC_TAG_SERVER).GetAddressData(), good.GetDest());
	EXPECT_EQ(state.GetTagByNameSafe(EC_TAG_ED2K_ID).GetInt(), 7U);
	CECPacket removal(EC_OP_SERVER_REMOVE);
	removal.AddTag(CECTag(EC_TAG_SERVER, good.GetDest()));
	EXPECT_EQ(TextOf(user.Ask(removal)), "Server not removed: we are connected to it");
	EXPECT_EQ(TextOf(user.Ask(EC_OP_CONNECT)), "Already connected to eD2k.");
	EXPECT_EQ(TextOf(user.Ask(EC_OP_DISCONNECT)), "Disconnected from eD2k.");
	EXPECT_EQ(TextOf(user.Ask(EC_OP_CONNECT)), "Connecting to eD2k...");
	daemon.WaitFor("Connection established on: good");
	daemon.SendSignal(SIGTERM);
	EXPECT_EQ(daemon.WaitForEnd(), 0);
	// Still three servers: the refused removal took nothing away, and the two that gave no
	// connection stayed in the list as well.
	EXPECT_EQ(ReadWholeFile(home.File("server.met"))[1], 3);
}
