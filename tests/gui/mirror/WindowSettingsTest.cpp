/*
 * Loads and saves the window's settings in a temporary directory, to show that they outlive a
 * restart and that folders of the daemon have no effect on the local disk.
 */
#include "gui/mirror/WindowSettings.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "WindowConfig.h"
#include "prefs/Preferences.h"
#include "support/TempDir.h"

TEST(WindowSettings, ComeBackAfterARestart)
{
	const TempDir home;
	{
		// The end of this block closes the first configuration. Only then does the second one read
		// the same file anew, as after a restart.
		const WindowConfig file(home);
		EXPECT_EQ(WindowSettings::ECPort, 4712);
		EXPECT_EQ(WindowSettings::MainXPos, -1);
		// 128 * 0x10100 is 0x808000, so the colour is 0x8080FF.
		EXPECT_EQ(WindowSettings::StatColors[5], 128U * 0x10100 + 255);
		WindowSettings::ECHost = "10.0.0.7";
		WindowSettings::MainXPos = -300;
		CPreferences::MinToTray = true;
		EXPECT_TRUE(CPreferences::SavePreferences());
	}
	const WindowConfig file(home);
	EXPECT_EQ(WindowSettings::ECHost, "10.0.0.7");
	EXPECT_EQ(WindowSettings::MainXPos, -300);
	EXPECT_TRUE(CPreferences::MinToTray);
}

TEST(WindowSettings, FoldersOfTheDaemonAreNeitherMadeNorLookedFor)
{
	const TempDir home;
	const WindowConfig file(home);
	CPreferences copy;
	const wxString folder = wxString::FromUTF8(home.File("Incoming"));
	CCategory all;
	all.incomingDir = CPath(folder);
	EXPECT_TRUE(copy.UpdateCategory(0, all));
	copy.SetSharedFolders({CPath(folder)});
	EXPECT_TRUE(copy.Save());
	EXPECT_EQ(CPreferences::IncomingDir.GetRaw(), folder);

	std::vector<std::string> names;
	for (const auto& entry : std::filesystem::directory_iterator(home.File(""))) {
		names.push_back(entry.path().filename());
	}
	// No "Incoming" here: saving has kept the path as mere text.
	EXPECT_EQ(names, std::vector<std::string>({"remote.conf"}));
}
