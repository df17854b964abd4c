/*
 * Checks when a target folder may be created. One missing folder is made, but not a chain of them,
 * and nothing is created at a mount point whose disk is away.
 */
#include "daemon/files/Disks.h"

#include <filesystem>
#include <optional>

#include <gtest/gtest.h>

#include "support/SmallDisk.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;

TEST(Disks, AFolderIsMadeAnewWhereTheOneAboveExists)
{
	const TempDir dir;
	const CDisks disks(wxString::FromUTF8(dir.File("")));
	const auto prepare = [&](const char* folder) {
		return disks.Prepare(CPath(wxString::FromUTF8(dir.File(folder))));
	};
	EXPECT_EQ(prepare("films"), std::error_code());
	EXPECT_TRUE(fs::is_directory(dir.File("films")));
	EXPECT_EQ(prepare("films"), std::error_code());
	EXPECT_EQ(prepare("gone/films"), std::errc::no_such_file_or_directory);
}

TEST(Disks, NothingGoesIntoThePlaceOfOneThatIsAway)
{
	const TempDir dir;
	const TempDir place;
	const CDisks disks(wxString::FromUTF8(dir.File("")));
	const CPath mounted(wxString::FromUTF8(place.Path().string()));
	const CPath folder = mounted.JoinPaths(CPath("films"));
	std::optional<SmallDisk> disk(std::in_place, place.Path(), 1'000'000);
	if (!disk->IsMounted()) {
		GTEST_SKIP() << "this user may not mount a disk";
	}
	// This call has to come while the disk is there, for it is how the list learns that the folder
	// lies on a disk of its own.
	EXPECT_EQ(disks.Prepare(folder), std::error_code());
	disk.reset();
	EXPECT_EQ(disks.Prepare(folder), std::errc::no_such_device);
	EXPECT_EQ(disks.Prepare(mounted), std::errc::no_such_device);
	EXPECT_TRUE(fs::is_empty(place.Path()));

	// With something in the place itself, the plain folder is accepted as the new target.
	WriteWholeFile(place.File("film"), "the user's choice");
	EXPECT_EQ(disks.Prepare(folder), std::error_code());
}
