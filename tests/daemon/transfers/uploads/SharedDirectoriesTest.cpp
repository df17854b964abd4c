#include "daemon/transfers/uploads/SharedDirectories.h"

#include <gtest/gtest.h>

#include "prefs/Settings.h"

TEST(SharedDirectories, NamesTellNothingAboveWhatIsShared)
{
	Settings settings;
	settings.Prefs().GetCategory(0).incomingDir = CPath("/home/me/Incoming");
	settings.Prefs().SetSharedFolders({CPath("/home/me/Music/"), CPath("/home/me/Music/Rock"),
	    CPath("/home/me/Music"), CPath("/mnt/Music"), CPath("/")});
	const CSharedDirectories directories(settings.Prefs());
	std::string names;
	for (const auto& [name, path] : directories.GetPublicNames()) {
		names += name.utf8_string() + "=" + path.GetRaw().utf8_string() + " ";
	}
	EXPECT_EQ(names, "/= Incoming=/home/me/Incoming Music=/home/me/Music Music/Rock=/home/me/Music/Rock "
	                 "Music_2=/mnt/Music ");
}
