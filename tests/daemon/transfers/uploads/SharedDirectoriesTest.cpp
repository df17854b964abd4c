/*
 * Checks the names under which shared folders are shown to others, and how cheaply changed
 * settings are noticed. Each test writes folders into the preferences, builds a CSharedDirectories
 * on them and reads its answers. In the first test later settings reach the names through Update,
 * whose predicate can keep a folder out.
 */
#include "daemon/transfers/uploads/SharedDirectories.h"

#include <gtest/gtest.h>
#include <wx/utils.h>

#include "libs/platform/Clock.h"
#include "prefs/Settings.h"

TEST(SharedDirectories, NamesTellNothingAboveWhatIsShared)
{
	Settings settings;
	settings.Prefs().GetCategory(0).incomingDir = CPath("/home/me/Incoming");
	// Music is given twice, once with a slash at its end, and gets one name. The root loses its
	// slash too, so its path prints as nothing behind "/=".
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
	// /home/me is refused here, so Music is named for itself and not as a part of "me".
	directories.Update([](const CPath& directory) { return directory.GetRaw() != "/home/me"; });
	EXPECT_EQ(names(), "Incoming=/home/me/Incoming Music=/home/me/Music ") << "whose home is it?";

	const wxString disks = "/media/" + wxGetHomeDir().AfterLast('/');
	const wxString namesake = disks + "/" + disks.AfterLast('/');
	// With /home/me as home, /media/me/me must become user/user: the name is replaced at both
	// levels.
	settings.Prefs().SetSharedFolders({CPath(disks), CPath(disks + "/Disk"), CPath(namesake)});
	directories.Update([&](const CPath& directory) { return directory.GetRaw().StartsWith(disks); });
	EXPECT_EQ(names(),
	    ("user=" + disks + " user/Disk=" + disks + "/Disk user/user=" + namesake + " ").utf8_string())
	    << "whose disks?";
}

TEST(SharedDirectories, VeryManyCostNothingWhileTheSettingsStay)
{
	Settings settings;
	settings.Prefs().SetSharedFolders(
	    std::vector<CPath>(20'000, CPath("/home/me/Music/Some band/Some album")));
	CSharedDirectories directories(settings.Prefs());
	const std::chrono::microseconds start = platform::ThreadTime();
	for (int second = 0; second < 10'000; ++second) {
		ASSERT_FALSE(directories.HaveChanged());
	}
	// That leaves half a millisecond for each question, with 20,000 folders set.
	EXPECT_LT(platform::ThreadTime() - start, std::chrono::seconds(5));
	settings.Prefs().SetSharedFolders({});
	settings.Prefs().Save();
	EXPECT_TRUE(directories.HaveChanged());
	// Asking doesn't use the change up.
	EXPECT_TRUE(directories.HaveChanged());
}

/// Somebody may have packed it into an archive.
TEST(SharedDirectories, ADeepTreeIsNamedAtOnce)
{
	Settings settings;
	std::vector<CPath> folders;
	// From 16 characters on in steps of two, this gives 1,992 folders, each inside the one before.
	for (wxString path = "/home/me/archive"; path.length() < 4000; path += "/a") {
		folders.emplace_back(path);
	}
	settings.Prefs().SetSharedFolders(folders);
	const std::chrono::microseconds start = platform::ThreadTime();
	const CSharedDirectories directories(settings.Prefs());
	EXPECT_LT(platform::ThreadTime() - start, std::chrono::seconds(1));
	EXPECT_TRUE(directories.GetPublicNames().contains("archive/a/a"));
}
