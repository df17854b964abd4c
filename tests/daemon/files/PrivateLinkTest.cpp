#include "daemon/files/PrivateLink.h"

#include <csignal>
#include <filesystem>
#include <string>

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>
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
	const auto isPrivateInSandbox = [&](const std::string& users) {
		const pid_t inside = fork();
		if (inside == 0) {
			if (setresuid(user, user, user) != 0 || unshare(CLONE_NEWUSER) != 0 || raise(SIGSTOP) != 0 ||
			    geteuid() != user) {
				_exit(0); // many systems let nobody make a sandbox, or not one with users
			}
			const CPath path(wxString::FromUTF8(disk.File("home/ann")));
			_exit(path.DirExists() && !IsPrivateLink(path) ? 0 : 1);
		}
		int status = 0; // it stops until we have named its users
		if (waitpid(inside, &status, WUNTRACED) == inside && WIFSTOPPED(status)) {
			WriteWholeFile("/proc/" + std::to_string(inside) + "/uid_map", users);
			kill(inside, SIGCONT);
			waitpid(inside, &status, 0);
		}
		return status != 0;
	};
	EXPECT_FALSE(isPrivateInSandbox("1234 1234 1"));

	const uid_t rootInside = 5000;
	ASSERT_EQ(lchown(disk.File("home").c_str(), rootInside, rootInside), 0);
	EXPECT_FALSE(isPrivateInSandbox("0 5000 1\n1234 1234 1\n"));
}
