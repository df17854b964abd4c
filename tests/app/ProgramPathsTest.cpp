#include "app/ProgramPaths.h"

#include <filesystem>

#include <gtest/gtest.h>
#include <wx/app.h>

TEST(ProgramPaths, TheMarkerFileTakesEffectAtTheNextStart)
{
	ASSERT_FALSE(IsConfigDirBesideExecutable());
	wxAppConsole::GetInstance()->SetAppName("Orvex");
	const wxString home = wxString::FromUTF8(std::getenv("HOME")) + "/.Orvex/";
	EXPECT_EQ(GetConfigDir(), home);

	EXPECT_TRUE(CreateConfigDirMarker());
	EXPECT_TRUE(CreateConfigDirMarker());
	EXPECT_TRUE(std::filesystem::exists((GetExecutableDir() + "/thisIsOrvexConfigDir").utf8_string()));
	EXPECT_EQ(GetConfigDir(), home);

	EXPECT_TRUE(RemoveConfigDirMarker());
	EXPECT_FALSE(RemoveConfigDirMarker());
}
