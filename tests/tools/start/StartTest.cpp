/*
 * Runs the start scripts with the real daemon, window and router programs, in a network of the
 * test's own and on a screen that nobody sees. A Person has a home folder of his own and starts
 * Orvex there; the tests learn from his files, his terminal and /proc what has happened. A Router
 * on SAM_PORT, where a test makes one, has to be there before StartOrvex, or the script brings
 * i2pd. Tests wait for the window's "Ready" before they look at files or send signals.
 */
#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <memory>

#include <unistd.h>

#include <gtest/gtest.h>

#include "libs/platform/LockFile.h"
#include "libs/platform/Socket.h"
#include "router/Router.h"
#include "support/Display.h"
#include "support/OwnNetwork.h"
#include "support/Patience.h"
#include "support/Program.h"
#include "support/TempDir.h"
#include "support/Tools.h"

// tools/start.sh and its kin with the real programs. All ports are free when a test begins.

namespace fs = std::filesystem;

namespace {

constexpr uint16_t SAM_PORT = 7656;
constexpr uint16_t EC_PORT = 4712;

/// A screen that nobody sees, for all that is started from now on.
class Screen {
public:
	// m_program is already running here, as members are made before the body. Xvfb picks a free
	// display and writes its number to its output because of "-displayfd 1".
	Screen() { UseDisplay(m_program); }

private:
	Program m_program{
	    "/usr/bin/Xvfb", {"-displayfd", "1", "-screen", "0", "1200x900x24", "-nolisten", "tcp"}};
};

/// A user of this machine, and what he has started.
class Person {
public:
	/// @param launcher a program that starts another one, and its arguments
	void StartOrvex(const std::vector<std::string>& launcher = {})
	{
		fs::remove(File("remotelogfile")); // so that nobody reads the old one
		// Makes a command such as env HOME=/tmp/x setsid start.sh PROGRAMS OPTIONS. Because env
		// reads it, the launcher may also be a setting like ASAN_OPTIONS=..., which then holds for
		// all that is started.
		std::vector<std::string> arguments{"HOME=" + m_home.Path().string()};
		arguments.insert(arguments.end(), launcher.begin(), launcher.end());
		arguments.insert(arguments.end(), {PathOfTool("start.sh"), programs});
		arguments.insert(arguments.end(), options.begin(), options.end());
		m_orvex = std::make_unique<Program>("/usr/bin/env", arguments);
	}
	void WaitForWindow() const { LogFile(File("remotelogfile")).WaitFor("Ready"); }
	std::string WaitFor(const std::string& text) { return m_orvex->WaitFor(text); }
	/// As Ctrl-C does.
	void EndOrvex()
	{
		m_orvex->SendSignal(SIGINT);
		EXPECT_EQ(m_orvex->WaitForEnd(), 0) << m_orvex->GetOutput();
	}

	/// @return all that he reads in his terminal
	std::string CrashOrvex()
	{
		m_orvex->SendSignal(SIGSEGV);
		// The signal sent is SIGSEGV, but the program catches it, writes its report and ends by
		// SIGABRT; WaitForEnd gives a signal as a negative number.
		EXPECT_EQ(m_orvex->WaitForEnd(), -SIGABRT);
		return m_orvex->GetOutput();
	}

	/// The same in the terminal that "setsid" made: all hear it who were started there. False when somebody
	/// is left.
	[[nodiscard]] bool PressCtrlC()
	{
		// Only right after a start with setsid: then the program's id is also that of its process
		// group, and a negative id means the whole group. Signal 0 reaches nobody and just fails
		// once the group is empty.
		const int terminal = m_orvex->GetId();
		kill(-terminal, SIGINT);
		EXPECT_EQ(m_orvex->WaitForEnd(), 0) << m_orvex->GetOutput();
		return ComesTrue([terminal] { return kill(-terminal, 0) != 0; });
	}

	/// The path of a file with settings or records.
	[[nodiscard]] std::string File(const std::string& name) const { return m_home.File(".Orvex/" + name); }
	void Write(const std::string& name, const std::string& content) const
	{
		fs::create_directories(m_home.File(".Orvex"));
		WriteWholeFile(File(name), content);
	}

	std::string programs = fs::path(PathOfProgram("orvexd")).parent_path();
	std::vector<std::string> options;

private:
	// Declared before m_orvex, so that the program is gone before its home is removed.
	TempDir m_home;
	std::unique_ptr<Program> m_orvex;
};

class Start : public testing::Test {
protected:
	void SetUp() override
	{
		if (!OwnNetwork::IsHere()) {
			GTEST_SKIP() << "this user may have no network of his own";
		}
	}

	// The order matters: Orvex goes first, then its screen, then the network in which both were
	// started.
	const OwnNetwork network;
	const Screen screen;
	Person ann;
};

// An empty "before" means the start of the text, and without "after" the rest is taken. The text
// has to contain "before".
std::string Between(const std::string& text, const std::string& before, const std::string& after)
{
	const std::size_t start = text.find(before) + before.size();
	return text.substr(start, text.find(after, start) - start);
}

} // namespace

TEST_F(Start, BringsARealRouterForAsLongAsOrvexRuns)
{
	ann.StartOrvex();
	ann.WaitFor("An I2P router (i2pd) runs for as long as Orvex.");
	ann.WaitForWindow();
	// The pid file ends its number with a line break, so 123 becomes /proc/123. That folder
	// vanishes with the process, which shows below that the router has ended.
	const fs::path router = "/proc/" + Between(ReadWholeFile(ann.File("i2pd/i2pd.pid")), "", "\n");
	EXPECT_EQ(fs::read_symlink(router / "exe"), ann.File("i2pd/i2pd"));
	ann.EndOrvex();
	EXPECT_TRUE(ComesTrue([&] { return !fs::exists(router); }));
}

TEST_F(Start, DoesNotWaitForARouterThatAnotherStartHasBrought)
{
	const Router router(SAM_PORT);
	ann.Write("varkLock", ""); // that one's daemon isn't there yet
	// Write has made the folder .Orvex, without which this would fail.
	fs::create_directory(ann.File("i2pd"));
	platform::LockFile inUse;
	// False means that the lock is held from here on, as if another start were still busy with the
	// router.
	ASSERT_FALSE(inUse.TryLock(ann.File("i2pd/lock")));
	ann.StartOrvex();
	ann.WaitForWindow();
}

TEST_F(Start, EndsWithItsWindowAtCtrlC)
{
	const Router router(SAM_PORT);
	ann.StartOrvex({"/usr/bin/setsid"});
	ann.WaitForWindow();
	EXPECT_TRUE(ann.PressCtrlC());
}

TEST_F(Start, TellsNobodyThePassword)
{
	const TempDir notes;
	const Router router(SAM_PORT);
	// With -D strace isn't the parent, so Orvex remains the process that was started here. The
	// string limit keeps long arguments whole, and leak detection is off because it doesn't work
	// under a tracer.
	ann.StartOrvex({"/usr/bin/strace", "-D", "-f", "-qq", "--seccomp-bpf", "--signal=none", "--trace=execve",
	    "--string-limit=10000", "--output=" + notes.File("calls"), "--env=ASAN_OPTIONS=detect_leaks=0"});
	ann.WaitForWindow();
	const std::string password = Between(ReadWholeFile(ann.File("orvex.conf")), "\nECPassword=", "\n");
	ASSERT_EQ(password.size(), 32U);
	const std::string calls = ReadWholeFile(notes.File("calls"));
	// Shows that the trace has caught the window's start; without this the missing password would
	// prove nothing.
	EXPECT_NE(calls.find("orvexgui\", \"--own-daemon"), std::string::npos) << calls;
	EXPECT_EQ(calls.find(password), std::string::npos) << "every user can read the arguments of processes";
}

TEST_F(Start, LeavesNoLinkWhereOtherUsersCanReadIt)
{
	const Router router(SAM_PORT);
	const std::string film = "secret" + std::to_string(getpid()) + ".avi"; // others may run this test, too
	ann.options = {"ed2k://|file|" + film + "|9|0123456789ABCDEF0123456789ABCDEF|/"};
	ann.StartOrvex();
	ann.WaitForWindow();
	// The link is at first an argument of env and start.sh, so look only when it has reached the
	// daemon.
	ann.WaitFor("Downloading " + film);
	for (const fs::path& process : fs::directory_iterator("/proc")) {
		const std::string arguments = ReadWholeFile(process / "cmdline"); // "" when it ends meanwhile
		EXPECT_EQ(arguments.find(film), std::string::npos) << arguments;
	}
}

TEST_F(Start, WhoeverPostsACrashReportDoesntTellTheNameOfHisHome)
{
	const Router router(SAM_PORT);
	// Keeps the address sanitizer from taking the signal before Orvex's own handler does.
	ann.StartOrvex({"ASAN_OPTIONS=handle_segv=0"});
	ann.WaitForWindow();
	const std::string report = ann.CrashOrvex();
	EXPECT_NE(report.find("backtrace:\n"), std::string::npos);
	EXPECT_EQ(report.find(ann.programs), std::string::npos) << report;
}

TEST_F(Start, GivesEachUserOfAMachineAnOrvexOfHisOwn)
{
	const Router router(SAM_PORT);
	Person bob;
	ann.StartOrvex();
	ann.WaitForWindow();
	bob.StartOrvex();
	bob.WaitForWindow();
	EXPECT_NE(ReadWholeFile(ann.File("remoteaddress")), ReadWholeFile(bob.File("remoteaddress")));
	EXPECT_FALSE(fs::exists(ann.File("i2pd"))) << "there was a router";
}

TEST_F(Start, TheWindowFindsItsDaemonAndKeepsTheLoginToAnotherOne)
{
	const Router router(SAM_PORT);
	const std::string login = "Port=4799\nPassword=" + std::string(32, 'A') + "\n";
	ann.Write("remote.conf", "[EC]\nHost=localhost\n" + login);
	ann.Write("orvex.conf", std::string("[ExternalConnect]\nECAddress=") + OwnNetwork::ADDRESS + "\n");
	ann.StartOrvex();
	ann.WaitForWindow();
	// The window has gone to the daemon's address and port 4712, not to localhost and 4799 from
	// remote.conf, and that login is still in its file.
	EXPECT_EQ(ReadWholeFile(ann.File("remoteaddress")), std::string(OwnNetwork::ADDRESS) + ":4712\n");
	EXPECT_NE(ReadWholeFile(ann.File("remote.conf")).find(login), std::string::npos);
}

TEST_F(Start, OpensTheWindowOfTheFolderThatAnOptionNames)
{
	const Router router(SAM_PORT);
	const TempDir folder;
	ann.options = {"-c", folder.Path()};
	ann.StartOrvex();
	// WaitForWindow would look in the home folder, where nothing may appear this time.
	LogFile(folder.File("remotelogfile")).WaitFor("Ready");
	EXPECT_FALSE(fs::exists(ann.File("")));
}

TEST_F(Start, FollowsTheMarkerFileBesideThePrograms)
{
	const Router router(SAM_PORT);
	// Hard links work only within one file system, hence a folder beside that of the programs.
	const TempDir stick(fs::path(ann.programs).parent_path()); // on the same disk
	for (const std::string program : {"orvexd", "orvexgui"}) {
		fs::create_hard_link(ann.programs + "/" + program, stick.File(program));
	}
	WriteWholeFile(stick.File("thisIsOrvexConfigDir"), "");
	ann.programs = stick.Path();
	ann.StartOrvex();
	LogFile(stick.File("remotelogfile")).WaitFor("Ready");
	EXPECT_FALSE(fs::exists(ann.File("")));
}

TEST_F(Start, WhoeverTriesItWithoutANetworkMeetsTwoPeopleAndKeepsNothing)
{
	const TempDir home;
	Program trial("/usr/bin/env", {"HOME=" + home.Path().string(), PathOfTool("try.sh"), ann.programs});
	trial.WaitFor("To end it, close both windows.");
	const auto isWorld = [](const fs::path& path) { return path.filename().string().starts_with("try."); };
	const fs::directory_iterator folder(ann.programs);
	const fs::path world = *std::find_if(begin(folder), end(folder), isWorld);
	for (const std::string person : {"Ann", "Bob"}) {
		LogFile(world / person / ".Orvex/remotelogfile").WaitFor("Ready");
		LogFile(world / person / ".Orvex/logfile").WaitFor("Connected to Kad (ok)");
	}
	// Both people have a router and daemons, yet neither port answers here: they run in a network
	// apart from the user's.
	for (const uint16_t port : {SAM_PORT, EC_PORT}) {
		std::error_code error;
		EXPECT_FALSE(platform::ConnectToLoopback(port, error).IsOpen()) << port << " is the user's own";
	}
	trial.SendSignal(SIGTERM);
	EXPECT_EQ(trial.WaitForEnd(), 130);
	EXPECT_FALSE(fs::exists(world));
	EXPECT_TRUE(fs::is_empty(home.Path()));
}
