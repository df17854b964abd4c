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

namespace {

class SharedFileHashing : public testing::Test {
protected:
	SharedFileHashing() { CThreadScheduler::Start(); }
	~SharedFileHashing() override { CThreadScheduler::Terminate(); }

	void Hash(const std::string& name, uint64_t size)
	{
		HashSharedFile(m_directory, {.name = CPath(name), .size = size, .origin = {}}, m_known, m_store,
		    [this](const CKnownFile& file) { m_hashed.push_back(file.GetFileName().GetPrintable()); });
	}

	const TempDir m_config;
	const TempDir m_shared;
	const CPath m_directory{wxString::FromUTF8(m_shared.File(""))};
	const CapturedLog m_log;
	EventLoop m_loop;
	std::vector<wxString> m_hashed;
	CAICHStore m_store{wxString::FromUTF8(m_config.File(""))};
	CKnownFileList m_known{wxString::FromUTF8(m_config.File("")), std::chrono::milliseconds(1)};
};

} // namespace

TEST_F(SharedFileHashing, FilesAreKnownAndStoredAfterTheLastOne)
{
	for (const std::string name : {"film", "song", "empty"}) {
		const std::string content = name == "empty" ? "" : name;
		WriteWholeFile(m_shared.File(name), content);
		Hash(name, content.size());
	}
	const auto isStored = [&](const char* name) {
		const auto modified = static_cast<uint32_t>(m_directory.JoinPaths(CPath(name)).GetModificationTime());
		const CKnownFileList stored(wxString::FromUTF8(m_config.File("")));
		return stored.FindKnownFile(CPath(name), modified, 4) != nullptr;
	};
	EXPECT_TRUE(m_loop.RunUntil([&] { return isStored("film") && isStored("song"); }));
}

TEST_F(SharedFileHashing, SmallFilesDoNotWaitForLargeOnes)
{
	const auto add = [&](const std::string& name, uint64_t size, std::chrono::hours age) {
		WriteWholeFile(m_shared.File(name), name);
		std::filesystem::last_write_time(
		    m_shared.File(name), std::filesystem::file_time_type::clock::now() - age);
		Hash(name, size);
	};
	const unsigned threads = CPartsHasher::SensibleThreads();
	// The first ones are new, so each keeps its thread for a second.
	for (unsigned i = 0; i < 4 * threads; ++i) {
		add("film " + std::to_string(i), 700'000'000, 1h * (i / threads));
	}
	add("song", 5'000'000, 1h);
	ASSERT_TRUE(m_loop.RunUntil([&] { return m_hashed.size() == 4 * threads + 1; }));
	EXPECT_LT(std::ranges::find(m_hashed, "song") - m_hashed.begin(), 2 * threads);
}
