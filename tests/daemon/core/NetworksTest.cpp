#include "daemon/core/Networks.h"

#include <gtest/gtest.h>

#include "daemon/core/KadDaemon.h"
#include "daemon/runtime/HttpDownload.h"
#include "daemon/servers/TestServers.h"
#include "libs/i2p/KeyRest.h"
#include "support/HttpServer.h"

namespace {

/// The user joins the networks himself, and there are no endpoints yet.
class Networks : public testing::Test {
protected:
	Networks()
	{
		CPreferences::ConnectToKad = true;
		CPreferences::Autoconnect = false;
	}
	void RestartNetwork()
	{
		key_rest::SetLength({}); // this router takes a key back at once
		test.node.network.connection->Disconnect();
		networks.OnLost();
		test.node.network.connection->Connect();
		ASSERT_TRUE(test.RunUntil([&] { return test.node.network.IsReady(); }));
		networks.OnReady();
	}

	Router router;
	TestServers test;
	CNetworks networks{test.servers, wxString::FromUTF8(test.settings.File("")), [this] { return test.now; }};
};

} // namespace

TEST_F(Networks, WhatTheUserStopsBeforeItCanStartStaysOut)
{
	test.Add(Destination(8));
	CPreferences::Autoconnect = true;
	networks.AutoConnect();
	networks.BootstrapKad(Destination(7));
	EXPECT_TRUE(networks.Disconnect().empty());
	test.GoOnline(router);
	networks.OnReady();
	networks.OnFilterLoaded();
	networks.Process();
	EXPECT_FALSE(test.kademlia.IsRunning());
	EXPECT_FALSE(test.servers.serverconnect->IsConnecting());
}

TEST_F(Networks, WhatTheUserWantsBeforeThereAreEndpointsIsDoneThen)
{
	EXPECT_FALSE(networks.Connect().empty());
	EXPECT_FALSE(test.kademlia.IsRunning());
	test.GoOnline(router);
	networks.OnReady();
	networks.Process();
	EXPECT_TRUE(test.kademlia.IsRunning());
}

TEST_F(Networks, OnlyKadCanBeStoppedBeforeThereAreEndpoints)
{
	const FakeServer good(router.GetPort(), "good", FakeServer::Good());
	test.Add(good.GetDest());
	EXPECT_FALSE(networks.Connect().empty());
	networks.StopKad();
	test.GoOnline(router);
	networks.OnReady();
	networks.Process();
	EXPECT_FALSE(test.kademlia.IsRunning());
	EXPECT_TRUE(test.servers.serverconnect->IsConnecting());
}

TEST_F(Networks, KadStartsAsSoonAsNetworkAndFilterAreReady)
{
	networks.StartKad();
	networks.Process();
	EXPECT_FALSE(test.kademlia.IsRunning());
	test.GoOnline(router);
	networks.Process();
	EXPECT_TRUE(test.kademlia.IsRunning());

	networks.Leave();
	test.node.network.connection->Disconnect();
	networks.StartKad();
	EXPECT_FALSE(test.kademlia.IsRunning()) << "nobody could answer";
}

TEST_F(Networks, WhoLeavesWhileKadStillLooksForOthersIsOut)
{
	test.GoOnline(router);
	networks.StartKad();
	ASSERT_TRUE(test.kademlia.IsRunning());
	EXPECT_FALSE(networks.Disconnect().empty());
	EXPECT_FALSE(test.kademlia.IsRunning());
}

TEST_F(Networks, AServerThatWasChosenEarlyIsTakenInsteadOfAnyOther)
{
	const FakeServer other(router.GetPort(), "other", FakeServer::Good());
	const FakeServer chosen(router.GetPort(), "chosen", FakeServer::Good());
	CPreferences::Autoconnect = true;
	test.Add(other.GetDest());
	CServer& server = test.Add(chosen.GetDest());
	networks.AutoConnect();
	test.servers.serverconnect->ConnectToServer(server);
	test.GoOnline(router);
	networks.OnReady();
	ASSERT_TRUE(test.RunUntil([&] { return test.servers.serverconnect->IsConnected(); }));
	EXPECT_EQ(test.servers.serverconnect->GetCurrentServer(), &server);
}

TEST_F(Networks, WhenTheNetworkIsBackTheUserIsWhereHeWasOrWantedToBe)
{
	const FakeServer other(router.GetPort(), "other", FakeServer::Good());
	FakeServer chosen(router.GetPort(), "chosen", FakeServer::Good());
	const CServerConnect& connection = *test.servers.serverconnect;
	test.Add(other.GetDest());
	CServer& server = test.Add(chosen.GetDest());
	test.GoOnline(router);
	test.servers.serverconnect->ConnectToServer(server);
	for (const bool endsStreamsFirst : {false, false, true}) { // at first he only tries to get there
		if (endsStreamsFirst) {
			chosen.HangUp();
			ASSERT_TRUE(test.RunUntil([&] { return connection.GetCurrentServer() != &server; }));
		}
		RestartNetwork();
		ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
		EXPECT_EQ(connection.GetCurrentServer(), &server);
		test.now += std::chrono::hours(1);
	}

	test.servers.serverconnect->Disconnect();
	RestartNetwork();
	EXPECT_FALSE(connection.IsConnecting());
}

TEST_F(Networks, WhoDeletesTheServerThatHeWouldComeBackToComesToAnother)
{
	const FakeServer other(router.GetPort(), "other", FakeServer::Good());
	const FakeServer old(router.GetPort(), "old", FakeServer::Good());
	const CServerConnect& connection = *test.servers.serverconnect;
	CServer& server = test.Add(old.GetDest());
	test.GoOnline(router);
	test.servers.serverconnect->ConnectToServer(server);
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	test.Add(other.GetDest());
	RestartNetwork();
	ASSERT_TRUE(test.servers.serverlist->RemoveServer(server));
	ASSERT_TRUE(test.RunUntil([&] { return connection.IsConnected(); }));
	EXPECT_EQ(connection.GetServerDest(), other.GetDest());
}

TEST_F(Networks, AServerThatTheFilterBlocksLeavesTheList)
{
	test.Add(Destination(5), "blocked");
	test.Add(Destination(6), "other");
	WriteWholeFile(
	    test.settings.File("ipfilter_static.dat"), "005.000.000.000 - 005.255.255.255 , 000 , somebody\n");
	CPreferences::IpFilterServers = true;
	test.GoOnline(router);
	networks.OnFilterLoaded();
	EXPECT_EQ(test.Names(), "other ");
}

TEST_F(Networks, WhatIsNoListOfNodesLeavesTheOldOne)
{
	const HttpServer web{{"http://nodes.i2p/", {"HTTP/1.0 200 OK\r\n\r\n<html>Not found</html>"}}};
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PProxyPort = web.GetPort();
	WriteWholeFile(test.settings.File("nodes.dat"), "the old one");
	networks.UpdateNodesDat("http://nodes.i2p/");
	ASSERT_TRUE(test.RunUntil([&] {
		return test.log.Contains("The downloaded nodes list holds no contacts.") || test.kademlia.IsRunning();
	}));
	CHTTPDownloadThread::StopAll();
	EXPECT_EQ(test.settings.Content("nodes.dat"), "the old one");
}

TEST_F(Networks, ANewListOfNodesStartsKadOnlyWhenItIsEnabled)
{
	const std::string nodes = MakeNodes(CUInt128(1U), Destination(7));
	const HttpServer web{{"http://nodes.i2p/", {"HTTP/1.0 200 OK\r\n\r\n" + nodes}}};
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PProxyPort = web.GetPort();
	test.GoOnline(router);
	for (const bool isEnabled : {false, true}) {
		CPreferences::ConnectToKad = isEnabled;
		networks.UpdateNodesDat("http://nodes.i2p/");
		ASSERT_TRUE(test.RunUntil([&] { return !test.settings.Content("nodes.dat").empty(); }));
		EXPECT_EQ(test.kademlia.IsRunning(), isEnabled);
		std::filesystem::remove(test.settings.File("nodes.dat"));
	}
	CHTTPDownloadThread::StopAll();
}
