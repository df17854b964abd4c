/*
 * Opens files in a temporary directory through an object that gives up its handle when idle and
 * takes it again on the next access. The tests move the global clock by hand, call Release and
 * then look at the file both through the object and directly on the disk.
 */
#include <gtest/gtest.h>

#include "app/TickClock.h"
#include "daemon/runtime/FileAutoClose.h"
#include "libs/common/Exceptions.h"
#include "support/TempDir.h"

namespace {

CPath PathOf(const TempDir& dir, const std::string& name)
{
	return CPath(wxString::FromUTF8(dir.File(name)));
}

std::string Read(CFileAutoClose& file, uint64_t offset, std::size_t count)
{
	std::string bytes(count, '\0');
	file.ReadAt(bytes.data(), offset, count);
	return bytes;
}

} // namespace

TEST(FileAutoClose, ClosesWhenIdleAndOpensAgainOnUse)
{
	const TempDir dir;
	WriteWholeFile(dir.File("data"), "0123456789");
	CFileAutoClose file;
	CoreSeconds = 1000;
	ASSERT_TRUE(file.Open(PathOf(dir, "data"), CFile::ModeReadWrite));
	// The file was opened at 1000, so 1599 makes 599 idle seconds, which is too few, and 1600
	// makes 600, which is enough.
	CoreSeconds = 1599;
	EXPECT_FALSE(file.Release());
	CoreSeconds = 1600;
	EXPECT_TRUE(file.Release());

	EXPECT_TRUE(file.IsOpened());
	// The file shrinks while it is released. The length stays at the remembered 10 until the read
	// opens the file again and finds 8.
	std::filesystem::resize_file(dir.File("data"), 8);
	EXPECT_EQ(file.GetLength(), 10U);
	EXPECT_EQ(Read(file, 2, 3), "234");
	EXPECT_EQ(file.GetLength(), 8U);
	// The read has just used the file, so its idle time begins again at 1600.
	EXPECT_FALSE(file.Release());
	// 5 + 4 = 9 lies beyond the 8 bytes that are left.
	EXPECT_THROW(Read(file, 5, 4), CEOFException);
}

TEST(FileAutoClose, ANewFileKeepsItsContentAcrossAReopening)
{
	const TempDir dir;
	for (const bool create : {true, false}) {
		const CPath path = PathOf(dir, create ? "created" : "written");
		CFileAutoClose file;
		ASSERT_TRUE(create ? file.Create(path) : file.Open(path, CFile::ModeWrite));
		file.WriteAt("abc", 0, 3);
		// Passing true releases the file without any idle time. The write after it must open the
		// file without emptying it, or "a" and "c" would be lost.
		EXPECT_TRUE(file.Release(true));
		file.WriteAt("X", 1, 1);
		EXPECT_TRUE(file.Close());
		EXPECT_EQ(ReadWholeFile(path.GetRaw().utf8_string()), "aXc");
	}
}

TEST(FileAutoClose, AVanishedFileStaysReleased)
{
	const TempDir dir;
	WriteWholeFile(dir.File("data"), "0123456789");
	CFileAutoClose file;
	ASSERT_TRUE(file.Open(PathOf(dir, "data"), CFile::ModeRead));
	file.Release(true);
	std::filesystem::remove(dir.File("data"));
	// A reopening that fails throws, but the object still counts as opened until Close is called.
	EXPECT_THROW(Read(file, 0, 1), CIOFailureException);
	EXPECT_TRUE(file.IsOpened());
	EXPECT_TRUE(file.Close());
	EXPECT_FALSE(file.IsOpened());
}
