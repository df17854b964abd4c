/*
 * Downloads server lists through a local web server that plays the HTTP proxy for I2P, and checks
 * what gets into the list of servers. UpdateServerMetFromURL takes one address from the user, and
 * AutoUpdate goes through several. Downloads run in threads of their own, so the tests run the
 * loop until a log line or a server appears.
 */
#include "daemon/servers/ServerListUpdate.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "TestServers.h"
#include "daemon/runtime/HttpDownload.h"
#include "support/HttpServer.h"

namespace {

/// A web server's answer with a list of one server.
std::string ListOf(uint8_t number)
{
	CServer server(Destination(number));
	server.SetListName(std::to_string(number));
	server.preference = CServer::PREFERENCE_HIGH; // to whoever has made it
	server.failedCount = 9;
	const std::vector<uint8_t> content = Payload([&](CMemFile& out) {
		out.WriteUInt8(0xE0);
		out.WriteUInt32(1);
		server.WriteTo(out);
	});
	// Built from a range because the binary list contains zero bytes, at which a C string would
	// end.
	return "HTTP/1.0 200 OK\r\n\r\n" + std::string(content.begin(), content.end());
}

struct ServerListUpdate : testing::Test {
	ServerListUpdate()
	{
		CPreferences::I2PServerInternal = true;
		CPreferences::I2PProxyPort = web.GetPort();
	}
	// Runs before the members are destroyed, so no download is left that could still use them.
	~ServerListUpdate() override { CHTTPDownloadThread::StopAll(); }

	[[nodiscard]] bool WaitForLine(const std::string& line)
	{
		return test.loop.RunUntil([&] { return test.log.Contains(line); });
	}

	HttpServer web{{"http://a.i2p/1", ListOf(1)}, {"http://a.i2p/2", ListOf(2)},
	    {"http://a.i2p/page", {"HTTP/1.0 200 OK\r\n\r\n<html>"}}};
	TestServers test;
	CServerListUpdate& update = *test.servers.listupdate;
};

} // namespace

TEST_F(ServerListUpdate, TakesTheListThatTheUserNames)
{
	update.UpdateServerMetFromURL("a.i2p/1");
	EXPECT_TRUE(test.log.Contains("Invalid URL"));
	update.UpdateServerMetFromURL("http://a.i2p/page");
	// Refused while the first download is running, and not queued, so the request is repeated
	// below.
	update.UpdateServerMetFromURL("http://a.i2p/1");
	EXPECT_TRUE(test.log.Contains("A server list is being downloaded already"));
	ASSERT_TRUE(WaitForLine("Failed to download server.met from http://a.i2p/page"));
	update.UpdateServerMetFromURL("http://a.i2p/1");
	ASSERT_TRUE(WaitForLine("Finished downloading the server list from http://a.i2p/1"));
	EXPECT_EQ(test.Names(), "1 ");
	const CServer& added = *test.servers.serverlist->GetServerByDest(Destination(1));
	// Preference and failures in a foreign list are the experience of its maker and must not be
	// taken over.
	EXPECT_EQ(added.preference, CServer::PREFERENCE_NORMAL);
	EXPECT_EQ(added.failedCount, 0U);
	EXPECT_FALSE(std::filesystem::exists(test.settings.File("server.met.download")));

	test.servers.serverlist->RemoveServer(*test.servers.serverlist->GetServerByDest(Destination(1)));
	update.UpdateServerMetFromURL("http://a.i2p/1"); // our own list is newer, which says nothing
	// Waits for the server, as the line about the finished download is already in the log.
	ASSERT_TRUE(test.loop.RunUntil([&] { return test.Names() == "1 "; }));
	// A conditional request could be answered with "not modified", and the removed server would
	// never come back.
	EXPECT_EQ(web.TakeRequests().find("If-Modified-Since"), std::string::npos);
}

TEST_F(ServerListUpdate, TriesEachAddressOnce)
{
	// An address that is invalid or fails doesn't end the update: the last two still bring one
	// server each.
	update.AutoUpdate({"nonsense", "https://a.i2p/2", "http://a.i2p/1", "http://a.i2p/2"});
	ASSERT_TRUE(test.loop.RunUntil([&] { return test.servers.serverlist->GetCount() == 2; }));
	EXPECT_TRUE(test.log.Contains("WARNING: invalid URL specified for auto-updating of servers: nonsense"));
	EXPECT_TRUE(test.log.Contains("Failed to download the server list from https://a.i2p/2"));
	EXPECT_FALSE(test.settings.Content("server.met").empty());
	update.AutoUpdate({});
	EXPECT_TRUE(test.log.Contains("No server list address entry in 'addresses.dat' found."));
}
