/*
 * Checks the commands with which a remote control adds, lists, connects, changes and removes
 * servers. Each test sends its commands through Ask() and then looks at the reply, at the daemon's
 * own server list, or at the file and the log that the command leaves behind. The list starts
 * empty, so a test that needs a server adds one by its address first.
 */
#include "LoggedInClient.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "prefs/Preferences.h"

namespace {

class ServerRequests : public LoggedInClient {
protected:
	// Without this preference the list is told as empty and a connect is refused, as one of the
	// tests shows.
	ServerRequests() { CPreferences::ConnectToED2K = true; }

	[[nodiscard]] std::vector<CServer*> Servers() const { return server.servers.serverlist->CopySnapshot(); }

	const CI2PAddress dest = CI2PAddress::FromBinary(CI2PAddress::Raw{0x12, 0x34, 1});
	const CI2PAddress stranger = CI2PAddress::FromBinary(CI2PAddress::Raw{1, 1, 1});
	const CECTag address{EC_TAG_SERVER_ADDRESS, dest.GetText()};
};

} // namespace

TEST_F(ServerRequests, AServerIsAddedOnceListedAndRemoved)
{
	EXPECT_EQ(Ask(EC_OP_SERVER_ADD, address).GetOpCode(), EC_OP_NOOP);
	// The first of these is a valid address, but it is in the list already. The others are no
	// addresses: a name, 516 padding characters and an empty text.
	for (const wxString& bad : {dest.GetText(), wxString("a name"), wxString('=', 516), wxString()}) {
		EXPECT_EQ(Ask(EC_OP_SERVER_ADD, CECTag(EC_TAG_SERVER_ADDRESS, bad)).GetOpCode(), EC_OP_FAILED);
	}
	const CECPacket list = Ask(EC_OP_GET_SERVER_LIST, Detail(EC_DETAIL_MINIMAL));
	ASSERT_EQ(list.GetChildren().size(), 1U);
	const CECTag& entry = list.GetChildren()[0];
	EXPECT_EQ(entry.GetAddressData(), dest);
	EXPECT_EQ(Names(entry), std::vector<uint16_t>{EC_TAG_SERVER_NAME});
	// The server gets a name from the first two bytes of its address, the second one first: 0x12,
	// 0x34 becomes "3412".
	EXPECT_EQ(entry.GetTagByNameSafe(EC_TAG_SERVER_NAME).GetStringDataSTL(), "3412");

	EXPECT_EQ(TextOf(Ask(EC_OP_SERVER_REMOVE)), "need to define server to be removed");
	EXPECT_EQ(Ask(EC_OP_SERVER_REMOVE, CECTag(EC_TAG_SERVER, dest)).GetOpCode(), EC_OP_NOOP);
	EXPECT_TRUE(Servers().empty());
}

TEST_F(ServerRequests, AnUnknownServerIsNeverReplacedByAnother)
{
	// One server is in the list, so a command that fell back to it would succeed here instead of
	// failing.
	Ask(EC_OP_SERVER_ADD, address);
	for (const ECOpCode opcode : {EC_OP_SERVER_CONNECT, EC_OP_SERVER_DISCONNECT, EC_OP_SERVER_REMOVE}) {
		EXPECT_EQ(TextOf(Ask(opcode, CECTag(EC_TAG_SERVER, stranger))),
		    "server not found: " + stranger.GetDestinationText());
		EXPECT_EQ(Ask(opcode, CECTag(EC_TAG_SERVER, "no destination")).GetOpCode(), EC_OP_FAILED);
	}
	EXPECT_EQ(Servers().size(), 1U);
}

TEST_F(ServerRequests, WhoDoesNotUseServersSeesNone)
{
	Ask(EC_OP_SERVER_ADD, address);
	CPreferences::ConnectToED2K = false;
	EXPECT_TRUE(Ask(EC_OP_GET_SERVER_LIST).GetChildren().empty());
	EXPECT_EQ(TextOf(Ask(EC_OP_SERVER_CONNECT)), "eD2k is disabled in preferences.");
}

TEST_F(ServerRequests, WhoHasLeftI2PHearsThatNoServerCanBeReached)
{
	EXPECT_EQ(TextOf(Ask(EC_OP_SERVER_CONNECT)), "Orvex has left the I2P network. Connect to it first.");
	// It is enough that I2P is connecting: the command is accepted then, even with no server in
	// the list.
	server.core.i2p.connecting = true;
	EXPECT_EQ(Ask(EC_OP_SERVER_CONNECT).GetOpCode(), EC_OP_NOOP);
}

TEST_F(ServerRequests, APreferenceIsStoredWithAStaticServer)
{
	Ask(EC_OP_SERVER_ADD, address);
	const CECTag id(EC_TAG_SERVER, Servers()[0]->GetECID());
	// Reads the file anew at each call, so that each check sees what the last command has stored.
	const auto stored = [this] { return ReadWholeFile(server.settings.File("staticservers.dat")); };
	Ask(EC_OP_SERVER_SET_STATIC_PRIO, id, CECTag(EC_TAG_SERVER_STATIC, 1U));
	EXPECT_NE(stored().find(",0,3412"), std::string::npos);
	Ask(EC_OP_SERVER_SET_STATIC_PRIO, id, CECTag(EC_TAG_SERVER_PRIO, 2U));
	// 3 is not taken over: the file still has the 2 from the command before.
	Ask(EC_OP_SERVER_SET_STATIC_PRIO, id, CECTag(EC_TAG_SERVER_PRIO, 3U));
	EXPECT_NE(stored().find(",2,3412"), std::string::npos);
	EXPECT_EQ(Ask(EC_OP_SERVER_SET_STATIC_PRIO, CECTag(EC_TAG_SERVER, 0U)).GetOpCode(), EC_OP_NOOP);
}

TEST_F(ServerRequests, WhatIsNoAddressDoesNotTakeThePlaceOfOne)
{
	CPreferences::Ed2kServersUrl = "http://usual.i2p/list";
	// The bad text is only logged, and the address that was set before stays.
	Ask(EC_OP_SERVER_UPDATE_FROM_URL, CECTag(EC_TAG_STRING, "nowhere"));
	EXPECT_EQ(CPreferences::Ed2kServersUrl, "http://usual.i2p/list");
	EXPECT_TRUE(server.log.Contains("Invalid URL"));
}
