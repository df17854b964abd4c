/*
 * Starts several instances on one configuration directory and checks which of them may use it. An
 * instance that gets the directory holds it until it is destroyed, so the scopes and the order of
 * construction decide each result. The logger and the command line are shared, and a change to the
 * latter counts for the instances built after it.
 */
#include <filesystem>

#include <gtest/gtest.h>
#include <wx/config.h>

#include "app/AppCommon.h"
#include "app/Logger.h"
#include "support/FullDisk.h"
#include "support/TempDir.h"

namespace {

int NoAlert(const wxString& message, const wxString&, int)
{
	ADD_FAILURE() << message;
	return wxOK;
}

} // namespace

TEST(AppCommon, AStartLeavesTheDirectoryToOneProgram)
{
	const TempDir dir;
	CommandLine commandLine;
	commandLine.configDir = dir.File("config");
	commandLine.pidFile = dir.File("pid");
	CLogger logger;
	{
		CtarvoAppCommon first(DAEMON_NAMES, commandLine);
		ASSERT_FALSE(first.InitCommon(logger, NoAlert));
		EXPECT_EQ(first.m_configDir, dir.File("config") + "/");
		EXPECT_TRUE(std::filesystem::exists(dir.File("pid")));
		wxConfigBase::Get()->Write("/Pelda/Nick", "me");
		wxConfigBase::Get()->Flush();

		// The first instance still runs, so the second must be turned away before it resets
		// anything.
		commandLine.resetConfig = true;
		testing::internal::CaptureStdout();
		CtarvoAppCommon second(DAEMON_NAMES, commandLine);
		EXPECT_EQ(second.InitCommon(logger, NoAlert), 1);
		EXPECT_NE(testing::internal::GetCapturedStdout().find("Its settings have not been changed"),
		    std::string::npos);
		EXPECT_TRUE(std::filesystem::exists(dir.File("config/orvex.conf")));
	}
	EXPECT_FALSE(std::filesystem::exists(dir.File("pid")));

	// The command line still asks for a reset, which now takes place: "me" is gone, and Read gives
	// back its default.
	CtarvoAppCommon next(DAEMON_NAMES, commandLine);
	const FullDisk full(20);
	ASSERT_FALSE(next.InitCommon(logger, NoAlert));
	EXPECT_EQ(wxConfigBase::Get()->Read("/Pelda/Nick", "reset"), "reset");
	EXPECT_TRUE(std::filesystem::exists(dir.File("config/orvex.conf.backup")));
	EXPECT_NE(ReadWholeFile(dir.File("config/logfile.bak")).find("No other instances are running."),
	    std::string::npos);
}

TEST(AppCommon, ADeletedLockLetsNoSecondProgramIn)
{
	const TempDir dir;
	CommandLine commandLine;
	commandLine.configDir = dir.File("config");
	CLogger logger;
	CtarvoAppCommon first(DAEMON_NAMES, commandLine);
	ASSERT_FALSE(first.InitCommon(logger, NoAlert));
	// The first instance lives on without its lock file, and the second must notice it all the
	// same.
	std::filesystem::remove(dir.File("config/varkLock"));
	first.AddLinksFromFile({});
	CtarvoAppCommon second(DAEMON_NAMES, commandLine);
	EXPECT_EQ(second.InitCommon(logger, NoAlert), 0) << "it hands over its links and ends";
}
