/*
 * Checks that making the marker file beside the program leaves the answer of GetConfigDir
 * unchanged within the same run.
 */
#include "app/ProgramPaths.h"

#include <cstdlib>
#include <filesystem>

#include <gtest/gtest.h>
#include <wx/app.h>

TEST(ProgramPaths, TheMarkerFileTakesEffectAtTheNextStart)
{
	(void)RemoveConfigDirMarker(); // a run that was killed may have left it
	setenv("HOME", "/home/zoe", 1);
	wxAppConsole::GetInstance()->SetAppName("Orvex");
	EXPECT_EQ(GetConfigDir(), "/home/zoe/.Orvex/");

	EXPECT_TRUE(CreateConfigDirMarker());
	// Making it twice succeeds, whereas a second removal reports that there was nothing to remove.
	EXPECT_TRUE(CreateConfigDirMarker());
	EXPECT_TRUE(std::filesystem::exists((GetExecutableDir() + "/thisIsOrvexConfigDir").utf8_string()));
	EXPECT_EQ(GetConfigDir(), "/home/zoe/.Orvex/");

	EXPECT_TRUE(RemoveConfigDirMarker());
	EXPECT_FALSE(RemoveConfigDirMarker());
}
