#include <gmock/gmock.h>

#include "daemon/runtime/HttpDownload.h"
#include "prefs/Settings.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/HttpServer.h"
#include "support/TempDir.h"

namespace {

void UseProxy(const HttpServer& server)
{
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PProxyPort = server.GetPort();
}

} // namespace

TEST(HttpDownload, AsksASecondTimeOnlyForANewerFile)
{
	const TempDir dir;
	const CPath file(wxString::FromUTF8(dir.File("ipfilter.dat")));
	EventLoop loop;
	const CapturedLog log;
	const std::string since = "Modified-Since: Sun, 06 Nov 1994 08:49:37 GMT\r\n";
	HttpServer server{{"http://a.i2p/list",
	                      {"HTTP/1.0 200 OK\r\nLast-Modified: Sun, 06 Nov 1994 08:49:37 GMT\r\n\r\ncontent"}},
	    {"http://a.i2p/undated", {"HTTP/1.0 200 OK\r\n\r\ncontent"}}};
	const Settings settings;
	UseProxy(server);
	std::vector<HttpResult> results;
	const auto download = [&](const wxString& url) {
		const std::size_t before = results.size();
		CHTTPDownloadThread::Start(url, file, file, HttpDownloadKind::IPFilter,
		    [&](HttpResult result) { results.push_back(result); });
		EXPECT_TRUE(loop.RunUntil([&] { return results.size() > before; }));
	};

	download("http://a.i2p/list");
	EXPECT_EQ(ReadWholeFile(dir.File("ipfilter.dat")), "content");
	EXPECT_EQ(server.TakeRequests().find("If-Modified-Since"), std::string::npos);
	download("http://a.i2p/list");
	EXPECT_NE(server.TakeRequests().find(since), std::string::npos);
	download("http://a.i2p/LIST");
	download("http://a.i2p/LIST"); // the file is still that of the other address
	EXPECT_EQ(server.TakeRequests().find("If-Modified-Since"), std::string::npos);
	download("http://a.i2p/undated");
	download("http://a.i2p/undated"); // our own clock would tell the site who asks
	EXPECT_EQ(server.TakeRequests().find("If-Modified-Since"), std::string::npos);
	EXPECT_THAT(
	    results, testing::ElementsAre(HttpResult::Downloaded, HttpResult::Downloaded, HttpResult::Failed,
	                 HttpResult::Failed, HttpResult::Downloaded, HttpResult::Downloaded));
	CHTTPDownloadThread::StopAll();
}

TEST(HttpDownload, WithoutTheProxyTheLastWordBlamesNoSite)
{
	const TempDir dir;
	const CPath file(wxString::FromUTF8(dir.File("nodes.dat")));
	EventLoop loop;
	const CapturedLog log;
	const Settings settings;
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PProxyPort = 1; // where nobody listens
	CHTTPDownloadThread::Start("http://a.i2p/", file, file, HttpDownloadKind::NodesFile,
	    [](HttpResult) { AddLogLine("Failed to download from http://a.i2p/", LOG_CRITICAL); });
	EXPECT_TRUE(loop.RunUntil([&] {
		const std::vector<std::string> lines = log.Lines();
		return !lines.empty() && lines.back().find("proxy of the I2P router (") != std::string::npos;
	}));
	CHTTPDownloadThread::StopAll();
}

TEST(HttpDownload, StopAllEndsThemAll)
{
	const TempDir dir;
	const CPath file(wxString::FromUTF8(dir.File("nodes.dat")));
	EventLoop loop;
	const CapturedLog log;
	HttpServer server{{"http://a.i2p/", {"", false}}};
	const Settings settings;
	UseProxy(server);
	for (int i = 0; i < 3; ++i) {
		CHTTPDownloadThread::Start(
		    "http://a.i2p/", file, file, HttpDownloadKind::NodesFile, [](HttpResult) {});
	}
	CHTTPDownloadThread::StopAll();
	EXPECT_TRUE(std::filesystem::is_empty(dir.Path()));
}
