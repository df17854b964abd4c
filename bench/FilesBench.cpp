#include <algorithm>
#include <filesystem>
#include <stdlib.h>

#include <benchmark/benchmark.h>
#include <wx/init.h>

#include "daemon/files/HashedFile.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/KnownFileList.h"
#include "libs/common/Format.h"
#include "support/EventLoop.h"

namespace {

constexpr int FILES = 100'000;

/// A directory whose known.met has 100,000 records.
class KnownMet {
public:
	KnownMet()
	{
		if (mkdtemp(m_path.data()) == nullptr) {
			std::abort();
		}
		CKnownFileList list(Dir());
		for (int i = 1; i <= FILES; ++i) { // a hash of zeros is none
			HashedFile file;
			file.name = CPath(CFormat("A file name of usual length, number %d.avi") % i);
			file.size = 700'000 + static_cast<uint64_t>(i);
			file.modified = 1'700'000'000 + i;
			std::copy_n(reinterpret_cast<const uint8_t*>(&i), sizeof(i), file.fileHash.GetHash());
			file.aichRoot = CAICHHash();
			list.AddKnownFile(std::make_unique<CKnownFile>(file), true);
		}
		list.SaveAndWait();
	}
	~KnownMet() { std::filesystem::remove_all(m_path); }
	KnownMet(const KnownMet&) = delete;
	KnownMet& operator=(const KnownMet&) = delete;

	[[nodiscard]] wxString Dir() const { return wxString::FromUTF8(m_path) + "/"; }

private:
	const wxInitializer m_toolkit;
	std::string m_path = (std::filesystem::temp_directory_path() / "orvex-bench-XXXXXX").string();
};

void LoadKnownFiles(benchmark::State& state)
{
	const KnownMet met;
	for (auto _ : state) {
		benchmark::DoNotOptimize(CKnownFileList(met.Dir()));
	}
}

/// The time is that of the longest pause between two events of the main loop.
void SaveKnownFiles(benchmark::State& state)
{
	using Clock = std::chrono::steady_clock;
	const KnownMet met;
	EventLoop loop;
	CKnownFileList list(met.Dir());
	const std::filesystem::path file((met.Dir() + "known.met").utf8_string());
	for (auto _ : state) {
		std::filesystem::remove(file);
		list.Save();
		Clock::duration longest{0};
		Clock::time_point last = Clock::now();
		const bool isSaved = loop.RunUntil([&] {
			const Clock::time_point now = Clock::now();
			longest = std::max(longest, now - std::exchange(last, now));
			return std::filesystem::exists(file);
		});
		if (!isSaved) {
			state.SkipWithError("not saved");
		}
		state.SetIterationTime(std::chrono::duration<double>(longest).count());
	}
}

} // namespace

BENCHMARK(LoadKnownFiles)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveKnownFiles)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(10);
