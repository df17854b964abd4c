/*
 * Downloads files through a small local HTTP server that plays the router's proxy, and waits in an
 * event loop for the callback with the result. The tests cover when a file is fetched again, which
 * log line comes last on a failure, and what StopAll leaves on the disk. Each test sets the proxy
 * port before it starts a download and ends with StopAll.
 */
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
	// Requests go to the local server as their proxy, so the .i2p hosts in the addresses need not
	// exist.
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PProxyPort = server.GetPort();
}

} // namespace

TEST(HttpDownload, FetchesASecondTimeOnlyANewerFile)
{
	const TempDir dir;
	const CPath file(wxString::FromUTF8(dir.File("ipfilter.dat")));
	EventLoop loop;
	const CapturedLog log;
	const HttpAnswer dated("HTTP/1.0 200 OK\r\nLast-Modified: Sun, 06 Nov 1994 08:49:37 GMT\r\n\r\ncontent");
	const HttpServer server{{"http://a.i2p/list", dated}, {"http://a.i2p/other", dated},
	    {"http://a.i2p/undated", {"HTTP/1.0 200 OK\r\n\r\ncontent"}}};
	const Settings settings;
	UseProxy(server);
	// Waits for the result before it returns, so each download finds the file as the one before
	// has left it.
	const auto download = [&](const char* url) {
		std::optional<HttpResult> result;
		CHTTPDownloadThread::Start(
		    url, file, file, HttpDownloadKind::IPFilter, [&](HttpResult end) { result = end; });
		EXPECT_TRUE(loop.RunUntil([&] { return result.has_value(); }));
		return result;
	};

	EXPECT_EQ(download("http://a.i2p/list"), HttpResult::Downloaded);
	EXPECT_EQ(ReadWholeFile(dir.File("ipfilter.dat")), "content");
	// The same address gives the same Last-Modified date as before, so the file on the disk is
	// kept.
	EXPECT_EQ(download("http://a.i2p/list"), HttpResult::NotNewer);
	// The date is equal here too. A comparison of dates without the address would wrongly give
	// NotNewer.
	EXPECT_EQ(download("http://a.i2p/other"), HttpResult::Downloaded) << "the file is that of the first one";
	// Without a Last-Modified date there is nothing to compare, so the second request downloads
	// the content again as well.
	EXPECT_EQ(download("http://a.i2p/undated"), HttpResult::Downloaded);
	EXPECT_EQ(download("http://a.i2p/undated"), HttpResult::Downloaded);
	// What is known of an earlier download must not count once its file is gone.
	CPath::RemoveFile(file);
	EXPECT_EQ(download("http://a.i2p/list"), HttpResult::Downloaded);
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
	// The callback writes a line that blames the site. The wait below ends only when a line about
	// the proxy is the last one, so that line has to come after the callback.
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
	// The event loop has not run since the three downloads began. They share one target, and not
	// even a partial file may remain.
	CHTTPDownloadThread::StopAll();
	EXPECT_TRUE(std::filesystem::is_empty(dir.Path()));
}
