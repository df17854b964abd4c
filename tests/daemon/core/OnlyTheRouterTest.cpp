#include <sstream>

#include "daemon/core/Home.h"
#include "daemon/core/KadDaemon.h"
#include "daemon/remote/RemoteClient.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "router/Router.h"
#include "support/HttpServer.h"

namespace {

/// A daemon whose calls to the system are written down when they open files, start programs or go out.
class WatchedDaemon {
public:
	explicit WatchedDaemon(const Home& home)
	    : m_record(home.File("calls")),
	      m_program("/usr/bin/strace",
	          home.With({"-D", "-f", "-qq", "--seccomp-bpf", "--signal=none",
	              "--trace=connect,sendto,sendmsg,sendmmsg,openat,execve", "--output=" + m_record,
	              "--env=ASAN_OPTIONS=detect_leaks=0", // which can't be watched
	              PathOfProgram("orvexd"), "--log-stdout"}))
	{
	}

	void WaitForLog(const std::string& text) { m_program.WaitFor(text); }
	std::string End()
	{
		m_program.SendSignal(SIGTERM);
		EXPECT_EQ(m_program.WaitForEnd(), 0);
		return ReadWholeFile(m_record);
	}

private:
	std::string m_record;
	Program m_program;
};

std::string LocalPort(int port)
{
	return "sin_port=htons(" + std::to_string(port) + "), sin_addr=inet_addr(\"127.0.0.1\")";
}

/// What the system opens when it looks up a name.
bool IsLookUp(const std::string& call)
{
	return call.find("/etc/hosts") != call.npos || call.find("/etc/resolv.conf") != call.npos ||
	       call.find("/libnss_") != call.npos;
}

} // namespace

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
	WriteWholeFile(home.File("nodes.dat"), MakeNodes(giver.GetId(), giver.GetDestination()));
	WriteWholeFile(home.File("ED2KLinks"),
	    content.Link().utf8_string() +
	        "|sources,giver.i2p|/\ned2k://|serverlist|http://servers.example/server.met|/\n");

	WatchedDaemon daemon(home);
	daemon.WaitForLog("Your copy of Orvex is up to date.");
	daemon.WaitForLog("Finished downloading: Some file.bin");
	std::istringstream calls(daemon.End());
	giver.End();

	EXPECT_NE(proxy.TakeRequests().find("servers.example"), std::string::npos);
	const std::string sam = LocalPort(router.GetPort());
	const std::string datagrams = LocalPort(router.GetPort() - 1);
	const std::string web = LocalPort(proxy.GetPort());
	std::map<std::string, int> seen;
	for (std::string call; std::getline(calls, call);) {
		const bool goesOut = call.find("sa_family=") != call.npos;
		bool isExpected = !goesOut;
		for (const std::string& known : {sam, datagrams, web}) {
			if (call.find(known) != call.npos) {
				++seen[known];
				isExpected = true;
			}
		}
		EXPECT_TRUE(isExpected) << call;
		EXPECT_FALSE(IsLookUp(call)) << call;
	}
	EXPECT_EQ(seen.size(), 3U);
}
