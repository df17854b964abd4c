/*
 * Writes a filter list of 200,000 address ranges to a temporary directory, then times the task
 * that loads it. The list is made before the loop, so just the loading is measured.
 */
#include <benchmark/benchmark.h>

#include "daemon/net/IPFilterTask.h"
#include "libs/common/Format.h"
#include "support/TempDir.h"

namespace {

constexpr int RANGES = 200'000;

/// As long as the longest lists that are passed around.
std::string LongList()
{
	std::string list;
	for (uint32_t i = 0; i < RANGES; ++i) {
		const uint32_t start = i * 20'000;
		const auto address = [](uint32_t key) {
			return CFormat("%u.%u.%u.%u") % (key >> 24) % (key >> 16 & 0xFF) % (key >> 8 & 0xFF) %
			       (key & 0xFF);
		};
		const wxString line = CFormat("%s - %s , %u , Some organisation with a name\n") %
		                      address(start).GetString() % address(start + 9'999).GetString() % (i % 200);
		list += line.utf8_string();
	}
	return list;
}

void LoadIPFilter(benchmark::State& state)
{
	const TempDir dir;
	WriteWholeFile(dir.File("ipfilter.dat"), LongList());
	for (auto _ : state) {
		CIPFilterTask(wxString::FromUTF8(dir.File("")), 127, false, {}).Run({});
	}
	state.SetItemsProcessed(state.iterations() * RANGES);
}
BENCHMARK(LoadIPFilter)->Unit(benchmark::kMillisecond);

} // namespace
