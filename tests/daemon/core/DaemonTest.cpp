#include <csignal>
#include <filesystem>
#include <set>

#include <gtest/gtest.h>

#include "router/Router.h"
#include "support/Program.h"

namespace {

namespace fs = std::filesystem;

/// "secret"
const std::string PASSWORD_DIGEST = "5EBE2294ECD0E0F08EAB7690D2A6EE69";

const std::string LINK = "ed2k://|file|film|100|0123456789ABCDEF0123456789ABCDEF|/";

/// A configuration directory with a password in it, for the daemons of a test.
class Home {
public:
	explicit Home(const std::string& i2pSettings = "")
	{
		WriteWholeFile(File("orvex.conf"),
		    "[ExternalConnect]\nAcceptExternalConnections=1\nECPort=0\nECPassword=" + PASSWORD_DIGEST +
		        "\n[Pelda]\nNewVersionCheck=0\nIncomingDir=" + File("Incoming") + "\n[i2p]\n" + i2pSettings);
	}

	[[nodiscard]] std::string File(const std::string& name) const { return m_dir.File(name); }
	[[nodiscard]] std::string Content(const std::string& name) const { return ReadWholeFile(File(name)); }
	/// The arguments of a daemon that lives here.
	[[nodiscard]] std::vector<std::string> With(std::vector<std::string> arguments) const
	{
		arguments.push_back("--config-dir=" + m_dir.Path().string());
		return arguments;
	}

private:
	TempDir m_dir;
};

void ExpectOrderlyEnd(Program& daemon, int exitCode)
{
	EXPECT_EQ(daemon.WaitForEnd(), exitCode);
	EXPECT_NE(daemon.GetOutput().find("Orvex shutdown completed."), std::string::npos) << daemon.GetOutput();
}

std::string SettingsFor(const Router& router)
{
	return "I2PServerInternal=0\nI2PSamTcpPort=" + std::to_string(router.GetPort()) + "\n";
}

} // namespace

TEST(Daemon, AnswersQuestionsWithoutLeavingATrace)
{
	Program version("orvexd", {"--version"});
	EXPECT_EQ(version.WaitForEnd(), 0);
	EXPECT_TRUE(version.GetOutput().starts_with("OrvexD 2.3.2.5 compiled with wxBase"))
	    << version.GetOutput();
	EXPECT_TRUE(fs::is_empty(version.GetHome()));

	Program mistake("orvexd", {"--category=abc"});
	EXPECT_GT(mistake.WaitForEnd(), 0);
	EXPECT_NE(mistake.GetOutput().find("Usage: orvexd"), std::string::npos);
	EXPECT_TRUE(fs::is_empty(mistake.GetHome()));
}

TEST(Daemon, RefusesToRunWithoutARemoteControl)
{
	Program daemon("orvexd");
	daemon.WaitFor("cannot be used when external connections are disabled");
	ExpectOrderlyEnd(daemon, 1);
}

TEST(Daemon, APasswordIsAllThatANewUserNeeds)
{
	const TempDir dir;
	const std::string configDir = "--config-dir=" + dir.File("new");
	Program first("orvexd", {configDir, "--ec-config"}, "secret\nsecret\n");
	first.WaitFor("Password set and external connections enabled.");
	first.WaitFor("starting timer");
	first.SendSignal(SIGINT);
	ExpectOrderlyEnd(first, 0);
	EXPECT_NE(ReadWholeFile(dir.File("new/orvex.conf")).find(PASSWORD_DIGEST), std::string::npos);

	for (const int signal : {SIGTERM, SIGHUP}) {
		Program second("orvexd", {configDir});
		second.WaitFor("starting timer");
		second.SendSignal(signal);
		ExpectOrderlyEnd(second, 0);
	}
}

TEST(Daemon, KeepsItsFilesToItself)
{
	const TempDir dir;
	Program daemon("orvexd", {"--config-dir=" + dir.File("new")});
	EXPECT_EQ(daemon.WaitForEnd(), 1);
	EXPECT_EQ(fs::status(dir.File("new")).permissions(), fs::perms(0700));
	for (const auto& entry : fs::directory_iterator(dir.File("new"))) {
		EXPECT_TRUE(entry.is_directory() || entry.status().permissions() == fs::perms(0600)) << entry;
	}
}

TEST(Daemon, IsInTheI2PNetworkAgainAfterEachCut)
{
	Router router;
	const Home home(SettingsFor(router));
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
	EXPECT_EQ(first.size(), 2);
	for (const RouterSession& session : router.GetSessions()) {
		router.DropSession(session.id);
		daemon.WaitFor("Connection to the underlying I2P network successful");
		EXPECT_EQ(destinations(), first);
	}
	daemon.SendSignal(SIGTERM);
	ExpectOrderlyEnd(daemon, 0);
}

TEST(Daemon, ASecondOneHandsItsLinksOverAndEnds)
{
	const Home home;
	Program daemon("orvexd", home.With({}));
	daemon.WaitFor("starting timer");
	const std::string log = home.Content("logfile");

	Program second("orvexd", home.With({LINK, "--category=3"}));
	second.WaitFor("There is an instance of OrvexD already running");
	EXPECT_EQ(second.WaitForEnd(), 0);
	EXPECT_EQ(home.Content("ED2KLinks"), LINK + ":3\n");
	EXPECT_EQ(home.Content("logfile"), log);
}

TEST(Daemon, ACrashLocksNobodyOut)
{
	const Home home;
	Program crashed("orvexd", home.With({}));
	crashed.WaitFor("starting timer");
	crashed.SendSignal(SIGKILL);
	EXPECT_EQ(crashed.WaitForEnd(), -SIGKILL);

	Program next("orvexd", home.With({}));
	next.WaitFor("starting timer");
	next.SendSignal(SIGTERM);
	ExpectOrderlyEnd(next, 0);
}

TEST(Daemon, ReallyGoesToTheBackground)
{
	const Home home;
	Program starter("orvexd", home.With({"--full-daemon", "--pid-file=" + home.File("pid")}));
	EXPECT_EQ(starter.WaitForEnd(), 0);

	const pid_t daemon = std::stoi(home.Content("pid"));
	EXPECT_EQ(kill(daemon, 0), 0);
	kill(daemon, SIGTERM);
	LogFile(home.File("logfile")).WaitFor("Orvex shutdown completed.");
}
