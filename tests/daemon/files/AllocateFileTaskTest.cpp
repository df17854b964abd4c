/*
 * Checks that a task giving a file its size reports 0 on success and an errno value otherwise. The
 * task runs synchronously on the test's thread, so its result can be taken right after Run.
 */
#include "daemon/files/AllocateFileTask.h"

#include <cerrno>

#include <gtest/gtest.h>

#include "TaskResult.h"
#include "support/FullDisk.h"
#include "support/TempDir.h"

namespace {

/// The error number that the task reports.
int Allocate(const std::string& file, uint64_t size, uint64_t reserve = 0)
{
	TaskResult<int> result;
	CAllocateFileTask task(CPath(wxString::FromUTF8(file)), size, reserve, result.Receiver());
	task.Run({});
	return result.Take().value();
}

} // namespace

TEST(AllocateFileTask, GivesTheFileItsFullSize)
{
	const TempDir dir;
	WriteWholeFile(dir.File("001.part"), "");
	EXPECT_EQ(Allocate(dir.File("001.part"), 3'000'000), 0);
	EXPECT_EQ(std::filesystem::file_size(dir.File("001.part")), 3'000'000U);
	EXPECT_EQ(Allocate("/nowhere/001.part", 0), 0);
}

TEST(AllocateFileTask, EveryFailureHasItsErrorNumber)
{
	const TempDir dir;
	EXPECT_EQ(Allocate(dir.File("001.part"), 1000), ENOENT);
	WriteWholeFile(dir.File("001.part"), "");
	// The reserve of 2^62 bytes is more than the disk has free, so even 1000 bytes are refused.
	EXPECT_EQ(Allocate(dir.File("001.part"), 1000, uint64_t{1} << 62), ENOSPC);
	const FullDisk full(100);
	EXPECT_EQ(Allocate(dir.File("001.part"), 1000), EFBIG);
}
