#include "daemon/files/PrivateLink.h"

#include <filesystem>

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/prctl.h>
#include <unistd.h>

#include "data/CFile.h"
#include "libs/common/Path.h"
#include "support/OtherUser.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;

TEST(PrivateLink, NobodyElseCanHaveUsShareWhatHeMayNotRead)
{
	const TempDir home;
	const TempDir common;
	fs::permissions(common.Path(), fs::perms::all);
	fs::create_directory(home.File("Letters"));
	WriteWholeFile(home.File("Letters/dear"), "dear");
	WriteWholeFile(common.File("film"), "for all");
	fs::create_symlink(home.File("Letters/dear"), common.File("own"));
	{
		const OtherUser other;
		if (!OtherUser::IsHere()) {
			GTEST_SKIP() << "only root can be somebody else";
		}
		fs::create_symlink("film", common.File("film of the week"));
		fs::create_symlink(home.File("Letters/dear"), common.File("song"));
		fs::create_symlink(home.Path(), common.File("music"));
	}
	const auto isPrivate = [&](const char* name) {
		return IsPrivateLink(CPath(wxString::FromUTF8(common.File(name))));
	};
	EXPECT_TRUE(isPrivate("song"));
	EXPECT_TRUE(isPrivate("music/Letters"));
	EXPECT_TRUE(isPrivate("music/Letters/dear"));
	EXPECT_FALSE(isPrivate("film of the week"));
	EXPECT_FALSE(isPrivate("own"));

	fs::create_symlink(common.File("music"), home.File("Music")); // a folder when we made the link
	EXPECT_TRUE(IsPrivateLink(CPath(wxString::FromUTF8(home.File("Music/Letters/dear")))));
}

TEST(PrivateLink, WhatWasOpenedIsJudgedThoughAnotherFileHasTakenItsPlace)
{
	const TempDir dir;
	WriteWholeFile(dir.File("dear"), "dear");
	WriteWholeFile(dir.File("film"), "film");
	fs::create_symlink("dear", dir.File("link"));
	const CPath path(wxString::FromUTF8(dir.File("link")));
	const CFile opened(path);
	EXPECT_FALSE(IsPrivateLink(path, opened.GetFD()));
	fs::rename(dir.File("film"), dir.File("link"));
	EXPECT_TRUE(IsPrivateLink(path, opened.GetFD()));
}

TEST(PrivateLink, InASandboxTheLinksOfRootStillLeadToTheUsersFiles)
{
	const TempDir disk;
	fs::permissions(disk.Path(), fs::perms(0755));
	fs::create_symlink(".", disk.File("home"));
	fs::create_directory(disk.File("ann"));
	{
		const OtherUser ann;
		if (!OtherUser::IsHere()) {
			GTEST_SKIP() << "only root can make a link of root's";
		}
	}
	const uid_t user = 1234;
	ASSERT_EQ(chown(disk.File("ann").c_str(), user, user), 0);
	fs::permissions(disk.File("ann"), fs::perms::owner_all);
	const auto lookInSandbox = [&] {
		if (setresuid(user, user, user) != 0 || prctl(PR_SET_DUMPABLE, 1) != 0 ||
		    unshare(CLONE_NEWUSER) != 0) {
			_exit(0); // many systems let nobody make a sandbox
		}
		WriteWholeFile("/proc/self/uid_map", "1234 1234 1");
		const CPath path(wxString::FromUTF8(disk.File("home/ann")));
		_exit(geteuid() == user && path.DirExists() && !IsPrivateLink(path) ? 0 : 1);
	};
	EXPECT_EXIT(lookInSandbox(), testing::ExitedWithCode(0), "");
}
