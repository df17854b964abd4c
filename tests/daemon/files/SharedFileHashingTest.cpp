#include "daemon/files/SharedFileHashing.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "daemon/files/AICHStore.h"
#include "daemon/files/FoundFile.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/PartsHasher.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "support/CapturedLog.h"
#include "support/EventLoop.h"
#include "support/TempDir.h"

using namespace std::chrono_literals;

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
		HashSharedFile(directory, {.name = CPath(name), .origin = {}}, known, store, [](CKnownFile&) {});
	}
	const auto isStored = [&](const char* name) {
		const auto modified = static_cast<uint32_t>(directory.JoinPaths(CPath(name)).GetModificationTime());
		const CKnownFileList stored(wxString::FromUTF8(config.File("")));
		return stored.FindKnownFile(CPath(name), modified, 4) != nullptr;
	};
	EXPECT_TRUE(loop.RunUntil([&] { return isStored("film") && isStored("song"); }));
	CThreadScheduler::Terminate();
}

TEST(SharedFileHashing, SmallFilesDoNotWaitForLargeOnes)
{
	const TempDir config;
	const TempDir shared;
	const CPath directory(wxString::FromUTF8(shared.File("")));
	const CapturedLog log;
	EventLoop loop;
	CAICHStore store(wxString::FromUTF8(config.File("")));
	CKnownFileList known(wxString::FromUTF8(config.File("")), std::chrono::milliseconds(1));
	CThreadScheduler::Start();
	std::vector<wxString> hashed;
	const auto add = [&](const std::string& name, uint64_t size, std::chrono::hours age) {
		WriteWholeFile(shared.File(name), name);
		std::filesystem::last_write_time(
		    shared.File(name), std::filesystem::file_time_type::clock::now() - age);
		HashSharedFile(directory, {.name = CPath(name), .size = size, .origin = {}}, known, store,
		    [&](const CKnownFile& file) { hashed.push_back(file.GetFileName().GetPrintable()); });
	};
	const unsigned threads = CPartsHasher::SensibleThreads();
	// The first ones are new, so each keeps its thread for a second.
	for (unsigned i = 0; i < 4 * threads; ++i) {
		add("film " + std::to_string(i), 700'000'000, 1h * (i / threads));
	}
	add("song", 5'000'000, 1h);
	ASSERT_TRUE(loop.RunUntil([&] { return hashed.size() == 4 * threads + 1; }));
	EXPECT_LT(std::ranges::find(hashed, "song") - hashed.begin(), 2 * threads);
	CThreadScheduler::Terminate();
}
