/*
 * Feeds CStatistics with events under a clock set by hand and compares the tree that it builds for
 * remote controls. LinesBelow walks down the tree by the beginnings of labels, and ShowLine turns
 * the lines found there into text. Labels keep their format codes, with the values behind them, so
 * "Uptime: %s 1" means an uptime of 1. Removing something that was not counted must raise an
 * assertion, which the tests fetch with TakeLastAssertion.
 */
#include "daemon/statistics/Statistics.h"

#include <gtest/gtest.h>

#include "app/ConfigFile.h"
#include "daemon/statistics/ClientProgram.h"
#include "libs/common/Format.h"
#include "libs/ec/cpp/ECTag.h"
#include "support/Asserts.h"
#include "support/TempDir.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

/// Statistics that start at second 1000 of a clock that stands still.
struct Fixture {
	TempDir dir;
	std::unique_ptr<CConfigFile> config = CConfigFile::Open(dir.File("orvex.conf"));
	// Statistics reads this member through its clock, so it must be declared, and thus
	// initialised, before it.
	milliseconds now = seconds(1000);
	CStatistics statistics{std::make_unique<CStatisticsFile>(CPath(dir.File("statistics.dat")), *config),
	    [this] { return now; }};
};

wxString Show(const CECTag& value)
{
	switch (value.GetType()) {
	case EC_TAGTYPE_STRING:
		return value.GetStringData();
	case EC_TAGTYPE_DOUBLE:
		return CFormat("%g") % value.GetDoubleData();
	default:
		return CFormat("%u") % value.GetInt();
	}
}

/// A line of the tree as a remote control shows it, but for its units: the label, the values, and in brackets
/// those that belong to another value.
std::string ShowLine(const CECTag& line)
{
	wxString text = line.GetStringData();
	for (const CECTag& value : line.GetChildren()) {
		if (value.GetTagName() == EC_TAG_STAT_NODE_VALUE) {
			text += " " + Show(value);
			// A total or a percentage hangs below the value it belongs to, which gives "3 (75)".
			if (const CECTag* second = value.GetTagByName(EC_TAG_STAT_NODE_VALUE)) {
				text += " (" + Show(*second) + ")";
			}
		}
	}
	return text.utf8_string();
}

/// The lines right below the one that is reached by these labels.
std::vector<std::string> LinesBelow(const CECTag& tree, std::initializer_list<const char*> path = {})
{
	const CECTag* parent = &tree;
	for (const char* label : path) {
		const auto& lines = parent->GetChildren();
		const auto found = std::ranges::find_if(lines, [&](const CECTag& line) {
			// Comparing the beginning lets a path leave out the rest: "Uploaded" finds "Uploaded
			// Data (Session (Total)): %s". The first match wins.
			return line.GetTagName() == EC_TAG_STATTREE_NODE && line.GetStringData().StartsWith(label);
		});
		if (found == lines.end()) {
			// Returned in place of the lines, so a failed comparison names the label that is
			// missing.
			return {std::string("no line ") + label};
		}
		parent = &*found;
	}
	std::vector<std::string> texts;
	for (const CECTag& line : parent->GetChildren()) {
		if (line.GetTagName() == EC_TAG_STATTREE_NODE) {
			texts.push_back(ShowLine(line));
		}
	}
	return texts;
}

using Lines = std::vector<std::string>;

ClientProgram Client(uint8_t software, uint32_t version, const wxString& text, const wxString& system = "")
{
	return {software, version, text, system};
}

} // namespace

TEST(Statistics, AFreshTreeShowsWhatItCan)
{
	Fixture f;
	// Seconds are cut off, not rounded: 1999 ms show as 1.
	f.now += milliseconds(1999);
	const CECTag tree = f.statistics.CreateTreeTag(0);
	EXPECT_EQ(LinesBelow(tree),
	    (Lines{"Uptime: %s 1", "Transfer", "Connection", "Clients", "Servers", "Shared Files"}));
	EXPECT_EQ(LinesBelow(tree, {"Transfer"}),
	    (Lines{"Session UL:DL Ratio (Total): %s Not available", "Uploads", "Downloads"}));
	EXPECT_EQ(LinesBelow(tree, {"Clients"}),
	    (Lines{"Total: %i Known: %i 0 0", "Unknown: %s 0", "Filtered: %s 0", "Banned: %s 0"}));
	EXPECT_EQ(LinesBelow(tree, {"Shared Files"}),
	    (Lines{"Number of Shared Files: %s 0", "Total size of Shared Files: %s 0"}));
	EXPECT_EQ(LinesBelow(tree, {"Transfer", "Uploads"}).size(), 11U);
	EXPECT_EQ(LinesBelow(tree, {"Connection"}).size(), 9U);
}

TEST(Statistics, FileDataIsCountedForAllWhoAsk)
{
	Fixture f;
	// Zero bytes are no transfer, so the tree must not gain a line for the time since the first
	// one.
	f.statistics.AddUploadedBytes(0);
	EXPECT_EQ(LinesBelow(f.statistics.CreateTreeTag(0), {"Connection"}).size(), 9U);

	f.statistics.AddUploadedBytes(300);
	// 40 and 4 both belong to Shareaza and make 150. These calls leave the uploaded total at 300,
	// while the download below also adds its 100 to the downloaded total, hence the ratio of 3.00.
	f.statistics.AddUploadToSoft(40, 100);
	f.statistics.AddUploadToSoft(4, 50);
	f.statistics.AddUploadToSoft(7, 200);
	f.statistics.AddDownloadFromSoft(7, 100);
	f.now += seconds(10);
	const CECTag tree = f.statistics.CreateTreeTag(0);
	EXPECT_EQ(LinesBelow(tree, {"Transfer"}).front(), "Session UL:DL Ratio (Total): %s 3.00 : 1 (3.00 : 1)");
	EXPECT_EQ(
	    LinesBelow(tree, {"Transfer", "Uploads"}).front(), "Uploaded Data (Session (Total)): %s 300 (300)");
	EXPECT_EQ(
	    LinesBelow(tree, {"Transfer", "Uploads", "Uploaded"}), (Lines{"Orvex: %s 200", "Shareaza: %s 150"}));
	EXPECT_EQ(LinesBelow(tree, {"Connection"})[1], "Average upload rate (Session): %s 30");
	EXPECT_EQ(LinesBelow(tree, {"Connection"})[5], "Time Since First Transfer: %s 10");

	f.statistics.OnServerConnected();
	const auto lines = [&] { return LinesBelow(f.statistics.CreateTreeTag(0), {"Connection"}); };
	EXPECT_EQ(lines()[6], "Connected To Server Since: %s 0");
	// Without a server the line is left out, and the one behind it moves up to index 6.
	f.statistics.OnServerDisconnected();
	EXPECT_TRUE(lines()[6].starts_with("Active Connections"));
}

TEST(Statistics, OverheadCountsInItsKindAndInTheTotal)
{
	Fixture f;
	f.statistics.AddUpOverhead(Overhead::Other, 10);
	f.statistics.AddUpOverhead(Overhead::Kad, 500);
	f.now += milliseconds(300);
	f.statistics.CalculateRates();
	// 510 bytes make 102 per second when spread over five seconds, although only 300 ms have
	// passed.
	EXPECT_DOUBLE_EQ(f.statistics.GetUpOverheadRate(), 102);
	const Lines lines = LinesBelow(f.statistics.CreateTreeTag(0), {"Transfer", "Uploads"});
	EXPECT_EQ(lines[1], "Total Overhead (Packets): %s 510 (2)");
	EXPECT_EQ(lines[2], "File Request Overhead (Packets): %s 0 (0)");
	EXPECT_EQ(lines[5], "Kad Overhead (Packets): %s 500 (1)");
}

TEST(Statistics, SourcesStandInTheOrderOfTheirNumber)
{
	Fixture f;
	for (const uint8_t origin : std::initializer_list<uint8_t>{3, 1, 1, 1}) {
		f.statistics.AddSourceOrigin(origin);
	}
	// Three of four sources are 75 percent. Origin 1 comes first though 3 was added before it;
	// with its last source gone, origin 3 disappears from the list.
	EXPECT_EQ(LinesBelow(f.statistics.CreateTreeTag(0), {"Transfer", "Downloads", "Found"}),
	    (Lines{"Local Server: %s 3 (75)", "Kad: %s 1 (25)"}));
	f.statistics.RemoveSourceOrigin(3);
	EXPECT_EQ(f.statistics.GetFoundSourceCount(), 3U);
	EXPECT_EQ(LinesBelow(f.statistics.CreateTreeTag(0), {"Transfer", "Downloads", "Found"}),
	    (Lines{"Local Server: %s 3 (100)"}));

	EXPECT_EQ(TakeLastAssertion(), "");
	// Nothing was counted for 8, so the total must stay at 3 rather than sink.
	f.statistics.RemoveSourceOrigin(8);
	EXPECT_NE(TakeLastAssertion(), "");
	EXPECT_EQ(f.statistics.GetFoundSourceCount(), 3U);
}

TEST(Statistics, ClientsAreSortedIntoProgramsVersionsAndSystems)
{
	Fixture f;
	f.statistics.AddKnownClient(Client(3, 5, "1.0", "Linux"));
	f.statistics.AddKnownClient(Client(3, 5, "1.0"));
	f.statistics.AddKnownClient(Client(3, 6, "1.1"));
	f.statistics.AddKnownClient(Client(1, 1, "0.1"));
	f.statistics.AddKnownClient(Client(1, 2, "0.2"));
	f.statistics.AddKnownClient(Client(54, 0, ""));

	const CECTag tree = f.statistics.CreateTreeTag(1);
	// Percentages refer to the five known clients: 3 of 5 are 60. The client of program 54 counts
	// in the total but not among the known.
	EXPECT_EQ(LinesBelow(tree, {"Clients"}),
	    (Lines{"Total: %i Known: %i 6 5", "Tarvo: %s 3 (60)", "cDonkey: %s 2 (40)", "Unknown: %s 1",
	        "Filtered: %s 0", "Banned: %s 0"}));
	EXPECT_EQ(LinesBelow(tree, {"Clients", "Tarvo"}), (Lines{"Version", "Operating System"}));
	// The argument 1 leaves a single version, the one with the higher number 6, although two
	// clients use 1.0. Its share still refers to all three clients.
	EXPECT_EQ(LinesBelow(tree, {"Clients", "Tarvo", "Version"}), (Lines{"1.1: %s 1 (33.3333)"}));
	EXPECT_EQ(LinesBelow(tree, {"Clients", "Tarvo", "Operating"}),
	    (Lines{"Linux: %s 1 (33.3333)", "Not Received: %s 2 (66.6667)"}));
	// Here the versions stand right below the program, without the two groups that Tarvo has.
	EXPECT_EQ(LinesBelow(tree, {"Clients", "cDonkey"}), (Lines{"0.2: %s 1 (50)"}));

	f.statistics.RemoveKnownClient(Client(3, 6, "1.1"));
	EXPECT_EQ(LinesBelow(f.statistics.CreateTreeTag(1), {"Clients", "Tarvo", "Version"}),
	    (Lines{"1.0: %s 2 (100)"}));
	EXPECT_EQ(TakeLastAssertion(), "");
	f.statistics.RemoveKnownClient(Client(7, 1, "1.0"));
	EXPECT_NE(TakeLastAssertion(), "");
}

TEST(Statistics, PeersCannotFillTheTreeOrItsFormats)
{
	Fixture f;
	f.statistics.AddKnownClient(Client(7, 1, "1.0", "100%n" + wxString('x', 100)));
	const Lines systems = LinesBelow(f.statistics.CreateTreeTag(0), {"Clients", "Orvex", "Operating"});
	// The text is cut to 64 characters, 5 and 59, before the percent sign is doubled. The label
	// serves as a format, in which a single %n would count as a code.
	EXPECT_EQ(systems, (Lines{"100%%n" + std::string(59, 'x') + ": %s 1 (100)"}));

	for (uint32_t version = 2; version <= 1000; ++version) {
		f.statistics.AddKnownClient(Client(7, version, "1.0"));
	}
	Lines versions = LinesBelow(f.statistics.CreateTreeTag(0), {"Clients", "Orvex", "Version"});
	// One hundred versions get their own line, and the other 900 of the 1000 clients share the
	// last.
	EXPECT_EQ(versions.size(), 101U);
	EXPECT_EQ(versions.back(), "Others: %s 900 (90)");
	// Clients counted among the others must be removable too, without an assertion.
	for (uint32_t version = 2; version <= 1000; ++version) {
		f.statistics.RemoveKnownClient(Client(7, version, "1.0"));
	}
	EXPECT_EQ(LinesBelow(f.statistics.CreateTreeTag(0), {"Clients", "Orvex", "Version"}),
	    (Lines{"1.0: %s 1 (100)"}));
	EXPECT_EQ(TakeLastAssertion(), "");
}

TEST(Statistics, TheNetworkIsAskedBeforeTheTreeIsShown)
{
	Fixture f;
	f.statistics.AddDeletedServer();
	f.statistics.SetNetworkStatus([] {
		return NetworkStatus{
		    .sharedFiles = 2, .sharedBytes = 10, .servers = 10, .failedServers = 3, .serverOccupation = 12.5};
	});
	const Lines servers = LinesBelow(f.statistics.CreateTreeTag(0), {"Servers"});
	// 10 servers less 3 failed ones leave 7 working.
	EXPECT_EQ(Lines(servers.begin(), servers.begin() + 4),
	    (Lines{"Working Servers: %i 7", "Failed Servers: %i 3", "Total: %s 10", "Deleted Servers: %s 1"}));
	EXPECT_EQ(servers.back(), "Server Occupation: %.2f%% 12.5");
	// 10 bytes in 2 files. In a tree without files this line is missing.
	EXPECT_EQ(LinesBelow(f.statistics.CreateTreeTag(0), {"Shared"}).back(), "Average file size: %s 5");
}
