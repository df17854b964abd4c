#include "daemon/core/Networks.h"

#include <gtest/gtest.h>

#include "daemon/servers/TestServers.h"

TEST(Networks, KadThatTheUserStopsBeforeItCanStartStaysOut)
{
	const Router router;
	TestServers test;
	CPreferences::ConnectToKad = true;
	CNetworks networks(test.servers, wxString::FromUTF8(test.settings.File("")), [&] { return test.now; });
	networks.StartKad();
	networks.BootstrapKad(Destination(7));
	networks.StopKad();
	test.GoOnline(router);
	networks.OnFilterLoaded();
	networks.Process();
	EXPECT_FALSE(test.kademlia.IsRunning());
}
