#include "daemon/core/Home.h"
#include "daemon/core/KadDaemon.h"
#include "daemon/remote/RemoteClient.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "router/Router.h"
#include "support/HttpServer.h"
#include "support/WatchedProgram.h"

TEST(OnlyTheRouter, HearsFromTheDaemon)
{
	const SharedContent content(1000);
	Router router;
	KadDaemon giver(router.GetPort(), "", {{"film", content.bytes}});
	giver.WaitForLog("Kad started.");
	router.AddName("giver.i2p", giver.GetDestination("tcpPrivKey").GetDestinationText());

	const HttpAnswer nothing("HTTP/1.0 404 Not Found\r\n\r\n");
	HttpServer proxy{{"http://orvex.i2p/lastversion", {"HTTP/1.0 200 OK\r\n\r\n2.3.2.5\n"}},
	    {"http://servers.example/server.met", nothing}, {"http://filter.example/", nothing}};
	Values settings = SettingsFor(router);
	settings.merge(Values{{"i2p/I2PProxyPort", std::to_string(proxy.GetPort())}, {"Pelda/Autoconnect", "1"},
	    {"Pelda/ConnectToKad", "1"}, {"Pelda/ConnectToED2K", "0"}});
	const Home home(settings);
	WriteWholeFile(home.File("orvex.conf"), home.Content("orvex.conf") +
	                                            "[UserEvents/DownloadCompleted]\n"
	                                            "CoreEnabled=1\nCoreCommand=/bin/true done\n");
	WriteWholeFile(home.File("nodes.dat"), MakeNodes(giver.GetId(), giver.GetDestination()));
	WriteWholeFile(home.File("ED2KLinks"),
	    content.Link().utf8_string() +
	        "|sources,giver.i2p|/\ned2k://|serverlist|http://servers.example/server.met|/\n");

	WatchedProgram daemon("orvexd", home.With({"--log-stdout"}));
	daemon.WaitFor("Your copy of Orvex is up to date.");
	daemon.WaitFor("Finished downloading: Some file.bin");
	daemon.WaitFor("Command '/bin/true done' with pid");
	const Traces traces = daemon.End();
	giver.End();

	EXPECT_NE(proxy.TakeRequests().find("servers.example"), std::string::npos);
	EXPECT_EQ(traces.addresses,
	    (std::set{LocalPort(router.GetPort()), LocalPort(router.GetPort() - 1), LocalPort(proxy.GetPort())}));
	EXPECT_EQ(traces.sockets, std::set<std::string>());
	EXPECT_EQ(traces.lookUps, std::vector<std::string>());
	EXPECT_EQ(traces.programs.size(), 2U); // itself, and what the user wants to run
	for (const std::string& program : traces.programs) {
		EXPECT_EQ(program.find(PASSWORD_DIGEST), program.npos) << program;
	}
	EXPECT_EQ(traces.filesForOthers, std::set{home.File("Temp/001.part")});
}
