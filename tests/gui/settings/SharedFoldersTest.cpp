/*
 * Checks the set of folders that the user shares: which paths count as the same folder, what a
 * whole tree contains, and how two people's changes are merged. The tests of paths use names
 * alone, while the test of trees builds real directories, because hidden folders and links have to
 * be found on the disk.
 */
#include "gui/settings/SharedFolders.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "support/TempDir.h"

namespace {

namespace fs = std::filesystem;

/// As they lie in the directory.
std::vector<std::string> Names(const CSharedFolders& folders, const TempDir& dir)
{
	std::vector<std::string> names;
	for (const CPath& folder : folders.Get()) {
		names.push_back(fs::relative(folder.GetNative(), dir.Path()));
	}
	return names;
}

} // namespace

TEST(SharedFolders, WaysToWriteAPathAreOneFolder)
{
	CSharedFolders folders;
	for (const char* path : {"/a/b", "/a/b/", "/a/b/.", "/a/c/../b", "/a//b"}) {
		folders.Add(CPath(path));
		EXPECT_TRUE(folders.Contains(CPath(path))) << path;
	}
	EXPECT_EQ(folders.Get().size(), 1);
	EXPECT_TRUE(folders.HasBelow(CPath("/a/")));
	EXPECT_TRUE(folders.HasBelow(CPath("/")));
	EXPECT_FALSE(folders.HasBelow(CPath("/A"))) << "is another folder";
	// A folder isn't below itself, so /a/b says no although it is shared.
	EXPECT_FALSE(folders.HasBelow(CPath("/a/b")));
	folders.Remove(CPath("/a/b/"));
	EXPECT_TRUE(folders.Get().empty());
}

TEST(SharedFolders, ATreeHasNeitherLinksNorWhatIsHidden)
{
	const TempDir dir;
	fs::create_directories(dir.Path() / "home/films/old");
	fs::create_directories(dir.Path() / "home/.ssh/keys");
	fs::create_directories(dir.Path() / "home/$Recycle.Bin"); // with deleted files
	// The link leads to the parent of home, so a walk that followed it would come through home
	// again and again.
	fs::create_directory_symlink(dir.Path(), dir.Path() / "home/back");
	const CPath home(wxString::FromUTF8(dir.File("home")));
	CSharedFolders folders;
	folders.AddTree(home, false);
	EXPECT_EQ(Names(folders, dir), std::vector<std::string>({"home", "home/films", "home/films/old"}));
	folders.AddTree(home, true);
	// The six are home, films, films/old, .ssh, .ssh/keys and $Recycle.Bin. The link back is not
	// among them.
	EXPECT_EQ(folders.Get().size(), 6);
	EXPECT_EQ(GetSubFolders(home).size(), 4) << "links are shown";

	fs::remove_all(dir.Path() / "home/films");
	// The folders below films are no longer on the disk, so they have to be found among the stored
	// paths.
	folders.RemoveTree(home);
	EXPECT_TRUE(folders.Get().empty()) << "or they are shared again when they return";
}

TEST(SharedFolders, ChangesAreMadeToWhatOthersHaveMadeOfThem)
{
	const CSharedFolders before({CPath("/films"), CPath("/music")});
	const CSharedFolders now({CPath("/music"), CPath("/books")});
	CSharedFolders others({CPath("/films"), CPath("/music"), CPath("/theirs")});
	// From before to now, /films went and /books came. Just these two steps are repeated, so
	// /theirs stays.
	others.Follow(before, now);
	EXPECT_EQ(others, CSharedFolders({CPath("/books"), CPath("/music"), CPath("/theirs")}));
}
