/*
 * Checks how categories are created, changed, removed and loaded again from orvex.conf. A Settings
 * object supplies the preferences and their files: a test changes categories through Prefs(),
 * starts again with Restart, or with hand-written content through RestartWith, and compares what
 * was loaded. Index 0 stands for the general incoming directory, so the count is one more than the
 * categories that were made. References from outside are resolved by an id together with a number,
 * and the id outweighs the number.
 */
#include <gtest/gtest.h>

#include "Settings.h"

namespace {

CCategory Named(const wxString& title, const std::string& directory)
{
	CCategory category;
	category.incomingDir = CPath(wxString::FromUTF8(directory));
	category.title = title;
	return category;
}

// Leaves out index 0, which is there without any stored category. A blank follows each title, so a
// and c give "a c ".
std::string Titles(const CPreferences& prefs)
{
	std::string titles;
	for (std::size_t i = 1; i < prefs.GetCatCount(); ++i) {
		titles += prefs.GetCategory(i).title.utf8_string() + " ";
	}
	return titles;
}

} // namespace

TEST(Categories, ComeBackAfterARestart)
{
	Settings settings;
	CCategory films = Named("Films", settings.File("films"));
	films.comment = "late ones";
	films.color = 0xff00;
	films.priority = 3;
	EXPECT_TRUE(settings.Prefs().CreateCategory(films));

	settings.Restart();
	ASSERT_EQ(settings.Prefs().GetCatCount(), 2);
	const CCategory& loaded = settings.Prefs().GetCategory(1);
	EXPECT_EQ(loaded.incomingDir, films.incomingDir);
	EXPECT_EQ(loaded.comment, "late ones");
	EXPECT_EQ(loaded.color, 0xff00);
	EXPECT_EQ(loaded.priority, 3);
}

TEST(Categories, AFolderWhoseDiskIsAwayKeepsItsName)
{
	Settings settings;
	const std::string folder = settings.File("M\xFCsik"); // as an old system has written it
	CCategory music = Named("Music", "");
	music.incomingDir = CPath(wxString(folder.c_str(), *wxConvFileName));
	EXPECT_TRUE(settings.Prefs().CreateCategory(music));
	std::filesystem::remove(folder);
	// The second round reads what SaveCats has written in the first, so a name that is garbled on
	// saving shows up there.
	for (int start = 0; start < 2; ++start) {
		settings.Restart();
		EXPECT_EQ(settings.Prefs().GetCatPath(1).GetNative(), folder);
		settings.Prefs().SaveCats();
	}
}

TEST(Categories, AnUnusableOneIsSkippedWithoutAGap)
{
	Settings settings;
	const std::string dir = settings.File("new");
	// Count claims far more groups than the three that follow, and the second has no title.
	// Neither may add an entry or leave a hole.
	settings.RestartWith("orvex.conf", "[General]\nCount=2000000000\n"
	                                   "[Cat#1]\nTitle=a\nIncoming=" +
	                                       dir +
	                                       "\n"
	                                       "[Cat#2]\nTitle=\nIncoming=" +
	                                       dir +
	                                       "\n"
	                                       "[Cat#3]\nTitle=c\nIncoming=" +
	                                       dir + "\nColor=zz\nPriority=300\n");
	EXPECT_EQ(Titles(settings.Prefs()), "a c ");
	// The third group has moved up to index 2. Its color zz is no number and gives 0, and its
	// priority is cut to a byte: 300 - 256 = 44.
	EXPECT_EQ(settings.Prefs().GetCatColor(2), 0);
	EXPECT_EQ(settings.Prefs().GetCategory(2).priority, 44);
	EXPECT_FALSE(std::filesystem::exists(dir)) << "its disk may not be connected";
	// The directory is the one it already has, so the update succeeds without making it.
	EXPECT_TRUE(settings.Prefs().UpdateCategory(1, Named("a", dir)));
	EXPECT_FALSE(std::filesystem::exists(dir));

	settings.Prefs().SaveCats();
	settings.Restart();
	EXPECT_EQ(Titles(settings.Prefs()), "a c ");
	EXPECT_EQ(settings.Content("orvex.conf").find("Cat#3"), std::string::npos);
}

TEST(Categories, ARemovedOneStaysAway)
{
	Settings settings;
	for (const char* title : {"a", "b", "c"}) {
		EXPECT_TRUE(settings.Prefs().CreateCategory(Named(title, settings.File(title))));
	}
	const uint32_t last = settings.Prefs().GetCategory(3).id;
	settings.Prefs().RemoveCat(2);
	settings.Restart();
	EXPECT_EQ(Titles(settings.Prefs()), "a c ");
	// The id decides: c was stored as number 3 and is now found at index 2.
	EXPECT_EQ(settings.Prefs().FindStoredCategory(last, 3), 2) << "its downloads find it by that";
}

TEST(Categories, ThoseOfAnOlderVersionGetIdsThatStay)
{
	Settings settings;
	const std::string dir = settings.File("");
	settings.RestartWith("orvex.conf", "[General]\nCount=2\n[Cat#1]\nTitle=a\nIncoming=" + dir +
	                                       "\n[Cat#2]\nTitle=b\nIncoming=" + dir + "\n");
	const uint32_t id = settings.Prefs().GetCategory(2).id;
	// With 0 for the id the number decides. Number 3 is beyond the two categories and gives 0, the
	// general one.
	EXPECT_EQ(settings.Prefs().FindStoredCategory(0, 2), 2) << "its downloads tell only the number";
	EXPECT_EQ(settings.Prefs().FindStoredCategory(0, 3), 0);
	settings.Restart();
	settings.Prefs().RemoveCat(1);
	// The id that b got while loading still leads to it after a restart, now at index 1 instead of
	// its old number 2.
	EXPECT_EQ(settings.Prefs().FindStoredCategory(id, 2), 1);
}

TEST(Categories, AnOlderVersionThatRemovesOneGivesItsIdToNoOther)
{
	Settings settings;
	for (const char* title : {"a", "b", "c"}) {
		EXPECT_TRUE(settings.Prefs().CreateCategory(Named(title, settings.File(title))));
	}
	const uint32_t first = settings.Prefs().GetCategory(1).id;
	const uint32_t second = settings.Prefs().GetCategory(2).id;
	wxConfigBase& config = *wxConfigBase::Get(); // it moves all entries that it knows
	// Plays the older program as it removes a: the titles b and c move up one group, while entries
	// that are not written here stay where they were.
	config.Write("/General/Count", 2L);
	config.Write("/Cat#1/Title", "b");
	config.Write("/Cat#2/Title", "c");
	config.DeleteGroup("/Cat#3");
	config.Flush();
	settings.Restart();
	EXPECT_EQ(Titles(settings.Prefs()), "b c ");
	// a is gone, so its id finds nothing, although its old number 1 now belongs to b.
	EXPECT_EQ(settings.Prefs().FindStoredCategory(first, 1), 0);
	// Index 2 is now c, and what belonged to b must not end up there.
	EXPECT_NE(settings.Prefs().FindStoredCategory(second, 2), 2);
}

TEST(Categories, WithoutAnyTheViewOfAllDownloadsLosesItsFilter)
{
	Settings settings;
	constexpr auto FILTER = static_cast<AllCategoryFilter>(3);
	for (const char* title : {"a", "b"}) {
		EXPECT_TRUE(settings.Prefs().CreateCategory(Named(title, settings.File(title))));
	}
	CPreferences::AllcatType = FILTER;
	settings.Prefs().RemoveCat(2);
	// One category is left, so the filter stays. The next removal leaves index 0 alone, and the
	// filter falls back to its zero value.
	EXPECT_EQ(CPreferences::AllcatType, FILTER);
	settings.Prefs().RemoveCat(1);
	EXPECT_EQ(CPreferences::AllcatType, AllCategoryFilter{});
}

TEST(Categories, ADirectoryThatCannotBeMadeChangesOnlyTheRest)
{
	Settings settings;
	EXPECT_TRUE(settings.Prefs().CreateCategory(Named("a", settings.File("a"))));
	// Nothing can be made below /dev/null, which is no directory, and the second path is relative.
	// The false result tells of the directory alone: the new title is still taken over.
	for (const char* impossible : {"/dev/null/b", "here or elsewhere"}) {
		EXPECT_FALSE(settings.Prefs().UpdateCategory(1, Named("b", impossible)));
	}
	EXPECT_EQ(Titles(settings.Prefs()), "b ");
	EXPECT_EQ(settings.Prefs().GetCatPath(1).GetRaw(), settings.File("a"));
}

TEST(Categories, TheFirstOneHasTheGeneralDirectory)
{
	Settings settings;
	EXPECT_TRUE(settings.Prefs().UpdateCategory(0, Named("", settings.File("new"))));
	EXPECT_EQ(CPreferences::IncomingDir.GetRaw(), settings.File("new"));
	settings.Restart();
	EXPECT_EQ(CPreferences::IncomingDir.GetRaw(), settings.File("new"));
}

TEST(Categories, OneWithTheGeneralDirectoryFollowsIt)
{
	Settings settings;
	EXPECT_TRUE(settings.Prefs().UpdateCategory(0, Named("", settings.File("old"))));
	EXPECT_TRUE(settings.Prefs().CreateCategory(Named("Films", settings.File("old"))));
	EXPECT_TRUE(settings.Prefs().CreateCategory(Named("Songs", settings.File("songs"))));
	// A general directory that cannot be made must not drag Films along. Only the successful
	// change below does, and Songs, with a directory of its own, stays out of both.
	EXPECT_FALSE(settings.Prefs().UpdateCategory(0, Named("", "/dev/null/new")));
	EXPECT_EQ(settings.Prefs().GetCatPath(1).GetRaw(), settings.File("old"));
	EXPECT_TRUE(settings.Prefs().UpdateCategory(0, Named("", settings.File("new"))));
	settings.Restart();
	EXPECT_EQ(settings.Prefs().GetCatPath(1).GetRaw(), settings.File("new")) << "the old disk may be full";
	EXPECT_EQ(settings.Prefs().GetCatPath(2).GetRaw(), settings.File("songs"));
}

TEST(Categories, OneWithTheGeneralDirectoryLeavesADiskThatIsGoneWithIt)
{
	Settings settings;
	EXPECT_TRUE(settings.Prefs().UpdateCategory(0, Named("", settings.File("disk"))));
	EXPECT_TRUE(settings.Prefs().CreateCategory(Named("Films", settings.File("disk"))));
	CPreferences::StandIn(CPreferences::IncomingDir, CPath(settings.File("here")));
	EXPECT_TRUE(settings.Prefs().UpdateCategory(0, Named("", settings.File("here"))));
	EXPECT_EQ(settings.Prefs().GetCatPath(1).GetRaw(), settings.File("disk")) << "it may come back";
	EXPECT_TRUE(settings.Prefs().UpdateCategory(0, Named("", settings.File("new"))));
	EXPECT_EQ(settings.Prefs().GetCatPath(1).GetRaw(), settings.File("new"));
}

TEST(Categories, AnIndexFromOutsideChangesNothing)
{
	Settings settings;
	CPreferences& prefs = settings.Prefs();
	EXPECT_FALSE(prefs.UpdateCategory(200, Named("x", settings.File("x"))));
	prefs.RemoveCat(0);
	prefs.RemoveCat(200);
	EXPECT_EQ(prefs.GetCatCount(), 1);
	// An index out of range yields the very object of index 0, so the reference is valid.
	EXPECT_EQ(&prefs.GetCategory(200), &prefs.GetCategory(0));
}
