/*
 * Checks how the configuration directory is chosen, created and reset, and how the file with the
 * process number is written and removed. Each test that touches the disk works in its own
 * temporary directory. Alerts takes the place of the user: it records what would be shown and
 * gives a preset answer. The PidFile tests use inner scopes, because the file is removed when its
 * CPidFile is destroyed.
 */
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "app/ConfigDirectory.h"
#include "app/PidFile.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

namespace {

// Stands in for the message box. The function it hands out keeps a pointer to this object, which
// must outlive it, and reads the answer at the time of the call.
struct Alerts {
	std::vector<std::string> texts;
	int answer = wxOK;

	AlertFunction Function()
	{
		return [this](const wxString& message, const wxString& title, int) {
			texts.push_back((title + " " + message).utf8_string());
			return answer;
		};
	}
};

} // namespace

TEST(ConfigDirectory, TheChosenOneIsAbsoluteAndEndsWithASeparator)
{
	const std::filesystem::path here = std::filesystem::current_path();
	EXPECT_EQ(ChooseConfigDir("dir/../other"), (here / "other/").string());
	EXPECT_EQ(ChooseConfigDir("dir/"), (here / "dir/").string());
	// The root already ends with its separator and must not get a second one.
	EXPECT_EQ(ChooseConfigDir("/"), "/");
}

TEST(ConfigDirectory, AMissingDirectoryIsCreated)
{
	const TempDir dir;
	Alerts alerts;
	const CPath path(dir.File("config"));
	EXPECT_EQ(CheckDirectory({"configuration", path, "", true}, alerts.Function()), path);
	EXPECT_EQ(std::filesystem::status(dir.File("config")).permissions(), std::filesystem::perms::owner_all);
	EXPECT_TRUE(alerts.texts.empty());
}

TEST(ConfigDirectory, WithoutADirectoryTheAlternativeIsOffered)
{
	const TempDir dir;
	WriteWholeFile(dir.File("file"), "in the way");
	// No directory can be made below a regular file, so creation fails whatever rights the test
	// runs with.
	const CPath impossible(dir.File("file/incoming"));
	const CPath alternative(dir.File("Incoming"));
	Alerts alerts;
	EXPECT_EQ(CheckDirectory({"incoming", impossible, alternative.GetRaw()}, alerts.Function()), alternative);
	ASSERT_EQ(alerts.texts.size(), 1);
	EXPECT_EQ(alerts.texts[0],
	    "Error accessing directory. Could not create the incoming directory at '" + impossible.GetNative() +
	        "'.\nAttempting to use default directory at location \n'" + alternative.GetNative() + "'");

	// The same alternative was accepted a moment ago, so only the refusal can make the result
	// unusable now.
	alerts.answer = wxCANCEL;
	EXPECT_FALSE(CheckDirectory({"incoming", impossible, alternative.GetRaw()}, alerts.Function()).IsOk());
	// Here the alternative is as impossible as the directory itself, which leads to the fatal
	// message.
	EXPECT_FALSE(CheckDirectory({"temp", impossible, impossible.GetRaw()}, alerts.Function()).IsOk());
	EXPECT_TRUE(alerts.texts.back().starts_with("Fatal error. Could not create the temp directory"));
}

TEST(ConfigDirectory, AResetKeepsTheLastConfigurationFile)
{
	const TempDir dir;
	const wxString configDir = dir.Path().string() + "/";
	WriteWholeFile(dir.File("orvex.conf.backup"), "older");
	// There is no orvex.conf yet, so this reset has nothing to save and must not touch the older
	// backup. The next one finds a file and replaces "older" with "old".
	ResetConfiguration(configDir, "orvex.conf");
	EXPECT_EQ(ReadWholeFile(dir.File("orvex.conf.backup")), "older");

	CapturedLog log;
	WriteWholeFile(dir.File("orvex.conf"), "old");
	ResetConfiguration(configDir, "orvex.conf");
	EXPECT_EQ(ReadWholeFile(dir.File("orvex.conf.backup")), "old");
	EXPECT_FALSE(std::filesystem::exists(dir.File("orvex.conf")));
	EXPECT_TRUE(log.Contains("has been saved as orvex.conf.backup"));
}

TEST(PidFile, OnlyAnOldNumberIsReplaced)
{
	const TempDir dir;
	CapturedLog log;
	// A file that holds just a number may be overwritten; "123 roses" starts with one but is
	// somebody's text and must stay.
	WriteWholeFile(dir.File("pid"), "123\n");
	WriteWholeFile(dir.File("letter"), "123 roses");
	{
		CPidFile pid;
		EXPECT_TRUE(pid.Write(dir.File("pid")));
		EXPECT_EQ(ReadWholeFile(dir.File("pid")), std::to_string(getpid()) + "\n");
	}
	EXPECT_FALSE(std::filesystem::exists(dir.File("pid")));
	CPidFile pid;
	EXPECT_FALSE(pid.Write(dir.File("letter")));
	EXPECT_FALSE(pid.Write(dir.Path().string()));
	// Opening a pipe can wait for its other end, so Write has to refuse it without hanging.
	ASSERT_EQ(mkfifo(dir.File("pipe").c_str(), 0600), 0);
	EXPECT_FALSE(pid.Write(dir.File("pipe")));
	EXPECT_EQ(ReadWholeFile(dir.File("letter")), "123 roses");
}

TEST(PidFile, TheNumberOfALaterProgramStays)
{
	const TempDir dir;
	{
		CPidFile pid;
		EXPECT_TRUE(pid.Write(dir.File("pid")));
		// Another program has put its number there meanwhile. The destructor must see that it is
		// not its own and leave the file alone.
		WriteWholeFile(dir.File("pid"), "123\n");
	}
	EXPECT_EQ(ReadWholeFile(dir.File("pid")), "123\n");
}
