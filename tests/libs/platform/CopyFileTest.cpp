/*
 * Checks what CopyFile puts in place and what it leaves behind when it fails. Its last argument
 * allows it to replace a file, and an empty error code means success, so EXPECT_FALSE expects a
 * copy.
 */
#include <filesystem>

#include <gtest/gtest.h>

#include "libs/platform/CopyFile.h"
#include "support/TempDir.h"

namespace {

std::ptrdiff_t CountFiles(const TempDir& dir)
{
	const std::filesystem::directory_iterator files(dir.Path());
	return std::distance(begin(files), end(files));
}

} // namespace

TEST(CopyFile, TheCopyHasContentAndRightsAndLeavesNothingBeside)
{
	const TempDir dir;
	const std::string content(600'000, 'x');
	// Usual Linux file systems allow 255 bytes in a name, so a temporary file can't be named by
	// adding to this one.
	const std::string longName(255, 'n');
	WriteWholeFile(dir.File("secret"), content);
	std::filesystem::permissions(dir.File("secret"), std::filesystem::perms::owner_read);

	EXPECT_FALSE(platform::CopyFile(dir.File("secret"), dir.File(longName), false));
	EXPECT_EQ(ReadWholeFile(dir.File(longName)), content);
	EXPECT_EQ(std::filesystem::status(dir.File(longName)).permissions(), std::filesystem::perms::owner_read);

	WriteWholeFile(dir.File("old"), "old");
	EXPECT_EQ(platform::CopyFile(dir.File("secret"), dir.File("old"), false), std::errc::file_exists);
	EXPECT_EQ(ReadWholeFile(dir.File("old")), "old");
	EXPECT_FALSE(platform::CopyFile(dir.File("secret"), dir.File("old"), true));
	EXPECT_EQ(ReadWholeFile(dir.File("old")), content);

	EXPECT_EQ(
	    platform::CopyFile(dir.File("missing"), dir.File("new"), true), std::errc::no_such_file_or_directory);
	// The source and the two copies; the failed attempts have added nothing.
	EXPECT_EQ(CountFiles(dir), 3);
}

TEST(CopyFile, ACopyThatBreaksOffLeavesTheOldFile)
{
	const TempDir dir;
	WriteWholeFile(dir.File("old"), "old");
	// This file can be opened, but reading at its start fails, as no memory is mapped at address
	// 0. The copy thus breaks off after it has begun.
	EXPECT_EQ(platform::CopyFile("/proc/self/mem", dir.File("old"), true), std::errc::io_error);
	EXPECT_EQ(ReadWholeFile(dir.File("old")), "old");
	EXPECT_EQ(CountFiles(dir), 1);
}
