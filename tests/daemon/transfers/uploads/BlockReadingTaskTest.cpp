/*
 * Checks the task that reads blocks of shared files on scheduler threads: that compressing one
 * block doesn't slow down the next, and that a symbolic link gives nothing away. Results come back
 * through a callback while the event loop runs. The scheduler is terminated before the results are
 * examined, so no task still uses the variables of a test.
 */
#include "daemon/transfers/uploads/BlockReadingTask.h"

#include <filesystem>
#include <latch>

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include "daemon/runtime/ThreadScheduler.h"
#include "support/EventLoop.h"
#include "support/TempDir.h"

namespace {

/// All on one thread, when the next one is there in time.
class ObservedTask : public CBlockReadingTask {
public:
	// Both ends of the range count, so 0 to 9999 are 10,000 bytes, the whole file of the test.
	ObservedTask(
	    const wxString& reader, const CPath& file, const OnEnd& onEnd, std::latch& start, int& niceness)
	    : CBlockReadingTask(reader, {.path = file, .version = {}}, {.start = 0, .end = 9999}, true, onEnd),
	      m_start(start), m_niceness(niceness)
	{
	}
	// One at a time, so the second task can inherit the thread, and with it any priority that the
	// first has left behind.
	[[nodiscard]] unsigned GetMaxAtOnce() const override { return 1; }

private:
	void Entry() override
	{
		// Held until both tasks are queued; otherwise the first could be done, and its thread
		// gone, before the second is there.
		m_start.wait();
		// On Linux each thread has its own nice value, found by its thread id. It is taken before
		// the block is read, so it shows the state that the previous task left.
		m_niceness = getpriority(PRIO_PROCESS, static_cast<id_t>(gettid()));
		CBlockReadingTask::Entry();
	}

	std::latch& m_start;
	int& m_niceness;
};

} // namespace

TEST(BlockReadingTask, ReadsAtFullPriorityAfterABlockThatWasCompressed)
{
	const TempDir dir;
	WriteWholeFile(dir.File("a.txt"), std::string(10'000, 'a'));
	EventLoop loop;
	std::vector<std::shared_ptr<const ReadBlock>> blocks;
	const auto onEnd = [&](std::shared_ptr<const ReadBlock> block) { blocks.push_back(std::move(block)); };
	std::latch start(1);
	std::array<int, 2> niceness{-1, -1};
	CThreadScheduler::Start();
	for (int& value : niceness) {
		// The distance to the start of the array gives the readers the names 0 and 1.
		CThreadScheduler::AddTask(std::make_unique<ObservedTask>(wxString() << (&value - niceness.data()),
		    CPath(wxString::FromUTF8(dir.File("a.txt"))), onEnd, start, value));
	}
	start.count_down();
	EXPECT_TRUE(loop.RunUntil([&] { return blocks.size() == niceness.size(); }));
	CThreadScheduler::Terminate();
	for (const auto& block : blocks) {
		EXPECT_EQ(block->bytes.size(), 10'000U);
		// Ten thousand equal letters shrink to under 100 bytes, which proves that compression
		// really took place.
		EXPECT_TRUE(!block->packed.empty() && block->packed.size() < 100);
	}
	EXPECT_EQ(niceness[1], niceness[0]);
}

// A file may be exchanged for a link after it was shared. Since the link leads to a file with the
// expected date and size, the version check can't notice it, and the task has to refuse the link
// itself.
TEST(BlockReadingTask, GivesNobodyWhatALinkInThePlaceOfTheFileLeadsTo)
{
	const TempDir dir;
	std::filesystem::create_directories(dir.Path() / ".keys");
	std::filesystem::create_directories(dir.Path() / "shared");
	WriteWholeFile(dir.File(".keys/key"), "secret");
	// A relative target is resolved from the directory of the link, hence the step up.
	std::filesystem::create_symlink("../.keys/key", dir.File("shared/a.txt")); // of the same size and date
	const CPath path(wxString::FromUTF8(dir.File("shared/a.txt")));
	const FileOnDisk::Version version{.date = static_cast<uint32_t>(path.GetModificationTime()), .size = 6};
	EventLoop loop;
	std::shared_ptr<const ReadBlock> read;
	CThreadScheduler::Start();
	CThreadScheduler::AddTask(
	    std::make_unique<CBlockReadingTask>("", FileOnDisk{.path = path, .version = version},
	        ByteRange{.start = 0, .end = 5}, false, [&](auto block) { read = block; }));
	EXPECT_TRUE(loop.RunUntil([&] { return read != nullptr; }));
	CThreadScheduler::Terminate();
	EXPECT_EQ(read->result, ReadBlock::Result::Missing);
	EXPECT_TRUE(read->bytes.empty());
}
