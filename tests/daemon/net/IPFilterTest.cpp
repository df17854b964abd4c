/*
 * Runs the scanner for lists of address ranges on its own, and the daemon's filter on real files
 * in a settings directory. The Filter fixture writes both lists, starts the scheduler and the
 * filter, and counts finished loads through a callback of the network. A load takes effect only as
 * the event loop runs, so tests change something, ask for a reload, and run the loop until a count
 * or a log line shows the result. The download test adds a local HTTP server that stands in as the
 * proxy.
 */
#include "daemon/net/IPFilter.h"

#include <filesystem>

#include <gtest/gtest.h>
#include <wx/mstream.h>
#include <wx/zstream.h>

#include "daemon/net/IPFilterList.h"
#include "daemon/net/Node.h"
#include "daemon/runtime/HttpDownload.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/HttpServer.h"
#include "support/Mutate.h"
#include "support/NoRights.h"

namespace {

/// What the scanner makes of a list: ranges with their levels, and "!" for each line that is malformed.
std::string Read(std::string_view list)
{
	IPFilterScanner scanner(list);
	std::string text;
	while (const auto entry = scanner.Lex()) {
		text += (CFormat("%x-%x,%u ") % entry->first % entry->last % entry->level).GetString().utf8_string();
	}
	// The marks follow all ranges, wherever the malformed lines stood, because the count is
	// complete only after the last Lex.
	return text + std::string(scanner.GetMalformedCount(), '!');
}

/// The hash code of a destination that begins with these four bytes.
uint32_t Dest(uint8_t a, uint8_t b, uint8_t c, uint8_t d)
{
	const std::array<uint8_t, 4> bytes{a, b, c, d};
	return LoadLittleEndian<uint32_t>(bytes.data());
}

/// A daemon's filter, with lists in its configuration directory.
struct Filter {
	explicit Filter(const std::string& list, const std::string& ownList = "")
	{
		WriteWholeFile(settings.File("ipfilter.dat"), list);
		// Without an own list the file still exists, but holds only a comment and so no ranges.
		WriteWholeFile(settings.File("ipfilter_static.dat"), ownList.empty() ? "# none\n" : ownList);
		// This has to be set before Start, or the first load could go uncounted.
		node.network.onFilterLoaded = [this] { ++loads; };
		CThreadScheduler::Start();
		filter.Start(wxString::FromUTF8(settings.File("")));
	}
	~Filter()
	{
		// Both are stopped here, while the node, the settings and the log still exist; members are
		// destroyed only after this body.
		CHTTPDownloadThread::StopAll();
		CThreadScheduler::Terminate();
	}

	[[nodiscard]] bool RunUntilLoaded(int times = 1)
	{
		// The number is a total since the start, not a number of further loads: after one load,
		// the next wait has to ask for 2.
		return loop.RunUntil([&] { return loads >= times; });
	}

	CapturedLog log;
	Settings settings;
	EnabledCategory category{LogCategory::IPFilter};
	EventLoop loop;
	Node node{settings};
	CIPFilter& filter = *node.network.ipfilter;
	int loads = 0;
};

std::string GZip(const std::string& content)
{
	wxMemoryOutputStream packed;
	// The temporary stream ends with this statement, and its destructor writes the rest of the
	// data and the gzip trailer. Only then is the length of the output final.
	wxZlibOutputStream(packed, 9, wxZLIB_GZIP).Write(content.data(), content.size());
	std::string bytes(static_cast<std::size_t>(packed.GetLength()), '\0');
	packed.CopyTo(bytes.data(), bytes.size());
	return bytes;
}

} // namespace

TEST(IPFilterScanner, ReadsTheLinesOfCommonLists)
{
	// A line has either a level after the range or a name with a colon before it, and then the
	// level is 0. The last colon before the range ends the name, so "a:b:c:" is one name, while a
	// colon behind the level means nothing. Comments and blank lines are not malformed. The long
	// case has four bad lines: a number of 300, a level of 256, a range with neither level nor
	// name, and HTML. The good line behind them is still read.
	for (const auto& [list, ranges] : std::vector<std::pair<const char*, const char*>>{
	         {"1.2.3.4 - 1.2.3.9 , 126 , some name", "1020304-1020309,126 "},
	         {" \t001.002.003.004-1.2.3.9,0,\r\n", "1020304-1020309,0 "},
	         {"1.2.3.4 - 1.2.3.9 , 7 , of x:5.5.5.5-6.6.6.6", "1020304-1020309,7 "},
	         {"badname:1.2.3.4-1.2.3.9", "1020304-1020309,0 "},
	         {"\xEF\xBB\xBF"
	          "a:b:c:1.2.3.4 - 1.2.3.9 and more",
	             "1020304-1020309,0 "},
	         {"# x:1.2.3.4-1.2.3.9\n\n \t\r\n", ""},
	         {"1.2.3.300 - 1.2.3.9 , 7 , a\n1.2.3.4 - 1.2.3.9 , 256 , "
	          "b\n1.2.3.4-1.2.3.9\n<html>\n9:1.1.1.1-2.2.2.2",
	             "1010101-2020202,0 !!!!"},
	         {"", ""},
	     }) {
		EXPECT_EQ(Read(list), ranges) << list;
	}
}

TEST(IPFilterScanner, DamagedListsDoNoHarm)
{
	// The result doesn't matter here; the scanner only has to come to the end of whatever it is
	// given.
	ForEachMutation({BytesOf("1.2.3.4 - 1.2.3.9 , 126 , name\n#\na:b:1.2.3.4-1.2.3.9\n")},
	    [](std::span<const uint8_t> input) { (void)Read(TextOf(input)); });
}

TEST(IPFilter, BlocksEverybodyUntilItIsReady)
{
	Filter test("10.0.0.0 - 10.0.0.255 , 100 , x\n");
	// The address is outside the list, yet blocked, since the loop has not run and no load has
	// been taken in.
	EXPECT_TRUE(test.filter.IsFiltered(Dest(11, 0, 0, 5)));
	EXPECT_TRUE(test.filter.IsFiltered(Dest(11, 0, 0, 5), true));
	// With this preference off, a query with the second argument set passes even before the list
	// is there.
	CPreferences::IpFilterServers = false;
	EXPECT_FALSE(test.filter.IsFiltered(Dest(11, 0, 0, 5), true));
	ASSERT_TRUE(test.RunUntilLoaded());
	EXPECT_FALSE(test.filter.IsFiltered(Dest(11, 0, 0, 5)));
	EXPECT_TRUE(test.filter.IsFiltered(Dest(10, 0, 0, 5)));
	EXPECT_TRUE(test.log.Contains("Filtered IP 10.0.0.5"));
}

TEST(IPFilter, TheOwnListHoldsOverTheFetchedOne)
{
	Filter test("10.0.0.0 - 10.255.255.255 , 0 , all\n0.0.0.0 - 0.255.255.255 , 127 , harmless\n",
	    "10.1.0.0 - 10.1.255.255 , 200 , friends\n255.255.255.255 - 255.255.255.255 , 126 , one\n");
	ASSERT_TRUE(test.RunUntilLoaded());
	for (const auto& [dest, isBlocked] : std::vector<std::pair<uint32_t, bool>>{
	         {Dest(9, 255, 255, 255), false},
	         {Dest(10, 0, 0, 0), true},
	         {Dest(10, 0, 255, 255), true},
	         {Dest(10, 1, 0, 0), false},
	         {Dest(10, 1, 255, 255), false},
	         {Dest(10, 2, 0, 0), true},
	         {Dest(10, 255, 255, 255), true},
	         {Dest(11, 0, 0, 0), false},
	         {Dest(0, 0, 0, 0), false},
	         {Dest(255, 255, 255, 255), true},
	         {Dest(255, 255, 255, 254), false},
	     }) {
		EXPECT_EQ(test.filter.IsFiltered(dest), isBlocked) << std::hex << dest;
	}
}

TEST(IPFilter, AChangeDuringALoadIsNotLost)
{
	Filter test("10.0.0.0 - 10.0.0.255 , 150 , x\n");
	std::vector<bool> isBlocked; // after each load
	// This replaces the fixture's callback, so its counter stays at 0 and RunUntilLoaded can't be
	// used in this test.
	test.node.network.onFilterLoaded = [&] {
		isBlocked.push_back(test.filter.IsFiltered(Dest(10, 0, 0, 5)));
	};
	CPreferences::FilterLevel = 200; // the first load has begun with 127
	// The first load is not taken in yet. The request must lead to a second one, which sees level
	// 200 and so blocks the range of level 150.
	test.filter.Reload();
	ASSERT_TRUE(test.loop.RunUntil([&] { return isBlocked.size() >= 2; }));
	EXPECT_EQ(isBlocked, (std::vector{false, true}));
}

TEST(IPFilter, WhoeverAsksForAReloadHearsWhatHasComeOfIt)
{
	Filter test("10.0.0.0 - 10.0.0.255 , 0 , x\n");
	ASSERT_TRUE(test.RunUntilLoaded());
	const std::string news = "ipfilter.dat was read again. 1 IP-range is blocked.";
	test.filter.Reload();
	// The second load is over before the log is searched, so a missing line means that it was not
	// written, not that it is late.
	ASSERT_TRUE(test.RunUntilLoaded(2));
	EXPECT_FALSE(test.log.Contains(news)) << "nobody has asked";
	test.filter.ReloadAndTell();
	EXPECT_TRUE(test.loop.RunUntil([&] { return test.log.Contains(news); }));
}

TEST(IPFilter, WhoeverHasAListForTheInternetHearsThatItHitsAnybody)
{
	Filter test("10.1.2.3 - 10.1.2.3 , 0 , one peer\n");
	ASSERT_TRUE(test.RunUntilLoaded());
	EXPECT_FALSE(test.log.Contains("of 100 people"));
	// The filter compares the first four bytes of a destination's hash, which are spread evenly.
	// The first range is 1/256 of all values and the second 32/256, together 33/256 or 12.9
	// percent, which is rounded down to 12. A single address comes to nothing and gives no
	// warning.
	WriteWholeFile(test.settings.File("ipfilter.dat"),
	    "10.0.0.0 - 10.255.255.255 , 0 , private\n224.0.0.0 - 255.255.255.255 , 0 , reserved\n");
	test.filter.Reload();
	EXPECT_TRUE(test.loop.RunUntil(
	    [&] { return test.log.Contains("ipfilter.dat keeps 12 of 100 people in I2P from you"); }));
}

TEST(IPFilter, AListWithoutTheRightToReadItIsCalledThat)
{
	const NoRights none; // comes before the threads that read
	Filter test("10.0.0.0 - 10.0.0.255 , 0 , x\n");
	ASSERT_TRUE(test.RunUntilLoaded());
	const std::string list = test.settings.File("ipfilter.dat");
	// The first load has succeeded by now, so the message can only come from the reload.
	std::filesystem::permissions(list, std::filesystem::perms::none);
	test.filter.Reload();
	EXPECT_TRUE(test.loop.RunUntil(
	    [&] { return test.log.Contains("file '" + list + "', could not open file. (Permission denied)"); }));
}

TEST(IPFilter, AListThatBecomesUnreadableStaysInForce)
{
	Filter test("10.0.0.0 - 10.0.0.255 , 0 , x\n");
	ASSERT_TRUE(test.RunUntilLoaded());
	WriteWholeFile(test.settings.File("ipfilter.dat"), "\x0E broken");
	test.filter.Reload();
	ASSERT_TRUE(test.loop.RunUntil([&] { return test.log.Contains("unknown format encountered."); }));
	// The log line may come before the end of the load, so whatever is still pending is handled
	// before the filter is asked.
	test.loop.RunPending();
	EXPECT_TRUE(test.filter.IsFiltered(Dest(10, 0, 0, 5)));

	// The unreadable list did not count as a load, so the totals go on with 2.
	const auto isFilteredAfter = [&](int loads) {
		test.filter.Reload();
		EXPECT_TRUE(test.RunUntilLoaded(loads));
		return test.filter.IsFiltered(Dest(10, 0, 0, 5));
	};
	WriteWholeFile(test.settings.File("ipfilter.dat"), ""); // the user wants none
	EXPECT_FALSE(isFilteredAfter(2));
	// The range has to be back in force, or the removal of the file below would show no change.
	WriteWholeFile(test.settings.File("ipfilter.dat"), "10.0.0.0 - 10.0.0.255 , 0 , x\n");
	EXPECT_TRUE(isFilteredAfter(3));
	std::filesystem::remove(test.settings.File("ipfilter.dat"));
	EXPECT_FALSE(isFilteredAfter(4));
}

TEST(IPFilter, OnlyARealListTakesThePlaceOfTheOldOne)
{
	// The page comes with status 200 and contains both a colon and an address, so only its lack of
	// a range gives it away.
	const std::string page = "<html><body>Destination not found: 127.0.0.1</body></html>\n";
	const HttpServer server{{"http://a.i2p/page", {"HTTP/1.0 200 OK\r\n\r\n" + page}},
	    {"http://a.i2p/list", {"HTTP/1.0 200 OK\r\nLast-Modified: Sun, 06 Nov 1994 08:49:37 GMT\r\n\r\n" +
	                              GZip("new:20.0.0.0-20.0.0.255\n")}}};
	std::string ownList; // so long that the next download may come before the last one is judged
	for (int i = 0; i < 20'000; ++i) {
		ownList += (CFormat("own:30.%d.%d.0-30.%d.%d.9\n") % (i / 256) % (i % 256) % (i / 256) % (i % 256))
		               .GetString()
		               .utf8_string();
	}
	Filter test("old:10.0.0.0-10.0.0.255\n", ownList);
	// Requests for the .i2p addresses go to the local server as their proxy. These preferences are
	// set before the loop first runs, which is early enough for the download that follows the
	// first load.
	CPreferences::I2PServerInternal = true;
	CPreferences::I2PProxyPort = server.GetPort();
	CPreferences::IPFilterAutoLoad = true;
	CPreferences::IPFilterURL = "http://a.i2p/first";
	ASSERT_TRUE(test.RunUntilLoaded());
	EXPECT_TRUE(test.loop.RunUntil([&] {
		return test.log.Contains("Failed to download ipfilter.dat from http://a.i2p/first");
	})) << "the user wants a new one at each start";
	// Each call waits for a different log line. The file is compared at once, so it must be in its
	// final state when that line is written.
	const auto expect = [&](const char* url, const char* line, const char* content) {
		test.filter.Update(url);
		EXPECT_TRUE(test.loop.RunUntil([&] { return test.log.Contains(line); })) << url;
		EXPECT_EQ(test.settings.Content("ipfilter.dat"), content) << url;
	};
	expect("http://a.i2p/page", "holds no IP-ranges", "old:10.0.0.0-10.0.0.255\n");
	expect("http://a.i2p/none", "Failed to download ipfilter.dat from http://a.i2p/none",
	    "old:10.0.0.0-10.0.0.255\n");
	EXPECT_TRUE(test.filter.IsFiltered(Dest(10, 0, 0, 5)));
	// The server sends the list packed, and the file must hold it unpacked.
	expect("http://a.i2p/list", "Successfully updated ipfilter.dat", "new:20.0.0.0-20.0.0.255\n");
	// The new list is loaded only after the success is logged, so the filter itself is polled.
	ASSERT_TRUE(test.loop.RunUntil([&] { return test.filter.IsFiltered(Dest(20, 0, 0, 5)); }));
	EXPECT_FALSE(test.filter.IsFiltered(Dest(10, 0, 0, 5)));
	// The answer has the same Last-Modified date as before, so the file stays.
	expect("http://a.i2p/list", "because requested file is not newer", "new:20.0.0.0-20.0.0.255\n");
}

TEST(IPFilter, TheFirstStartLeavesAFileForTheUser)
{
	const Settings settings;
	// The fixture would write both lists itself, so the node is built by hand in an empty
	// directory.
	Node node(settings);
	node.network.ipfilter->Start(wxString::FromUTF8(settings.File("")));
	CThreadScheduler::Terminate();
	EXPECT_NE(
	    settings.Content("ipfilter_static.dat").find("Orvex will not change this file."), std::string::npos);
	EXPECT_EQ(Read(settings.Content("ipfilter.dat")), "");
}
