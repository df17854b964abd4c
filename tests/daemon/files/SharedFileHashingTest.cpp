#include "daemon/files/SharedFileHashing.h"

#include <gtest/gtest.h>

#include "daemon/files/AICHStore.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/TempDir.h"

TEST(SharedFileHashing, FilesAreKnownAndStoredAfterTheLastOne)
{
	const TempDir config;
	const TempDir shared;
	const CPath directory(wxString::FromUTF8(shared.File("")));
	const CapturedLog log;
	EventLoop loop;
	CAICHStore store(wxString::FromUTF8(config.File("")));
	CKnownFileList known(wxString::FromUTF8(config.File("")), std::chrono::milliseconds(1));
	CThreadScheduler::Start();
	for (const char* name : {"film", "song", "empty"}) {
		WriteWholeFile(shared.File(name), name == std::string("empty") ? "" : name);
		HashSharedFile(directory, CPath(name), known, store, [](CKnownFile&) {});
	}
	const auto isStored = [&](const char* name) {
		const auto modified = static_cast<uint32_t>(directory.JoinPaths(CPath(name)).GetModificationTime());
		const CKnownFileList stored(wxString::FromUTF8(config.File("")));
		return stored.FindKnownFile(CPath(name), modified, 4) != nullptr;
	};
	EXPECT_TRUE(loop.RunUntil([&] { return isStored("film") && isStored("song"); }));
	CThreadScheduler::Terminate();
}
