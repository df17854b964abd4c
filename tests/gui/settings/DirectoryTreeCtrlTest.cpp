/*
 * Drives the tree of shared folders on a real temporary directory that takes the place of HOME,
 * and reads back the marks, the list of shared folders and what a screen reader would say. A test
 * gives the tree a stored list if it needs one, calls Init, looks up lines by their text and sends
 * them tree events in place of mouse clicks. Bold stands for a folder that is shared itself, image
 * 1 for one with something shared below it.
 */
#include "gui/settings/DirectoryTreeCtrl.h"

#include <filesystem>

#include <gtest/gtest.h>
#include <wx/checkbox.h>

#include "gui/settings/SettingIds.h"
#include "support/EventLoop.h"
#include "support/TempDir.h"
#include "support/window/Answers.h"
#include "support/window/Screen.h"
#include "support/window/Spoken.h"

namespace {

namespace fs = std::filesystem;

class DirectoryTree : public testing::Test {
protected:
	// Runs after the members are built, so the tree exists before HOME changes; what it shows
	// comes from the later Init.
	DirectoryTree()
	{
		fs::create_directories(home.Path() / "films/old");
		setenv("HOME", home.Path().c_str(), 1);
	}
	~DirectoryTree() override { setenv("HOME", m_oldHome.c_str(), 1); }

	/// Below the home directory, which the tree shows by itself.
	wxTreeItemId Find(const wxString& name)
	{
		// Starts from the selected line, so it finds folders of the home directory only while that
		// line is selected. Without a match the returned item is not Ok.
		wxTreeItemIdValue cookie = nullptr;
		wxTreeItemId item = tree->GetFirstChild(tree->GetSelection(), cookie);
		while (item.IsOk() && tree->GetItemText(item) != name) {
			item = tree->GetNextChild(tree->GetSelection(), cookie);
		}
		return item;
	}
	void Click(wxEventType kind, const wxTreeItemId& item)
	{
		wxTreeEvent event(kind, tree, item);
		tree->ProcessWindowEvent(event);
	}
	CPath Folder(const char* name) { return CPath(wxString::FromUTF8(home.File(name))); }

private:
	std::string m_oldHome = getenv("HOME");

protected:
	EventLoop loop;
	TempDir home;
	CDirectoryTreeCtrl* tree = nullptr;
	// Must come after tree: the function runs while the window is built and sets the pointer,
	// which a later initializer would make null again.
	TestWindow window{
	    [this](wxWindow* parent) { return tree = new CDirectoryTreeCtrl(parent, wxID_ANY, true); }};
};

} // namespace

TEST_F(DirectoryTree, MarksAreRightAfterEachChange)
{
	// Stored with a slash at the end but asked for without one below: both must count as the same
	// folder.
	const CSharedFolders stored({Folder("films/")});
	tree->SetSharedDirectories(stored);
	tree->Init();
	wxTreeItemId films = Find("films");
	ASSERT_TRUE(films.IsOk());
	EXPECT_TRUE(tree->IsBold(films));
	EXPECT_EQ(tree->GetItemImage(tree->GetSelection()), 1);

	Click(wxEVT_TREE_ITEM_ACTIVATED, films);
	EXPECT_FALSE(tree->IsBold(films));
	EXPECT_EQ(tree->GetItemImage(tree->GetSelection()), 0);
	EXPECT_FALSE(tree->GetSharedDirectories().Contains(Folder("films")));

	fs::create_directory(home.Path() / "music");
	// The same list again must bring back the mark that the double click took away, and read the
	// disk anew, or "music" would be missing.
	tree->SetSharedDirectories(stored); // cancelled, and opened again
	EXPECT_TRUE(tree->IsBold(Find("films")));
	EXPECT_TRUE(Find("music").IsOk());

	tree->SetSharedDirectories({});
	films = Find("films");
	Click(wxEVT_TREE_ITEM_MENU, films);
	EXPECT_EQ(tree->GetSharedDirectories(), CSharedFolders({Folder("films"), Folder("films/old")}));
	EXPECT_EQ(tree->GetItemImage(films), 1);
	tree->Expand(films);
	wxTreeItemIdValue cookie = nullptr;
	EXPECT_TRUE(tree->IsBold(tree->GetFirstChild(films, cookie)));
}

TEST_F(DirectoryTree, ADoubleClickSharesOneFolderAndARightClickThoseBelowIt)
{
	fs::create_directory(home.Path() / "films/.mine");
	auto* withHidden = new wxCheckBox(tree->GetParent(), IDW_SHARE_HIDDEN, "");
	tree->Init();
	const wxTreeItemId films = Find("films");
	Click(wxEVT_TREE_ITEM_ACTIVATED, films);
	EXPECT_EQ(tree->GetSharedDirectories(), CSharedFolders({Folder("films")}));
	// Takes the folder back, so that the right click starts with nothing shared.
	Click(wxEVT_TREE_ITEM_ACTIVATED, films);
	Click(wxEVT_TREE_ITEM_MENU, films);
	EXPECT_EQ(tree->GetSharedDirectories(), CSharedFolders({Folder("films"), Folder("films/old")}));
	// A second right click gives up the whole branch; the next one shares it anew, now with the
	// hidden folder.
	Click(wxEVT_TREE_ITEM_MENU, films);
	withHidden->SetValue(true);
	Click(wxEVT_TREE_ITEM_MENU, films);
	EXPECT_TRUE(tree->GetSharedDirectories().Contains(Folder("films/.mine")));
}

TEST_F(DirectoryTree, TheHomeDirectoryIsNotMarkedButWhatLiesBelowIs)
{
	Answers boxes{wxID_OK};
	tree->SetSharedDirectories(CSharedFolders({Folder("")})); // as older versions have stored it
	tree->Init();
	const wxTreeItemId top = tree->GetSelection();
	EXPECT_FALSE(tree->IsBold(top));
	// The home directory itself is refused with a box, and the stored entry for it is gone
	// afterwards.
	Click(wxEVT_TREE_ITEM_ACTIVATED, top);
	EXPECT_EQ(boxes.texts.size(), 1);
	EXPECT_EQ(tree->GetSharedDirectories(), CSharedFolders());
	Click(wxEVT_TREE_ITEM_MENU, top);
	EXPECT_EQ(tree->GetSharedDirectories(), CSharedFolders({Folder("films"), Folder("films/old")}));
	Click(wxEVT_TREE_ITEM_MENU, top);
	EXPECT_EQ(tree->GetSharedDirectories(), CSharedFolders());
}

TEST_F(DirectoryTree, ASharedFolderThatHasGoneCanBeGivenUp)
{
	// Neither "gone" nor "stick/songs" is on the disk. They still need lines, and "stick" needs
	// one as the way to "songs", or nobody could unshare them.
	tree->SetSharedDirectories(CSharedFolders({Folder("gone"), Folder("stick/songs"), Folder("films")}));
	tree->Init();
	const wxTreeItemId stick = Find("stick");
	ASSERT_TRUE(stick.IsOk());
	tree->Expand(stick);
	Click(wxEVT_TREE_ITEM_ACTIVATED, tree->GetLastChild(stick));
	Click(wxEVT_TREE_ITEM_ACTIVATED, Find("gone"));
	EXPECT_EQ(tree->GetSharedDirectories(), CSharedFolders({Folder("films")}));
}

TEST_F(DirectoryTree, EachFolderHasOneLine)
{
	fs::create_directory(home.Path() / "a\nb");
	tree->Init();
	EXPECT_TRUE(Find("a b").IsOk());
}

TEST_F(DirectoryTree, ScreenReadersSayWhichFoldersAreShared)
{
	tree->Init();
	const wxTreeItemId films = Find("films");
	tree->SetFocus();
	// Moves the selection away from the home directory, which is why films was looked up before.
	tree->SelectItem(films);
	EXPECT_EQ(GetSpokenAtFocus(*tree), "films, collapsed");
	Click(wxEVT_TREE_ITEM_ACTIVATED, films);
	EXPECT_EQ(GetSpokenAtFocus(*tree), "films, Shared, collapsed");
}
