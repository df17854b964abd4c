#include "daemon/transfers/uploads/SharedDirectories.h"

#include <gtest/gtest.h>

#include "prefs/Settings.h"

TEST(SharedDirectories, NamesTellNothingAboveWhatIsShared)
{
	Settings settings;
	settings.Prefs().GetCategory(0).incomingDir = CPath("/home/me/Incoming");
	settings.Prefs().SetSharedFolders({CPath("/home/me/Music/"), CPath("/home/me/Music/Rock"),
	    CPath("/home/me/Music"), CPath("/mnt/Music"), CPath("/")});
	CSharedDirectories directories(settings.Prefs());
	const auto names = [&] {
		std::string text;
		for (const auto& [name, path] : directories.GetPublicNames()) {
			text += name.utf8_string() + "=" + path.GetRaw().utf8_string() + " ";
		}
		return text;
	};
	EXPECT_EQ(names(), "/= Incoming=/home/me/Incoming Music=/home/me/Music Music/Rock=/home/me/Music/Rock "
	                   "Music_2=/mnt/Music ");

	settings.Prefs().SetSharedFolders({CPath("/home/me"), CPath("/home/me/Music")});
	directories.Update([](const CPath& directory) { return directory.GetRaw() != "/home/me"; });
	EXPECT_EQ(names(), "Incoming=/home/me/Incoming Music=/home/me/Music ") << "whose home is it?";
}
