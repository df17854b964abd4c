#include "daemon/files/PrivateLink.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "libs/common/Path.h"
#include "support/OtherUser.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;

TEST(PrivateLink, NobodyElseCanHaveUsShareOurFiles)
{
	const TempDir common;
	fs::permissions(common.Path(), fs::perms::all);
	WriteWholeFile(common.File("letter"), "dear");
	fs::create_symlink("letter", common.File("own"));
	{
		const OtherUser other;
		if (!OtherUser::IsHere()) {
			GTEST_SKIP() << "only root can be somebody else";
		}
		WriteWholeFile(common.File("song"), "la");
		fs::create_symlink("song", common.File("music"));
		fs::create_symlink("letter", common.File("film"));
	}
	const auto isPrivate = [&](const char* name) {
		return IsPrivateLink(CPath(wxString::FromUTF8(common.File(name))));
	};
	EXPECT_TRUE(isPrivate("film"));
	EXPECT_FALSE(isPrivate("music"));
	EXPECT_FALSE(isPrivate("own"));
}
