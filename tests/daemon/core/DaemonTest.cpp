/*
 * Starts the real orvexd as a process of its own and judges it from outside: by its output and
 * log, its exit code, the files it leaves, and what a router or web server inside the test has
 * seen of it. Most tests prepare a Home with settings, start the daemon on it, wait for a line
 * that proves it has got far enough, and only then send a signal or start a second process. Two
 * tests steer it through a remote control instead. The handling of SIGHUP is the one thing that
 * tests change for the whole test process, and daemons inherit it.
 */
#include <algorithm>
#include <csignal>
#include <filesystem>
#include <set>
#include <thread>

#include <gtest/gtest.h>
#include <wx/fileconf.h>

#include "Home.h"
#include "SteeredDaemon.h"
#include "daemon/statistics/StatisticsFile.h"
#include "libs/i2p/I2PAddress.h"
#include "libs/platform/Program.h"
#include "router/Router.h"
#include "support/HttpServer.h"
#include "support/OwnNetwork.h"
#include "support/Patience.h"
#include "support/Program.h"
#include "support/SamClient.h"

using namespace std::chrono_literals;

namespace {

namespace fs = std::filesystem;

const std::string LINK = "ed2k://|file|film|100|0123456789ABCDEF0123456789ABCDEF|/";

// Only watches the end and does not cause it: the caller has sent a signal before, or the daemon
// gives up by itself. The exit code comes last, so a daemon that dies halfway fails at the line it
// did not write.
void ExpectOrderlyEnd(Program& daemon, int exitCode)
{
	daemon.WaitFor("Now, exiting main app...");
	daemon.WaitFor("Orvex OnExit: Terminating core.");
	daemon.WaitFor("Orvex shutdown completed.");
	EXPECT_EQ(daemon.WaitForEnd(), exitCode);
}

} // namespace

TEST(Daemon, AnswersQuestionsWithoutLeavingATrace)
{
	Program version("orvexd", {"--version"});
	EXPECT_EQ(version.WaitForEnd(), 0);
	// The version number is also expected in the crash report, in the version check and in the
	// online signature below, so a new version has to change all of them.
	EXPECT_TRUE(version.GetOutput().starts_with("OrvexD 2.3.2.5 compiled with wxBase"))
	    << version.GetOutput();
	EXPECT_TRUE(fs::is_empty(version.GetHome()));

	Program mistake("orvexd", {"--category=abc"});
	// A process that a signal has ended gives a negative number here, as the crash test below
	// shows with -SIGABRT. A crash would therefore not pass for a refusal.
	EXPECT_GT(mistake.WaitForEnd(), 0);
	EXPECT_NE(mistake.GetOutput().find("Usage: orvexd"), std::string::npos);
	EXPECT_TRUE(fs::is_empty(mistake.GetHome()));
}

TEST(Daemon, RefusesToRunWithoutARemoteControl)
{
	// It gets no settings that allow remote controls, so it ends by itself with 1 and needs no
	// signal.
	Program daemon("orvexd");
	daemon.WaitFor("cannot be used when external connections are disabled");
	ExpectOrderlyEnd(daemon, 1);
}

TEST(Daemon, TwoOfThemNeverWorkOnTheSameDownloads)
{
	const TempDir downloads;
	const Home first({{"Pelda/TempDir", downloads.Path()}});
	// The two have different homes, so the check for a running instance in the same home cannot
	// stop the second one. Only the shared download folder can.
	const Home copy({{"Pelda/TempDir", downloads.Path()}});
	WriteWholeFile(copy.File("tempdirs.dat"), downloads.Path().string() + "\n"); // it had some there, too
	Program daemon("orvexd", first.With({}));
	daemon.WaitFor("Orvex is running.");
	Program second("orvexd", copy.With({}));
	second.WaitFor("Another daemon works on the downloads in '" + downloads.Path().string());
	second.WaitFor("Orvex is running.");
	// The second one goes on with a folder in its own home, and doesn't report the downloads
	// listed in tempdirs.dat as missing.
	EXPECT_TRUE(fs::exists(copy.File("Temp")));
	EXPECT_EQ(copy.Content("logfile").find("are missing"), std::string::npos);
	for (Program* program : {&daemon, &second}) {
		program->SendSignal(SIGTERM);
		EXPECT_EQ(program->WaitForEnd(), 0);
	}
}

TEST(Daemon, APasswordIsAllThatANewUserNeeds)
{
	const OwnNetwork network; // he uses the usual ports
	if (!OwnNetwork::IsHere()) {
		GTEST_SKIP() << "this user may have no network of his own";
	}
	const TempDir dir;
	const std::string configDir = "--config-dir=" + dir.File("new");
	// The last argument is what the user types: the new password, twice.
	Program first("orvexd", {configDir, "--ec-config"}, "secret\nsecret\n");
	first.WaitFor("Password set and external connections enabled.");
	first.WaitFor("Orvex is running.");
	EXPECT_EQ(first.GetOutput().find("ERROR"), std::string::npos) << first.GetOutput();
	first.SendSignal(SIGINT);
	ExpectOrderlyEnd(first, 0);
	const std::string settings = ReadWholeFile(dir.File("new/orvex.conf.bak"));
	EXPECT_NE(settings.find(PASSWORD_DIGEST), std::string::npos);
	EXPECT_NE(settings.find("ECAddress=127.0.0.1\n"), std::string::npos) << "others could try passwords";

	std::signal(SIGHUP, SIG_DFL); // the tests may run under nohup
	for (const int signal : {SIGTERM, SIGHUP}) {
		Program second("orvexd", {configDir});
		second.WaitFor("Orvex is running.");
		second.SendSignal(signal);
		// The second signal may arrive in the middle of the shutdown. It must not cut that short,
		// so all final lines and exit code 0 are still expected.
		second.SendSignal(signal); // as when it goes to the process and to its group
		ExpectOrderlyEnd(second, 0);
	}
}

TEST(Daemon, ADirectoryOnAMissingDiskStaysInTheSettings)
{
	// /dev/null is no directory, so nobody can create a folder below it, not even root. That makes
	// it behave like a disk that isn't there.
	const Home home(Values{{"Pelda/TempDir", "/dev/null/Temp"}});
	Program daemon("orvexd", home.With({"--ec-config"}), "secret\n"); // which saves all settings
	daemon.WaitFor("This holds until the next start, which tries '/dev/null/Temp' again.");
	daemon.WaitFor("Orvex is running.");
	// The replacement is used for this run only. If it got into the saved settings, the downloads
	// on the disk would stay forgotten when the disk is back.
	EXPECT_TRUE(fs::is_directory(home.File("Temp")));
	EXPECT_NE(home.Content("orvex.conf").find("TempDir=/dev/null/Temp"), std::string::npos);
}

TEST(Daemon, GoesOnUnderNohupWhenTheTerminalCloses)
{
	// An ignored signal stays ignored through exec, so the daemon begins as nohup would start it.
	// This remains set in the test process, which is why a test that needs the default sets it
	// itself.
	std::signal(SIGHUP, SIG_IGN);
	const Home home;
	Program daemon("orvexd", home.With({}));
	daemon.WaitFor("Orvex is running.");
	daemon.SendSignal(SIGHUP);
	// The second start is the proof that the first has survived: it finds a running instance and
	// leaves.
	Program second("orvexd", home.With({}));
	second.WaitFor("There is an instance of OrvexD already running");
	EXPECT_EQ(second.WaitForEnd(), 0);
}

TEST(Daemon, StartsAndEndsWhateverItsParentHasLeftBehind)
{
	const Home home;
	// env blocks SIGTERM, and the shell then takes all permissions from new files and limits their
	// size to a few kB. The word after the script becomes $0, which is the daemon, and exec hands
	// all of this on to it.
	const std::vector<std::string> command = home.With({"--block-signal=TERM", "/bin/sh", "-c",
	    "umask 777; ulimit -f 8; exec \"$0\" \"$@\"", PathOfProgram("orvexd")});
	Program daemon("/usr/bin/env", command);
	// Writing beyond the limit also raises SIGXFSZ, which by default ends the process. The daemon
	// has to get by with the error alone and run without saved settings.
	daemon.WaitFor("orvex.conf: File too large");
	daemon.WaitFor("Orvex is running.");
	// Under the inherited umask of 777 the new folder would have no permissions at all, and the
	// daemon could not use it.
	EXPECT_EQ(fs::status(home.File("Temp")).permissions(), fs::perms::owner_all);
	// If the daemon kept the inherited block, this signal would stay pending and the wait below
	// would fail.
	daemon.SendSignal(SIGTERM);
	EXPECT_EQ(daemon.WaitForEnd(), 0);
}

TEST(Daemon, KeepsItsFilesToItself)
{
	const TempDir dir;
	Program daemon("orvexd", {"--config-dir=" + dir.File("new")});
	// It ends with 1 for lack of a remote control, but has already created its folder and first
	// files by then.
	EXPECT_EQ(daemon.WaitForEnd(), 1);
	EXPECT_EQ(fs::status(dir.File("new")).permissions(), fs::perms(0700));
	// Directories may have other permissions, since the 0700 of the folder above keeps others out
	// of them anyway.
	for (const auto& entry : fs::directory_iterator(dir.File("new"))) {
		EXPECT_TRUE(entry.is_directory() || entry.status().permissions() == fs::perms(0600)) << entry;
	}
}

TEST(Daemon, IsInTheI2PNetworkAgainAfterEachCut)
{
	const FastDaemons fast;
	Router router(0, FAST_MANNERS);
	Values settings = SettingsFor(router);
	settings["Pelda/ConnectToED2K"] = "0"; // servers know us by another destination each time
	const Home home(settings);
	Program daemon("orvexd", home.With({"--log-stdout"}));
	daemon.WaitFor("Connection to the underlying I2P network successful");
	const auto destinations = [&] {
		std::set<std::string> all;
		for (const RouterSession& session : router.GetSessions()) {
			all.insert(session.style + session.destination);
		}
		return all;
	};
	const std::set<std::string> first = destinations();
	// Style and destination together make the key, so two sessions that share a destination still
	// count as two if their styles differ.
	EXPECT_EQ(first.size(), 2);
	for (const RouterSession& session : router.GetSessions()) {
		router.DropSession(session.id);
		daemon.WaitFor("Connection to the underlying I2P network successful");
		// Coming back is not enough: a session opened with a new destination would change the set,
		// and others would no longer find the daemon where they knew it.
		EXPECT_EQ(destinations(), first);
	}
	daemon.SendSignal(SIGTERM);
	ExpectOrderlyEnd(daemon, 0);
}

TEST(Daemon, ASecondOneHandsItsLinksOverAndEnds)
{
	const Home home;
	Program daemon("orvexd", home.With({}));
	daemon.WaitFor("Orvex is running.");

	Program second("orvexd", home.With({LINK, "--category=3"}));
	second.WaitFor("There is an instance of OrvexD already running");
	EXPECT_EQ(second.WaitForEnd(), 0);
	LogFile(home.File("logfile")).WaitFor("Downloading film");
	const std::string log = home.Content("logfile");
	EXPECT_EQ(log.find("Initialising"), log.rfind("Initialising")); // it is the first one's alone

	daemon.SendSignal(SIGTERM);
	daemon.WaitFor("All PartFiles Saved.");
	ExpectOrderlyEnd(daemon, 0);
	// The link is given once more after a new start. That it is refused as a known download shows
	// that the first daemon had saved it and this one has loaded it.
	Program next("orvexd", home.With({}));
	next.WaitFor("Orvex is running.");
	EXPECT_EQ(Program("orvexd", home.With({LINK})).WaitForEnd(), 0);
	LogFile(home.File("logfile")).WaitFor("You are already trying to download the file 'film'");
}

TEST(Daemon, TakesLinksOfEveryKindOnEveryWay)
{
	Router router;
	const std::string friendly = SamSession(router.GetPort(), "STREAM", "friend").destination;
	router.AddName("friend.i2p", friendly);
	HttpServer site{{"http://lists.i2p/server.met", {"HTTP/1.0 404 Not found\r\n\r\n"}}};
	Values settings = SettingsFor(router);
	settings["i2p/I2PProxyPort"] = std::to_string(site.GetPort());
	settings["Pelda/NewVersionCheck"] = "0";
	const Home home(settings);
	// Repeating one digit 32 times gives each file a valid hash of its own, such as 2222... for
	// "first". Equal hashes would make them the same download.
	const auto fileLink = [](const std::string& name, char digit, const std::string& rest = "/") {
		return "ed2k://|file|" + name + "|100|" + std::string(32, digit) + "|" + rest;
	};

	// This link lies in the home before the start. Two more come on the daemon's own command line,
	// and the rest through a second process once the daemon is connected.
	WriteWholeFile(home.File("ED2KLinks"), fileLink("waiting", '1') + ":0\n");
	Program daemon("orvexd", home.With({fileLink("first", '2', "h=" + std::string(32, 'A') + "|/"),
	                             "magnet:?dn=second&xl=100&xt=urn:ed2k:" + std::string(32, '3')}));
	LogFile(home.File("logfile")).WaitFor("Connection to the underlying I2P network successful");
	Program later("orvexd",
	    home.With({fileLink("third", '4', "/|sources,friend.i2p|/"), "ed2k://|server|" + friendly + "|4661|/",
	        "ed2k://|serverlist|http://lists.i2p/server.met|/"}));
	EXPECT_EQ(later.WaitForEnd(), 0);
	for (const char* const name : {"waiting", "first", "second", "third"}) {
		LogFile(home.File("logfile")).WaitFor(std::string("Downloading ") + name);
	}
	LogFile(home.File("logfile")).WaitFor("http://lists.i2p/server.met");
	daemon.SendSignal(SIGTERM);
	ExpectOrderlyEnd(daemon, 0);
	EXPECT_EQ(site.TakeRequests().find("lastversion"), std::string::npos) << "the user doesn't want that";
	const std::vector<std::string> commands = router.TakeCommands();
	EXPECT_TRUE(std::ranges::any_of(
	    commands, [](const std::string& line) { return line.starts_with("NAMING LOOKUP NAME=friend.i2p"); }));
	// An entry holds the server's whole destination, so a file larger than one raw address cannot
	// be an empty list.
	EXPECT_GT(home.Content("server.met").size(), CI2PAddress::RAW_SIZE);
}

TEST(Daemon, KillsAtAnyMomentCostNothing)
{
	const Home home;
	const CPath totals(home.File("statistics.dat"));
	// Without file names and with style 0 it reads and writes no file. It is only there because
	// the constructor of CStatisticsFile asks for one.
	wxFileConfig unused("", "", "", "", 0);
	CStatisticsFile statistics(totals, unused);
	statistics.AddUploaded(123);
	statistics.Save();
	Program first("orvexd", home.With({}));
	first.WaitFor("Orvex is running.");
	const std::string user = home.Content("preferences.dat");
	first.SendSignal(SIGKILL);
	first.WaitForEnd();

	// Eight kills, after 0, 70 and so on up to 490 ms, hit the start at different stages,
	// including moments when files are being written.
	for (auto delay = 0ms; delay < 500ms; delay += 70ms) {
		Program victim("orvexd", home.With({}));
		std::this_thread::sleep_for(delay);
		victim.SendSignal(SIGKILL);
		victim.WaitForEnd();
	}
	Program last("orvexd", home.With({"--log-stdout"}));
	last.WaitFor("Orvex is running.");
	last.SendSignal(SIGTERM);
	ExpectOrderlyEnd(last, 0);
	// Without its first letter the word is found as "Error" and as "error".
	EXPECT_EQ(last.GetOutput().find("rror"), std::string::npos) << last.GetOutput();
	EXPECT_EQ(home.Content("preferences.dat"), user);
	// The total must be exactly 123: less would be a loss, and more would mean that a start had
	// counted it twice.
	EXPECT_EQ(CStatisticsFile(totals, unused).GetTotals().uploaded, 123);
}

/// Its user may have been asked whether he wants to delete it, and answer only now.
TEST(Daemon, TheNumberOfAFileNamesNoOtherOneAfterARestart)
{
	EventLoop loop;
	Router router;
	SteeredDaemon user(loop, router);
	user.Ask(EC_OP_ADD_LINK, CECTag(EC_TAG_STRING, wxString(LINK)));
	std::set<uint64_t> numbers;
	for (int i = 0; i < 2; ++i) {
		user.Restart();
		numbers.insert(user.WaitForFile(EC_OP_GET_DLOAD_QUEUE, "film").GetInt());
	}
	// The set keeps equal numbers once, so a size of 2 means that the same download had a
	// different number after each restart.
	EXPECT_EQ(numbers.size(), 2U);
}

TEST(Daemon, LeavesAReportWhenItCrashes)
{
#ifdef __SANITIZE_THREAD__
	GTEST_SKIP() << "the signal may hit the sanitizer's own code, which ends the process without a word";
#endif
	const Home home;
	Program daemon("orvexd", home.With({}));
	daemon.WaitFor("Orvex is running.");
	daemon.SendSignal(SIGSEGV);
	daemon.WaitFor("Orvex Version: OrvexD 2.3.2.5");
	daemon.WaitFor("bin/orvexd(");
	// The daemon catches SIGSEGV, writes its report and then aborts, so the signal that ends it is
	// another one than it was sent.
	EXPECT_EQ(daemon.WaitForEnd(), -SIGABRT);
}

TEST(Daemon, ReallyGoesToTheBackgroundAndOpensItsLogAnewThere)
{
	const Home home;
	Program starter("orvexd", home.With({"--full-daemon", "--pid-file=" + home.File("pid")}));
	EXPECT_EQ(starter.WaitForEnd(), 0);

	// The starter has ended, so the pid file must be complete by now; nothing here waits for it.
	const pid_t daemon = std::stoi(home.Content("pid"));
	// A process goes on writing to an open file after a rename. Only SIGHUP makes the daemon
	// create a new one under the old name.
	fs::rename(home.File("logfile"), home.File("logfile.1"));
	kill(daemon, SIGHUP);
	EXPECT_TRUE(ComesTrue([&] { return fs::exists(home.File("logfile")); }));
	kill(daemon, SIGTERM);
	// The daemon is no child of the test, so there is no exit code to collect. The last line in
	// the new log has to show that the end was orderly.
	EXPECT_TRUE(platform::WaitForEnd(daemon, PATIENCE));
	EXPECT_NE(home.Content("logfile").find("Orvex shutdown completed."), std::string::npos);
}

TEST(Daemon, TellsOfANewerVersion)
{
	for (const auto& [latest, line] : Values{
	         {"2.3.8.0.\x1B[2Jand more", "WARNING: Your Orvexd version is outdated: 2.3.2.5 < 2.3.8.0"},
	         {"2.3.2.5", "Your copy of Orvex is up to date."},
	     }) {
		Router router;
		const HttpServer site{{"http://orvex.i2p/lastversion", {"HTTP/1.0 200 OK\r\n\r\n" + latest + "\n"}}};
		Values settings = SettingsFor(router);
		settings["i2p/I2PProxyPort"] = std::to_string(site.GetPort());
		const Home home(settings);
		Program daemon("orvexd", home.With({"--log-stdout"}));
		daemon.WaitFor(line);
		EXPECT_EQ(daemon.GetOutput().find("and more"), std::string::npos)
		    << "the site writes in our terminal";
		EXPECT_FALSE(fs::exists(home.File("last_version_check")));
	}
}

TEST(Daemon, RemoteControlsReachItOnlyWhereTheUserWantsThem)
{
	const Home home({{"ExternalConnect/ECAddress", "203.0.113.7"}, {"ExternalConnect/ECPort", "8887"}});
	Program daemon("orvexd", home.With({"--log-stdout"}));
	daemon.WaitFor("The EC port has been changed to avoid conflict");
	daemon.WaitFor("Could not listen for external connections at 203.0.113.7:");
	const std::string line = daemon.WaitFor("(ECServer) listening on 127.0.0.1:");
	const std::string port = line.substr(line.rfind(':') + 1);
	EXPECT_NE(port, "8887");
	EXPECT_NE(home.Content("orvex.conf").find("ECPort=" + port), std::string::npos) << port;
	// The port is not the one that was asked for, so local programs need this file to learn where
	// the daemon really listens.
	EXPECT_EQ(home.Content("remoteaddress"), "127.0.0.1:" + port + "\n");

	const Home neighbour({{"ExternalConnect/ECPort", port}});
	Program other("orvexd", neighbour.With({}));
	other.WaitFor("Could not listen for external connections at 127.0.0.1:" + port);
}

TEST(Daemon, ItsOwnWindowFindsItAlsoWhileTheMachineHasLostItsAddress)
{
	const OwnNetwork network;
	if (!OwnNetwork::IsHere()) {
		GTEST_SKIP() << "this user may have no network of his own";
	}
	const FastDaemons fast;
	const std::string address = OwnNetwork::ADDRESS;
	const Home home({{"ExternalConnect/ECAddress", address}});
	const Program daemon("orvexd", home.With({}));
	LogFile log(home.File("logfile"));
	log.WaitFor("listening on " + address);
	OwnNetwork::SetAddress("10.77.0.2");
	log.WaitFor("listening on 127.0.0.1:");
	EXPECT_TRUE(home.Content("remoteaddress").starts_with("127.0.0.1:"));
	OwnNetwork::SetAddress(OwnNetwork::ADDRESS);
	log.WaitFor("listening on " + address);
}

TEST(Daemon, ItsOnlineSignatureFollowsItToTheEnd)
{
	const TempDir folder;
	const Home home({{"Pelda/Nick", "Zoe"}, {"Pelda/OnlineSignature", "1"},
	    {"Pelda/OnlineSignatureUpdate", "0"}, {"Pelda/OSDirectory", folder.Path().string()}});
	Program daemon("orvexd", home.With({}));
	LogFile(folder.File("onlinesig.dat")).WaitFor("0.0|0.0|0");
	daemon.SendSignal(SIGTERM);
	ExpectOrderlyEnd(daemon, 0);
	// Read only after the end, so this is the last state that was written: besides the nick and
	// the version everything is zero.
	EXPECT_EQ(ReadWholeFile(folder.File("orvexsig.dat")),
	    "0\n0\n0\n0\n0\n0\n0.0\n0.0\n0\n0\nZoe\n0\n0\n2.3.2.5\n0\n0\n0\n");
}

TEST(Daemon, ItsOnlineSignatureFollowsTheSettingsAtOnce)
{
	EventLoop loop;
	const Router router;
	SteeredDaemon user(loop, router, {{"Pelda/OnlineSignatureUpdate", "0"}});
	const auto choose = [&](const std::string& folder) {
		user.Set(EC_TAG_PREFS_ONLINESIG, CECTag(EC_TAG_ONLINESIG_DIRECTORY, wxString::FromUTF8(folder)));
	};
	const TempDir folder;
	choose(folder.Path().string());
	// The refused folder must not replace the one chosen before: once the signature is switched on
	// below, it appears in the first folder.
	choose(folder.File("nowhere"));
	EXPECT_NE(user.GetLog().find("There is no folder '" + folder.File("nowhere") + "'"), std::string::npos);
	EXPECT_FALSE(fs::exists(folder.File("onlinesig.dat")));
	user.Set(EC_TAG_PREFS_ONLINESIG, CECTag(EC_TAG_ONLINESIG_ENABLED, 1U));
	user.WaitUntil("A signature", [&] { return fs::exists(folder.File("onlinesig.dat")); });
	user.End();
}

TEST(Daemon, TheWebServerLivesAsLongAsTheDaemon)
{
	const TempDir dir;
	// The blanks and quotes break any command line that is put together without quoting the path.
	const std::string program = dir.File("a \"web\" server");
	// The trap is set before the argument is logged, so once that line is there, SIGTERM is
	// handled. The shell runs a trap only after the current command, which is why it sleeps in
	// short steps.
	WriteWholeFile(program,
	    "#!/bin/sh\ntrap 'echo ended >> \"$0.log\"; exit' TERM\necho \"$1\" >> \"$0.log\"\n"
	    "while :; do sleep 0.05; done\n");
	fs::permissions(program, fs::perms(0700));
	const Home home({{"WebServer/Enabled", "1"}, {"WebServer/Path", program}});
	Program daemon("orvexd", home.With({}));
	LogFile log(program + ".log");
	log.WaitFor("--orvex-config-file=" + home.File("orvex.conf"));
	daemon.SendSignal(SIGTERM);
	ExpectOrderlyEnd(daemon, 0);
	log.WaitFor("ended");
}

TEST(Daemon, AStubbornWebServerIsKilled)
{
	const TempDir dir;
	const std::string program = dir.File("web");
	// An ignored signal stays ignored through exec, and exec keeps the process number. So the pid
	// in the file belongs to a sleep that SIGTERM cannot end.
	WriteWholeFile(program, "#!/bin/sh\ntrap '' TERM\necho $$ > \"$0.pid\"\nexec sleep 300\n");
	fs::permissions(program, fs::perms(0700));
	const Home home({{"WebServer/Enabled", "1"}, {"WebServer/Path", program}});
	Program daemon("orvexd", home.With({}));
	// The empty text fits whatever line comes first, which is the pid.
	const long server = std::stol(LogFile(program + ".pid").WaitFor(""));
	daemon.SendSignal(SIGTERM);
	ExpectOrderlyEnd(daemon, 0);
	// The sleep would last 300 seconds, so an earlier end means that the daemon has killed it.
	EXPECT_TRUE(platform::WaitForEnd(server, PATIENCE));
}
