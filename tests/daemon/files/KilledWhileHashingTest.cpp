/*
 * Kills a process again and again while it hashes a shared folder, and checks that what it left on
 * the disk still loads. Daemon stands for one start of the program: it opens the tree store and
 * the list, skips the files that the list knows and hashes the rest. After eight rounds a last run
 * goes to the end, and a fresh start must then find each file and its tree.
 */
#include <random>

#include <gtest/gtest.h>

#include "TaskResult.h"
#include "daemon/files/AICHStore.h"
#include "daemon/files/HashingTask.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "support/CapturedLog.h"
#include "support/KillAfter.h"
#include "support/TempDir.h"

namespace {

constexpr int FILES = 1000;

/// What a daemon has after its start: the stored lists and a directory to share.
class Daemon {
public:
	Daemon(const TempDir& config, const TempDir& shared)
	    : m_shared(wxString::FromUTF8(shared.File(""))), m_store(wxString::FromUTF8(config.File(""))),
	      m_list(wxString::FromUTF8(config.File("")))
	{
		m_store.Open();
	}

	[[nodiscard]] CKnownFile* Find(int number) const
	{
		const CPath path = m_shared.JoinPaths(Name(number));
		return m_list.FindKnownFile(Name(number), static_cast<uint32_t>(path.GetModificationTime()),
		    static_cast<uint64_t>(path.GetFileSize()));
	}

	/// Hashes what isn't known, and saves now and then.
	void HashFiles(const std::function<void()>& onFile)
	{
		TaskResult<std::optional<HashedFile>> result;
		for (int i = 0; i < FILES; ++i) {
			// This lets a restart go on where the saved list ends; files hashed after the last
			// save are hashed again.
			if (Find(i) != nullptr) {
				continue;
			}
			CHashingTask task(
			    CHashingTask::Purpose::SharedFile, m_shared, Name(i), m_store, result.Receiver());
			task.Run({});
			// The first dereference takes the report and the second the hashed file in it, so a
			// failed hashing has no place here.
			m_list.AddKnownFile(std::make_unique<CKnownFile>(**result.Take()), true);
			// The file's number counts, not the files done in this run: saves follow numbers 0,
			// 50, 100 and so on.
			if (i % 50 == 0) {
				m_list.SaveAndWait();
			}
			onFile();
		}
		m_list.SaveAndWait();
	}

	[[nodiscard]] bool HasTreeOf(const CKnownFile& file)
	{
		return m_store.Contains(file.GetAICHHashSet().GetMasterHash());
	}

private:
	static CPath Name(int number) { return CPath(wxString::Format("%d", number)); }

	CPath m_shared;
	CAICHStore m_store;
	CKnownFileList m_list;
};

} // namespace

TEST(KilledWhileHashing, EveryRestartLoadsAndInTheEndEachFileIsThereOnce)
{
	const TempDir config;
	const TempDir shared;
	for (int i = 0; i < FILES; ++i) {
		WriteWholeFile(shared.File(std::to_string(i)), "file " + std::to_string(i));
	}
	std::mt19937 random;
	for (int round = 0; round < 8; ++round) {
		KillAfter(static_cast<unsigned>(1 + random() % 150),
		    [&](const std::function<void()>& onFile) { Daemon(config, shared).HashFiles(onFile); });
		// Created before the daemon, so that complaints made while it loads its lists are captured
		// too.
		const CapturedLog log;
		const Daemon restarted(config, shared);
		EXPECT_EQ(log.Lines(), std::vector<std::string>{});
	}
	Daemon(config, shared).HashFiles([] {});

	Daemon daemon(config, shared);
	for (int i = 0; i < FILES; ++i) {
		const CKnownFile* file = daemon.Find(i);
		ASSERT_NE(file, nullptr) << i;
		EXPECT_TRUE(daemon.HasTreeOf(*file)) << i;
	}
	// After the header byte comes the count, lowest byte first: E8 03 is 0x03E8, or 1000. A file
	// stored twice would make it larger.
	EXPECT_EQ(ReadWholeFile(config.File("known.met")).substr(0, 5), std::string("\x0F\xE8\x03\0\0", 5));
}
