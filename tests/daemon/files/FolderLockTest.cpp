/*
 * Lets three threads at once ask for the same new folder, 300 times over, and expects that
 * TakeDownloadFolder refuses none of them.
 */
#include "daemon/files/FolderLock.h"

#include <atomic>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "libs/common/Path.h"
#include "support/TempDir.h"

TEST(DownloadFolder, IsOursForAllWhoAskAtTheSameTime)
{
	constexpr unsigned FOLDERS = 300;
	const TempDir dir;
	std::atomic<unsigned> refused = 0;
	for (unsigned i = 0; i < FOLDERS; ++i) {
		const CPath folder(wxString::FromUTF8(dir.File(std::to_string(i))));
		ASSERT_TRUE(folder.MakeDir());
		std::atomic<bool> isAwake = false; // the disk
		// Declared after isAwake, so that the threads are joined before the flag they wait on is
		// gone.
		std::vector<std::jthread> askers;
		for (unsigned asker = 0; asker < 3; ++asker) {
			askers.emplace_back([&refused, &isAwake, folder] {
				isAwake.wait(false);
				refused += TakeDownloadFolder(folder) ? 0 : 1;
			});
		}
		isAwake = true;
		isAwake.notify_all();
	}
	EXPECT_EQ(refused, 0U);
}
