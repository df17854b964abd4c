#include <gtest/gtest.h>

#include "daemon/transfers/uploads/PublishKeywordList.h"
#include "daemon/transfers/uploads/SharingDaemon.h"
#include "support/CapturedLog.h"

namespace fs = std::filesystem;

namespace {

/// The names of all shared files, in the order of the alphabet.
std::string Names(const SharingDaemon& daemon)
{
	std::set<std::string> names;
	for (const CKnownFile* file : daemon.peer.transfers.sharedfiles->CopyFileList()) {
		names.insert(file->GetFileName().GetNative());
	}
	std::string text;
	for (const std::string& name : names) {
		text += name + " ";
	}
	return text;
}

} // namespace

TEST(SharedFileList, FollowsWhatLiesOnTheDisk)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	const auto shares = [&](const std::string& names) {
		files.Reload();
		return daemon.i2p.loop.RunUntil([&] { return Names(daemon) == names; });
	};
	const fs::path song = daemon.Write("song", "la");
	const fs::path film = daemon.Write("film", "frames");
	daemon.Write("empty", "");
	daemon.Write("odd\xFF"
	             "name",
	    "odd");
	fs::create_symlink(daemon.settings.File("gone"), daemon.settings.File("Shared/broken"));
	EXPECT_TRUE(shares("film odd\xFF"
	                   "name song "));

	daemon.Write("song", "la la");
	rename(film, film.string() + "2");
	remove(fs::path(daemon.settings.File("Shared/odd\xFF"
	                                     "name")));
	EXPECT_TRUE(shares("film2 song "));
	EXPECT_EQ(daemon.Find("song")->GetFileSize(), 5U);
	EXPECT_EQ(daemon.peer.node.statistics.GetSharedFileCount(), 2U);
}

TEST(SharedFileList, NoticesOtherDirectoriesAndRefusesThoseOfTheProgram)
{
	SharingDaemon daemon;
	daemon.Share("song", "la");
	const CapturedLog log;
	const std::string config = daemon.peer.File("");
	daemon.settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(config))});
	daemon.peer.transfers.sharedfiles->Process(daemon.peer.transfers.Now());
	EXPECT_TRUE(daemon.i2p.loop.RunUntil([&] { return Names(daemon).empty(); }));
	EXPECT_TRUE(log.Contains("ERROR: Attempted to share " + config));
}

TEST(SharedFileList, RenamesAFileWithinItsDirectory)
{
	SharingDaemon daemon;
	CSharedFileList& files = *daemon.peer.transfers.sharedfiles;
	CKnownFile& file = daemon.Share("song", "la");
	daemon.Write("film", "frames");
	for (const char* name : {"", ".", "..", "../song", "a/b", "a\nb", "film"}) {
		EXPECT_FALSE(files.RenameFile(file, CPath(name))) << name;
	}
	EXPECT_TRUE(files.RenameFile(file, CPath("tune")));
	EXPECT_EQ(ReadWholeFile(daemon.settings.File("Shared/tune")), "la");
	EXPECT_TRUE(daemon.peer.transfers.knownfiles->SaveAndWait());
	const CKnownFileList stored(wxString::FromUTF8(daemon.peer.File("")));
	EXPECT_EQ(stored.FindKnownFileByID(file.GetFileHash())->GetFileName().GetRaw(), "tune");
}

TEST(PublishKeywordList, TakesTurnsAndForgetsWordsWithoutFiles)
{
	CPublishKeywordList list;
	EXPECT_EQ(list.GetNextKeyword(), nullptr);
	for (const char* word : {"one", "two", "three"}) {
		list.AddKeyword(word, HashOf(1));
		list.AddKeyword(word, HashOf(2));
	}
	EXPECT_EQ(list.GetNextKeyword()->GetKeyword(), "one");
	list.RemoveKeyword("two", HashOf(1));
	list.RemoveKeyword("two", HashOf(2)); // whose turn it was
	EXPECT_EQ(list.GetNextKeyword()->GetKeyword(), "three");
	CPublishKeyword& first = *list.GetNextKeyword();
	EXPECT_EQ(first.GetKeyword(), "one");
	first.RotateReferences(HashOf(2));
	EXPECT_EQ(first.GetFiles(), (std::vector{HashOf(2), HashOf(1)}));
}
