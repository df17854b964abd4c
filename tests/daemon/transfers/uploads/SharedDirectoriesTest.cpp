#include "daemon/transfers/uploads/SharedDirectories.h"

#include <gtest/gtest.h>

#include "daemon/prefs/Settings.h"

TEST(SharedDirectories, NamesTellNothingAboveWhatIsShared)
{
	Settings settings;
	settings.Prefs().GetCategory(0).incomingDir = CPath("/home/me/Incoming");
	settings.Prefs().SetSharedFolders(
	    {CPath("/home/me/Music/"), CPath("/home/me/Music/Rock"), CPath("/mnt/Music"), CPath("/")});
	CSharedDirectories directories(settings.Prefs());
	for (const auto& [path, name] : std::vector<std::pair<const char*, const char*>>{
	         {"/home/me/Music/Rock", "Music/Rock"},
	         {"/home/me/Music", "Music"},
	         {"/home/me/Music/", "Music"},
	         {"/mnt/Music", "Music_2"},
	         {"/home/me/Incoming", "Incoming"},
	         {"/", "/"},
	         {"/home/me", ""},
	     }) {
		EXPECT_EQ(directories.GetPublicName(CPath(path)), name) << path;
	}
	EXPECT_EQ(directories.Find("Music_2")->GetRaw(), "/mnt/Music");
	EXPECT_FALSE(directories.Find("../me"));
}
