/*
 * Feeds argument lists to the parser and checks the fields that it fills, its exit code and the
 * stream that its text goes to. Read() supplies the program's name and takes the daemon's options
 * unless a test passes those of the GUI. Output is captured before each call that prints, as the
 * text is written during parsing.
 */
#include <vector>

#include <gtest/gtest.h>

#include "app/CommandLine.h"

namespace {

CommandLine Read(std::vector<const char*> arguments, const ProgramNames& names = DAEMON_NAMES)
{
	// Parsing starts after argv[0], so without this the first option would be taken for the
	// program's name.
	arguments.insert(arguments.begin(), "program");
	return ReadCommandLine(static_cast<int>(arguments.size()), arguments.data(), names);
}

} // namespace

TEST(CommandLine, EveryOptionIsRead)
{
	EXPECT_FALSE(Read({}).exitCode);

	// "-eo" is two switches in one argument, for ecConfig and logStdout. The byte E9 alone is no
	// UTF-8, yet it must come back unchanged in the file name encoding.
	const CommandLine daemon =
	    Read({"-c", "/dir/\xE9", "--full-daemon", "--pid-file=/run/pid", "-eo", "--reset-config",
	        "--use-tarvoweb", "web", "--category=2", "--own-window", "ed2k://one", "magnet:жизнь"});
	EXPECT_FALSE(daemon.exitCode);
	EXPECT_EQ(std::string(daemon.configDir.mb_str(*wxConvFileName)), "/dir/\xE9");
	EXPECT_TRUE(
	    daemon.daemonFork && daemon.ecConfig && daemon.logStdout && daemon.resetConfig && daemon.ownWindow);
	EXPECT_EQ(daemon.pidFile, "/run/pid");
	EXPECT_EQ(daemon.webServerPath, "web");
	EXPECT_EQ(daemon.category, 2);
	EXPECT_EQ(daemon.links, (std::vector<wxString>{"ed2k://one", wxString::FromUTF8("magnet:жизнь")}));

	// These long options have a single dash and must not be split into letters as "-eo" is.
	const CommandLine gui =
	    Read({"-geometry", "80x25", "-title", "Ann", "--skip", "--own-daemon"}, GUI_NAMES);
	EXPECT_FALSE(gui.exitCode);
	EXPECT_EQ(gui.geometry, "80x25");
	EXPECT_EQ(gui.title, "Ann");
	EXPECT_TRUE(gui.skipConnectionDialog && gui.ownDaemon);
}

TEST(CommandLine, AMistakeIsAnsweredWithTheUsage)
{
	// "--skip" is a mistake here only because the daemon's names are used; the GUI accepts it.
	for (const std::vector<const char*>& arguments : std::vector<std::vector<const char*>>{
	         {"--category=abc"}, {"--category=-1"}, {"--config-dir"}, {"--skip"}, {"--no-such-option"}}) {
		testing::internal::CaptureStderr();
		EXPECT_EQ(Read(arguments).exitCode, 1);
		EXPECT_NE(testing::internal::GetCapturedStderr().find("Fork to background."), std::string::npos);
	}
}

TEST(CommandLine, HelpAndVersionGoToStandardOutput)
{
	testing::internal::CaptureStdout();
	EXPECT_EQ(Read({"--version"}).exitCode, 0);
	const std::string version = testing::internal::GetCapturedStdout();
	EXPECT_TRUE(version.starts_with("OrvexD 2.3.2.5 compiled with ")) << version;
	EXPECT_TRUE(version.ends_with(" (OS: Linux)\n")) << version;

	testing::internal::CaptureStdout();
	// Help wins although the version is asked for first, so the version line with the program's
	// name must not appear.
	EXPECT_EQ(Read({"--version", "--help"}, GUI_NAMES).exitCode, 0);
	const std::string help = testing::internal::GetCapturedStdout();
	EXPECT_NE(help.find("Skip connection dialog."), std::string::npos);
	EXPECT_EQ(help.find("OrvexGUI"), std::string::npos);
}
