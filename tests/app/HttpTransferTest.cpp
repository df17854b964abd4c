/*
 * Runs FetchByHttp against a local server that plays the proxy and maps each requested address to
 * a prepared answer. The tests look at the result, at the content of the target file and often at
 * the log or at the requests the proxy received. Fetch writes "old" into the target beforehand, so
 * a transfer that changed nothing leaves "old" there. A test sets the limits and the known date as
 * members of the fixture before it calls Fetch. The HttpMessage tests at the end need no network
 * and check how addresses, dates and heads are parsed.
 */
#include <map>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include "app/HttpMessage.h"
#include "app/HttpTransfer.h"
#include "support/CapturedLog.h"
#include "support/HttpServer.h"
#include "support/Mutate.h"
#include "support/Patience.h"
#include "support/TempDir.h"

using namespace std::chrono_literals;

namespace {

HttpProxy Through(const HttpServer& proxy)
{
	return {"127.0.0.1", proxy.GetPort()};
}

struct HttpTransfer : testing::Test {
	HttpResult Fetch(const wxString& url, const HttpProxy& proxy)
	{
		WriteWholeFile(dir.File("file"), "old");
		return FetchByHttp({.url = url,
		                       .target = CPath(wxString::FromUTF8(dir.File("file"))),
		                       .maxSize = 1000,
		                       .modified = modified,
		                       .patience = patience,
		                       .longest = longest},
		    proxy, stop.get_token())
		    .result;
	}
	/// What the target holds, if nothing else was left beside it.
	std::string Target()
	{
		// The empty braces are the end iterator, so this counts the directory's entries. A
		// temporary file left by a failed transfer makes it two.
		const auto files = std::distance(std::filesystem::directory_iterator(dir.Path()), {});
		return files == 1 ? ReadWholeFile(dir.File("file")) : "more than the target";
	}

	TempDir dir;
	CapturedLog log;
	std::stop_source stop;
	std::optional<std::chrono::sys_seconds> modified;
	std::chrono::milliseconds patience = PATIENCE;
	std::chrono::milliseconds longest = PATIENCE;
};

} // namespace

TEST_F(HttpTransfer, FetchesThroughTheProxyAndFollowsRedirections)
{
	HttpServer proxy{
	    {"http://a.i2p/", {"HTTP/1.1 302 Found\r\nLocation: http://b.i2p/x/y\r\n\r\n"}},
	    {"http://b.i2p/x/y", {"HTTP/1.0 301 Moved\nlocation: z?q=http://c/\n\n"}},
	    {"http://b.i2p/x/z?q=http://c/", {"HTTP/1.0 200 OK\r\nContent-Length: 3\r\n\r\nnew", false}},
	};
	EXPECT_EQ(Fetch("http://a.i2p", Through(proxy)), HttpResult::Downloaded);
	EXPECT_EQ(Target(), "new");
	const std::string end = "Connection: close\r\n\r\n";
	// Each redirection causes a new request with its own Host field, and the address without a
	// path is asked for as "/".
	EXPECT_EQ(proxy.TakeRequests(), "GET http://a.i2p/ HTTP/1.0\r\nHost: a.i2p\r\n" + end +
	                                    "GET http://b.i2p/x/y HTTP/1.0\r\nHost: b.i2p\r\n" + end +
	                                    "GET http://b.i2p/x/z?q=http://c/ HTTP/1.0\r\nHost: b.i2p\r\n" + end);
}

TEST_F(HttpTransfer, AServerThatMisbehavesChangesNothing)
{
	const std::string ok = "HTTP/1.0 200 OK\r\n";
	// The limit is 1000 bytes. 1001 can be refused from the head, but "endless" announces no
	// length, so the bytes have to be counted as they arrive. The head of "head" never ends and
	// needs a limit of its own. "chunks" uses an encoding that does not belong in an answer to an
	// HTTP/1.0 request.
	HttpServer proxy{
	    {"http://x/short", {ok + "Content-Length: 900\r\n\r\nabc"}},
	    {"http://x/long", {ok + "Content-Length: 2\r\n\r\nabc"}},
	    {"http://x/huge", {ok + "Content-Length: 1001\r\n\r\n"}},
	    {"http://x/endless", {ok + "\r\n" + std::string(5000, 'x')}},
	    {"http://x/head", {ok + std::string(200'000, 'x')}},
	    {"http://x/noise", {"hello\r\n\r\n"}},
	    {"http://x/missing", {"HTTP/1.0 404 Not Found\r\n\r\nnothing here"}},
	    {"http://x/circle", {"HTTP/1.0 302 Found\r\nLocation: /circle\r\n\r\n"}},
	    {"http://x/away", {"HTTP/1.0 302 Found\r\nLocation: file:///etc/passwd\r\n\r\n"}},
	    {"http://x/chunks", {ok + "Transfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n0\r\n\r\n"}},
	};
	for (const auto& [page, reason] : std::vector<std::pair<const char*, const char*>>{
	         {"short", "Expected 900 bytes, but downloaded 3 bytes"},
	         {"long", "Expected 2 bytes, but downloaded 3 bytes"},
	         {"huge", "larger than"},
	         {"endless", "larger than"},
	         {"head", "Invalid response"},
	         {"noise", "Invalid response"},
	         {"missing", "returned: 404"},
	         {"circle", "Too many"},
	         {"away", "Invalid URL"},
	         {"chunks", "Invalid response"},
	     }) {
		EXPECT_EQ(Fetch(wxString("http://x/") + page, Through(proxy)), HttpResult::Failed) << page;
		EXPECT_EQ(Target(), "old") << page;
		// The log grows over the rounds, so only its last line belongs to this page.
		EXPECT_NE(log.Lines().back().find(reason), std::string::npos) << log.Lines().back();
	}
}

TEST_F(HttpTransfer, NobodyChangesTheAddressBookOfTheRouter)
{
	const wxString falseName = "http://known.i2p/?update=true&i2paddresshelper=AAAA";
	HttpServer proxy{
	    {"http://x/", {"HTTP/1.0 302 Found\r\nLocation: " + falseName.utf8_string() + "\r\n\r\n"}}};
	for (const wxString& url : {falseName, wxString("http://x/")}) {
		EXPECT_EQ(Fetch(url, Through(proxy)), HttpResult::Failed);
		EXPECT_EQ(proxy.TakeRequests().find("i2paddresshelper"), std::string::npos);
	}
}

TEST_F(HttpTransfer, AServerThatFallsSilentIsGivenUp)
{
	// One sends nothing at all, the other stops after 3 of 900 bytes. Neither closes the
	// connection, so waiting has to end by itself.
	HttpServer proxy{
	    {"http://x/at-once", {"", false}},
	    {"http://x/later", {"HTTP/1.0 200 OK\r\nContent-Length: 900\r\n\r\nabc", false}},
	};
	// Only the patience with silence is shortened. The limit for the whole transfer stays as it
	// was.
	patience = 100ms;
	for (const char* url : {"http://x/at-once", "http://x/later"}) {
		EXPECT_EQ(Fetch(url, Through(proxy)), HttpResult::Failed);
		EXPECT_EQ(Target(), "old");
		EXPECT_NE(log.Lines().back().find("Unable to read"), std::string::npos) << log.Lines().back();
	}
}

TEST_F(HttpTransfer, AServerThatNeverComesToAnEndIsGivenUp)
{
	HttpServer proxy{{"http://x/", {"HTTP/1.0 200 OK\r\n\r\nnew"}}};
	// The answer is complete and correct, so nothing but the limit for the whole transfer can make
	// this fail.
	longest = 0ms;
	EXPECT_EQ(Fetch("http://x/", Through(proxy)), HttpResult::Failed);
	EXPECT_EQ(Target(), "old");
}

TEST_F(HttpTransfer, AnUnchangedFileIsNotFetchedAndTheSiteCantTellWhoHasIt)
{
	HttpServer proxy{
	    {"http://x/", {"HTTP/1.0 200 OK\r\nLast-Modified: Sun, 06 Nov 1994 08:49:37 GMT\r\n\r\nnew"}}};
	constexpr std::chrono::sys_seconds MODIFIED{784111777s};
	std::set<std::string> requests;
	// Only the same date counts as unchanged. One second earlier leads to a download, and so does
	// a date a century later, which a plain "older than" comparison would take for up to date
	// forever.
	for (const auto& [mine, result] : std::map<std::optional<std::chrono::sys_seconds>, HttpResult>{
	         {std::nullopt, HttpResult::Downloaded}, {MODIFIED - 1s, HttpResult::Downloaded},
	         {MODIFIED, HttpResult::NotNewer},
	         {MODIFIED + std::chrono::years(100), HttpResult::Downloaded}, // a liar had the site for a day
	     }) {
		modified = mine;
		EXPECT_EQ(Fetch("http://x/", Through(proxy)), result);
		EXPECT_EQ(Target(), result == HttpResult::NotNewer ? "old" : "new");
		requests.insert(proxy.TakeRequests());
	}
	// Four different dates led to one and the same request, so the date we know is never sent and
	// the comparison happens on our side.
	EXPECT_EQ(requests.size(), 1U);
}

TEST_F(HttpTransfer, NothingIsFetchedWithoutTheProxy)
{
	HttpServer server{{"/", {"HTTP/1.0 200 OK\r\n\r\ndirect"}}};
	const wxString url = wxString::Format("http://127.0.0.1:%d/", server.GetPort());
	// Nothing is expected to listen at port 1. The server would answer a direct request, so its
	// empty list shows that none was tried.
	EXPECT_EQ(Fetch(url, {"127.0.0.1", 1}), HttpResult::Failed);
	EXPECT_EQ(server.TakeRequests(), "");
}

TEST_F(HttpTransfer, AStopRequestEndsItSoonAndSilently)
{
	HttpServer proxy{{"http://x/", {"", false}}};
	// The stop may come before the transfer begins or while it waits for the silent server. Both
	// have to end it.
	const std::jthread stopper([this] { stop.request_stop(); });
	EXPECT_EQ(FetchByHttp(
	              {.url = "http://x/", .target = CPath(wxString::FromUTF8(dir.File("file"))), .modified = {}},
	              Through(proxy), stop.get_token())
	              .result,
	    HttpResult::Failed);
	// The other failures explain themselves in the log; a stop that was asked for does not.
	EXPECT_EQ(log.Lines(), std::vector<std::string>{});
}

TEST(HttpMessage, AddressesThatCouldChangeARequestAreRefused)
{
	// A blank or a line break inside an address would end the request line early or add a field of
	// its own.
	for (const char* url : {"", "http://", "https://x/", "ftp://x", "http://x/a b", "http://x/\r\nX: y"}) {
		EXPECT_FALSE(ParseHttpUrl(url)) << url;
	}
	// The scheme becomes lower case, the missing path becomes "/", é becomes its two UTF-8 bytes
	// in percent form, and the part after # is dropped.
	EXPECT_EQ(ParseHttpUrl("HTTP://x.i2p:80?é#part")->GetText(), "http://x.i2p:80/?%C3%A9");
	EXPECT_EQ(ParseHttpUrl(" http://x/list \r\n")->GetText(), "http://x/list") << "as it was pasted";
}

TEST(HttpMessage, ADateIsReadOnlyInItsOneForm)
{
	const std::string date = "Sun, 06 Nov 1994 08:49:37 GMT";
	EXPECT_EQ(ParseHttpDate(date), std::chrono::sys_seconds(784111777s));
	// The fourth has the right form but names a day that doesn't exist; the last has text after a
	// complete date.
	for (const char* other : {"", "yesterday", "Sun, 06 Nov 1994", "Wed, 31 Feb 1999 08:49:37 GMT",
	         "Sun, 06 Nov 1994 08:49:37 GMT+1"}) {
		EXPECT_FALSE(ParseHttpDate(other)) << other;
	}
}

TEST(HttpMessage, ReadsDamagedAnswers)
{
	// One field of each kind, so that the mutations reach the parsing of lengths, locations, dates
	// and encodings.
	const std::vector<uint8_t> sample =
	    BytesOf("HTTP/1.1 200 OK\r\nContent-Length: 12\r\nLocation: http://a/b\r\n"
	            "Last-Modified: Sun, 06 Nov 1994 08:49:37 GMT\r\n"
	            "Transfer-Encoding: chunked\r\n\r\n");
	// Nothing is expected of the results. The test is passed when no input makes the parser crash.
	ForEachMutation({sample}, [](std::span<const uint8_t> input) {
		if (const std::optional<HttpHead> head = ParseHttpHead(TextOf(input))) {
			static_cast<void>(ResolveLocation({"x", "/y"}, head->location));
		}
	});
}
