/*
 * Checks how the files of a new download come into being and what is left when they can't. Create
 * describes a film of two parts in which every byte is missing and hands it to CreatePartFiles.
 * The numbers and disks last as long as the test, so a second call goes on after the first.
 * Refusals are judged by their error and by what lies in the folder afterwards.
 */
#include "daemon/files/NewPartFiles.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "daemon/files/Disks.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "data/PartSize.h"
#include "libs/platform/FolderLock.h"
#include "support/FullDisk.h"
#include "support/TempDir.h"

namespace fs = std::filesystem;

namespace {

struct NewDownload : testing::Test {
	/// The error; none when the files are there.
	std::error_code Create(const std::string& folder)
	{
		PartMet met;
		met.name = "film";
		met.fileHash[0] = 1;
		met.size = 2 * PARTSIZE;
		met.gaps = {{0, met.size - 1}};
		files = CreatePartFiles(CPath(wxString::FromUTF8(dir.File(folder))), met, true, numbers, disks);
		return files.error;
	}

	TempDir dir;
	TempDir config;
	CPartMetNumbers numbers;
	CDisks disks{wxString::FromUTF8(config.File(""))};
	NewPartFiles files;
};

} // namespace

TEST_F(NewDownload, HasARecordFromTheBeginning)
{
	EXPECT_EQ(Create("Temp"), std::error_code()) << "somebody has removed the folder";
	EXPECT_EQ(files.metFile.GetNative(), dir.File("Temp/001.part.met"));
	EXPECT_EQ(fs::file_size(dir.File("Temp/001.part")), 2 * PARTSIZE);
	EXPECT_EQ(LoadPartMet(files.metFile).value().name, "film");
	EXPECT_EQ(Create("Temp"), std::error_code());
	EXPECT_EQ(files.metFile.GetNative(), dir.File("Temp/002.part.met"));
}

TEST_F(NewDownload, LeavesNothingWhereItIsRefused)
{
	// Only the last folder of a path is made: with "stick" missing too, nothing is.
	EXPECT_EQ(Create("stick/Temp"), std::errc::no_such_file_or_directory) << "the stick isn't there";
	EXPECT_TRUE(fs::is_empty(dir.Path()));
	// One part would fit, but the film has two. The folder stays, without a half-made file in it.
	const FullDisk full(PARTSIZE);
	EXPECT_EQ(Create("Temp"), std::errc::file_too_large);
	EXPECT_TRUE(fs::is_empty(dir.File("Temp")));
}

TEST_F(NewDownload, LeavesTheFolderOfAnotherDaemonAlone)
{
	fs::create_directory(dir.File("Temp"));
	platform::FolderLock other;
	// TryLock returns an error, so false means that the lock is held.
	ASSERT_FALSE(other.TryLock(platform::FolderLock::IdentityOf(dir.File("Temp"))));
	EXPECT_EQ(Create("Temp"), std::errc::device_or_resource_busy);
	EXPECT_TRUE(fs::is_empty(dir.File("Temp")));
}
