/*
 * Times the hashing of a large file and the store of hash trees, all in one temporary directory.
 * The directory, the file and the filled store are made on first use and kept, because the
 * benchmark library may call a function several times to find its number of iterations.
 * LoadHashSet and OpenStore share the store that FullStore() fills.
 */
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <thread>

#include <benchmark/benchmark.h>

#include "daemon/files/AICHHashTree.h"
#include "daemon/files/AICHStore.h"
#include "daemon/files/PartsHasher.h"
#include "data/CFile.h"
#include "data/PartSize.h"
#include "data/SHA.h"

namespace {

/// A directory that lasts as long as the program.
const std::filesystem::path& Directory()
{
	struct Temporary {
		Temporary()
		{
			// A string of its own, since mkdtemp writes the final name over the X's.
			std::string name = (std::filesystem::temp_directory_path() / "orvex-bench-XXXXXX").string();
			path = mkdtemp(name.data());
		}
		~Temporary() { std::filesystem::remove_all(path); }
		std::filesystem::path path;
	};
	// Static, so the directory is removed when the program ends and not after a benchmark.
	static const Temporary directory;
	return directory.path;
}

/// The parts of a file that lies in the page cache, hashed by so many threads.
void HashFile(benchmark::State& state)
{
	constexpr uint64_t SIZE = 50 * PARTSIZE;
	const std::filesystem::path path = Directory() / "file";
	if (!std::filesystem::exists(path)) {
		// The stream is a temporary: it is closed at the end of this statement, before the file is
		// opened for hashing.
		std::ofstream(path) << std::string(SIZE, 'x');
	}
	for ([[maybe_unused]] auto _ : state) {
		CFile file;
		file.Open(wxString::FromUTF8(path.string()));
		CAICHHashTree tree(SIZE);
		std::vector<CMD4Hash> hashes(SIZE / PARTSIZE);
		const auto threads = static_cast<unsigned>(state.range(0));
		if (!CPartsHasher(file, &tree, hashes).Run([] { return false; }, threads)) {
			state.SkipWithError("stopped");
		}
	}
	state.SetBytesProcessed(static_cast<int64_t>(SIZE) * state.iterations());
}
BENCHMARK(HashFile)->Arg(1)->Arg(std::thread::hardware_concurrency() / 2)->UseRealTime();

CAICHHashTree SmallTree(uint32_t number)
{
	CAICHHashTree tree(5 * ZQBLOCKSIZE);
	CSHA sha;
	for (uint64_t block = 0; block < 5; ++block) {
		// No file data is needed: a block's hash is made from the tree's number and the block's.
		// This makes the trees differ from one another.
		sha.Reset();
		sha.Add(&number, sizeof(number));
		sha.Add(&block, sizeof(block));
		tree.SetBlockHash(ZQBLOCKSIZE, block * ZQBLOCKSIZE, sha);
	}
	// The block hashes are the leaves; the hashes above them, up to the root, are calculated from
	// them and so come last.
	tree.ReCalculateHash(sha, false);
	return tree;
}

constexpr uint32_t STORED = 100'000;

CAICHStore& FullStore()
{
	// Directory() is called while this is being initialised, so the directory is complete first
	// and is removed after the store is destroyed.
	static const auto store = [] {
		auto filled = std::make_unique<CAICHStore>(wxString::FromUTF8((Directory() / "").string()));
		for (uint32_t i = 0; i < STORED; ++i) {
			(void)filled->Save(SmallTree(i));
		}
		return filled;
	}();
	return *store;
}

/// A hash set among 100,000 in the store: found, read and verified.
void LoadHashSet(benchmark::State& state)
{
	CAICHStore& store = FullStore();
	const CAICHHash master = SmallTree(STORED / 2).GetHash();
	for ([[maybe_unused]] auto _ : state) {
		// The tree must have the stored size and root hash; the rest is what Load has to find.
		CAICHHashTree tree(5 * ZQBLOCKSIZE);
		tree.SetHash(master);
		benchmark::DoNotOptimize(store.Load(tree));
	}
}
BENCHMARK(LoadHashSet);

/// What a start costs with 100,000 stored hash sets.
void OpenStore(benchmark::State& state)
{
	// Called for its effect: the records have to exist before the first pass, or an empty store
	// would be measured.
	FullStore();
	for ([[maybe_unused]] auto _ : state) {
		CAICHStore store(wxString::FromUTF8((Directory() / "").string()));
		store.Open();
	}
}
BENCHMARK(OpenStore)->Unit(benchmark::kMillisecond);

} // namespace
