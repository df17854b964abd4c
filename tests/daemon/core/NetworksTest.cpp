#include "daemon/core/Networks.h"

#include <gtest/gtest.h>

#include "daemon/servers/TestServers.h"

TEST(Networks, WhatTheUserStopsBeforeItCanStartStaysOut)
{
	const Router router;
	TestServers test;
	CPreferences::ConnectToKad = true;
	CPreferences::Autoconnect = false;
	CNetworks networks(test.servers, wxString::FromUTF8(test.settings.File("")), [&] { return test.now; });
	test.Add(Destination(8));
	EXPECT_FALSE(networks.Connect().empty());
	networks.BootstrapKad(Destination(7));
	networks.Leave();
	test.GoOnline(router);
	networks.AutoConnect();
	networks.OnFilterLoaded();
	networks.Process();
	EXPECT_FALSE(test.kademlia.IsRunning());
	EXPECT_FALSE(test.servers.serverconnect->IsConnecting());
}

TEST(Networks, WhatTheUserWantsBeforeThereAreEndpointsIsDoneThen)
{
	const Router router;
	TestServers test;
	CPreferences::ConnectToKad = true;
	CPreferences::Autoconnect = false;
	CNetworks networks(test.servers, wxString::FromUTF8(test.settings.File("")), [&] { return test.now; });
	EXPECT_FALSE(networks.Connect().empty());
	EXPECT_FALSE(test.kademlia.IsRunning());
	test.GoOnline(router);
	networks.AutoConnect();
	networks.Process();
	EXPECT_TRUE(test.kademlia.IsRunning());
}

TEST(Networks, OnlyKadCanBeStoppedBeforeThereAreEndpoints)
{
	Router router;
	const FakeServer good(router.GetPort(), "good", FakeServer::Good());
	TestServers test;
	CPreferences::ConnectToKad = true;
	CPreferences::Autoconnect = false;
	CNetworks networks(test.servers, wxString::FromUTF8(test.settings.File("")), [&] { return test.now; });
	test.Add(good.GetDest());
	EXPECT_FALSE(networks.Connect().empty());
	networks.StopKad();
	test.GoOnline(router);
	networks.AutoConnect();
	networks.Process();
	EXPECT_FALSE(test.kademlia.IsRunning());
	EXPECT_TRUE(test.servers.serverconnect->IsConnecting());
}

TEST(Networks, KadStartsAsSoonAsTheFilterIsReady)
{
	const Router router;
	TestServers test;
	CPreferences::ConnectToKad = true;
	CNetworks networks(test.servers, wxString::FromUTF8(test.settings.File("")), [&] { return test.now; });
	networks.StartKad();
	networks.Process();
	EXPECT_FALSE(test.kademlia.IsRunning());
	test.GoOnline(router);
	networks.Process();
	EXPECT_TRUE(test.kademlia.IsRunning());
}

TEST(Networks, AServerThatWasChosenEarlyWaitsForTheFilter)
{
	Router router;
	const FakeServer good(router.GetPort(), "good", FakeServer::Good());
	TestServers test;
	CNetworks networks(test.servers, wxString::FromUTF8(test.settings.File("")), [&] { return test.now; });
	test.servers.serverconnect->ConnectToServer(test.Add(good.GetDest()));
	test.GoOnline(router);
	networks.OnFilterLoaded();
	EXPECT_TRUE(test.RunUntil([&] { return test.servers.serverconnect->IsConnected(); }));
}
