/*
 * Times the work on files: loading and saving the list of known files, hashing, choosing blocks to
 * request, and the store of hash trees. Inputs are prepared in temporary directories before the
 * loops, so the passes measure the operation itself. The full store is built once, on first use,
 * and shared by the two benchmarks that load from it and open it. Where threads do the work, wall
 * time is measured instead of the processor time of the calling thread.
 */
#include <algorithm>
#include <filesystem>
#include <latch>
#include <memory>
#include <thread>

#include <benchmark/benchmark.h>
#include <wx/init.h>

#include "KnownMet.h"
#include "daemon/files/AICHStore.h"
#include "daemon/files/HashTrees.h"
#include "daemon/files/HashedFile.h"
#include "daemon/files/HashingTask.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/PartsHasher.h"
#include "daemon/files/RequestedBlocks.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "data/CFile.h"
#include "libs/common/Format.h"
#include "support/EventLoop.h"
#include "support/TempDir.h"

namespace {

constexpr uint32_t FILES = 100'000;

/// A directory whose known.met has 100,000 records.
class KnownMet {
public:
	KnownMet() { WriteKnownMet(Dir(), FILES); }

	[[nodiscard]] wxString Dir() const { return wxString::FromUTF8(m_dir.File("")); }

private:
	// Initialised before the constructor's body writes the records, and kept until the directory
	// is gone.
	const wxInitializer m_toolkit;
	TempDir m_dir;
};

void LoadKnownFiles(benchmark::State& state)
{
	const KnownMet met;
	for (auto _ : state) {
		benchmark::DoNotOptimize(CKnownFileList(met.Dir()));
	}
}
BENCHMARK(LoadKnownFiles)->Unit(benchmark::kMillisecond);

/// The time is that of the longest pause between two events of the main loop.
void SaveKnownFiles(benchmark::State& state)
{
	using Clock = std::chrono::steady_clock;
	const KnownMet met;
	EventLoop loop;
	CKnownFileList list(met.Dir(), std::chrono::milliseconds(0));
	const std::filesystem::path file((met.Dir() + "known.met").utf8_string());
	for (auto _ : state) {
		// Without the old file, its existence later proves that this pass has saved.
		std::filesystem::remove(file);
		list.Save();
		Clock::duration longest{0};
		Clock::time_point last = Clock::now();
		const bool isSaved = loop.RunUntil([&] {
			const Clock::time_point now = Clock::now();
			// The loop calls this condition again and again, and the largest distance between two
			// calls is kept. Calls at 0, 3, 40 and 42 ms give 37 ms, the time in which the main
			// loop could serve nobody.
			longest = std::max(longest, now - std::exchange(last, now));
			return std::filesystem::exists(file);
		});
		if (!isSaved) {
			state.SkipWithError("not saved");
		}
		state.SetIterationTime(std::chrono::duration<double>(longest).count());
	}
}
BENCHMARK(SaveKnownFiles)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10);

/// Tells when it was hashed.
class Photo : public CHashingTask {
public:
	// The result callback does nothing, since the benchmark needs to know just that a task has
	// ended, not what it found.
	Photo(const CPath& directory, const CPath& name, CAICHStore& store, std::latch& done)
	    : CHashingTask(Purpose::SharedFile, directory, name, store, [](const auto&) {}), m_done(done)
	{
	}

protected:
	void OnExit() override { m_done.count_down(); }

private:
	// Not owned: the latch has to outlive the task.
	std::latch& m_done;
};

/// The parts of a file that lies in the page cache, hashed by so many threads.
void HashFile(benchmark::State& state)
{
	// A whole number of parts, so SIZE / PARTSIZE gives exactly the 50 hashes needed, with no
	// rest.
	constexpr uint64_t SIZE = 50 * PARTSIZE;
	const TempDir dir;
	WriteWholeFile(dir.File("file"), std::string(SIZE, 'x'));
	for (auto _ : state) {
		CFile file;
		file.Open(CPath(wxString::FromUTF8(dir.File("file"))));
		// Tree and hashes are new in each pass, so no pass starts with results of the one before.
		CAICHHashTree tree(SIZE);
		std::vector<CMD4Hash> hashes(SIZE / PARTSIZE);
		const auto threads = static_cast<unsigned>(state.range(0));
		// The callback never asks to stop, so a false result is an error here.
		if (!CPartsHasher(file, SIZE, &tree, hashes).Run([] { return false; }, threads)) {
			state.SkipWithError("stopped");
		}
	}
	state.SetBytesProcessed(static_cast<int64_t>(SIZE) * state.iterations());
}
BENCHMARK(HashFile)->Arg(1)->Arg(std::thread::hardware_concurrency() / 2)->UseRealTime();

/// A folder of photos in the page cache, hashed file by file or by the scheduler.
void HashSmallFiles(benchmark::State& state)
{
	constexpr int PHOTOS = 500;
	constexpr std::size_t SIZE = 2'000'000;
	const wxInitializer toolkit;
	const TempDir dir;
	const CPath path(wxString::FromUTF8(dir.File("")));
	for (int i = 0; i < PHOTOS; ++i) {
		const std::string photo = dir.File(std::to_string(i));
		WriteWholeFile(photo, std::string(SIZE, static_cast<char>(i)));
		last_write_time(std::filesystem::path(photo), // a new one would have to wait
		    std::filesystem::file_time_type::clock::now() - std::chrono::minutes(1));
	}
	for (auto _ : state) {
		// A new store in each pass, or the later ones would find the hash sets of the first
		// already there.
		const TempDir storeDir;
		CAICHStore store(wxString::FromUTF8(storeDir.File("")));
		std::latch photos(PHOTOS);
		CThreadScheduler::Start();
		for (int i = 0; i < PHOTOS; ++i) {
			auto task = std::make_unique<Photo>(path, CPath(std::to_string(i)), store, photos);
			// The argument selects the way and is not handed on as a number of threads: 1 hashes
			// in this thread, another value leaves the tasks to the scheduler.
			if (state.range(0) == 1) {
				task->Run({});
			} else {
				CThreadScheduler::AddTask(std::move(task));
			}
		}
		// Both ways wait here, so each task has to reach OnExit or this never returns. The
		// scheduler ends before the latch is destroyed.
		photos.wait();
		CThreadScheduler::Terminate();
	}
	state.SetBytesProcessed(int64_t{PHOTOS * SIZE} * state.iterations());
}
BENCHMARK(HashSmallFiles)->Arg(1)->Arg(CPartsHasher::SensibleThreads())->UseRealTime();

/// What a source is asked for next, in the largest file with a gap in every part.
void ChooseBlocks(benchmark::State& state)
{
	CGapList missing;
	missing.Init(MAX_FILE_SIZE, false);
	const auto parts = static_cast<unsigned>(CountParts(MAX_FILE_SIZE));
	for (unsigned part = 0; part < parts; ++part) {
		// Bytes 1,000 to 5,000,000 of each part are missing.
		missing.AddGap(part * PARTSIZE + 1000, part * PARTSIZE + 5'000'000);
	}
	CRequestedBlocks requested;
	unsigned part = 0;
	for (auto _ : state) {
		// Steps of seven parts, 0, 7, 14 and so on, wrapped at the last part, so that successive
		// requests do not fall into the same part.
		const auto block = requested.FindFreeBlockInPart(missing, part++ * 7 % parts);
		// Nothing comes back when the part has no free block. Found blocks stay requested, so the
		// search gets more to skip as the passes go on.
		if (block) {
			requested.Add(*block);
		}
	}
}
BENCHMARK(ChooseBlocks);

/// A tree of five blocks.
CAICHHashTree TreeOf(uint32_t number)
{
	// Each number gives another data size. Five blocks result as long as the number is smaller
	// than a block.
	return MakeTree(4 * ZQBLOCKSIZE + 1 + number);
}

/// A directory whose known2_64.met has 100,000 records.
const wxString& FullStore()
{
	static const TempDir dir;
	// Filled on the first call and reused later. The store that fills it is destroyed before the
	// path is handed out, so others open a finished file. The directory is declared first because
	// this initialiser needs it.
	static const wxString path = [] {
		const wxString filled = wxString::FromUTF8(dir.File(""));
		CAICHStore store(filled);
		for (uint32_t i = 0; i < FILES; ++i) {
			(void)store.Save(TreeOf(i));
		}
		return filled;
	}();
	return path;
}

/// One hash set of them: found, read and verified.
void LoadHashSet(benchmark::State& state)
{
	CAICHStore store(FullStore());
	store.Open();
	// Serves as the key: its size and root hash are what a search needs, and it comes from the
	// middle of the records.
	const CAICHHashTree stored = TreeOf(FILES / 2);
	for (auto _ : state) {
		CAICHHashTree tree(stored.GetDataSize());
		tree.SetHash(stored.GetHash());
		if (store.Load(tree) != CAICHStore::LoadResult::Loaded) {
			state.SkipWithError("not loaded");
		}
	}
}
BENCHMARK(LoadHashSet);

/// What a start costs.
void OpenStore(benchmark::State& state)
{
	const wxString& dir = FullStore();
	for (auto _ : state) {
		CAICHStore store(dir);
		store.Open();
	}
}
BENCHMARK(OpenStore)->Unit(benchmark::kMillisecond);

} // namespace
