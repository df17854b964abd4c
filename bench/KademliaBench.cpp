#include <chrono>
#include <cmath>
#include <cstdio>
#include <memory>

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <wx/init.h>

#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Indexed.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "kademlia/net/SearchTerm.h"
#include "libs/common/Format.h"

using namespace std::chrono_literals;
using Kademlia::SearchType;

namespace {

/// Packing a datagram takes memory for a moment; to get it from the system each time costs more than all the
/// rest.
const int keepMemory = mallopt(M_TRIM_THRESHOLD, 1 << 30) + mallopt(M_MMAP_THRESHOLD, 1 << 30);

constexpr uint32_t NOW = 1'700'000'000;
const CUInt128 KEYWORD(5);

CMD4Hash HashOf(uint32_t number)
{
	CMD4Hash hash;
	for (unsigned i = 0; i < 4; ++i) {
		hash[i] = static_cast<uint8_t>(number * 2654435761U >> 8 * i);
	}
	return hash;
}

/// Files all over the network, and for each somebody at the other end who looks for it.
struct Searches {
	double found = 0;     ///< share of the files
	double closest = 0;   ///< how many of the three closest nodes knew the file
	double questions = 0; ///< on the way to them, for each file
};

void Publish(TestNetwork& network, uint32_t files)
{
	for (uint32_t i = 0; i < files; ++i) {
		TestNode& node = *network.nodes[i * network.nodes.size() / files];
		node.Share("A file name of usual length.avi", HashOf(i));
		node.kad.GetSearches().PrepareLookup(SearchType::StoreFile, CUInt128(HashOf(i).GetHash()), node);
	}
	network.Run(4min);
}

Searches Search(TestNetwork& network, uint32_t files)
{
	Searches result;
	std::vector<TestNode*> searchers;
	for (uint32_t i = 0; i < files; ++i) {
		std::size_t index =
		    (i * network.nodes.size() / files + network.nodes.size() / 2 + 1) % network.nodes.size();
		while (!network.nodes[index]) {
			index = (index + 1) % network.nodes.size();
		}
		TestNode& node = *network.nodes[index];
		searchers.push_back(&node);
		node.sent.clear();
		node.foundSources.clear();
		node.Share("x", HashOf(i));
		node.kad.GetSearches().PrepareLookup(SearchType::File, CUInt128(HashOf(i).GetHash()), node);
	}
	network.Run(4min);
	for (uint32_t i = 0; i < files; ++i) {
		result.found += searchers[i]->foundSources.empty() ? 0 : 1;
		result.questions += searchers[i]->sent[KADEMLIA2_REQ];
		result.closest += static_cast<double>(network.CountClosest(HashOf(i), 3));
	}
	result.found /= files;
	result.questions /= files;
	result.closest /= files;
	return result;
}

void Report(benchmark::State& state, const Searches& searches)
{
	state.counters["found"] = searches.found;
	state.counters["questions"] = searches.questions;
	state.counters["of 3 closest"] = searches.closest;
}

/// Each question must bring a search closer: their number grows with the logarithm of the network.
void LookUpsInANetwork(benchmark::State& state)
{
	for (auto _ : state) {
		const wxInitializer toolkit;
		TestNetwork network;
		const auto nodes = static_cast<uint32_t>(state.range(0));
		network.Build(nodes);
		Publish(network, 100);
		const Searches searches = Search(network, 100);
		Report(state, searches);
		if (searches.found < 1 || searches.questions > 1.5 * std::log2(nodes)) {
			state.SetLabel("files are not found, or only with too many questions");
		}
	}
}
BENCHMARK(LookUpsInANetwork)->Arg(1000)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

/// A tenth of the nodes leaves every hour, and others come.
void LookUpsWhileNodesComeAndGo(benchmark::State& state)
{
	for (auto _ : state) {
		const wxInitializer toolkit;
		TestNetwork network;
		network.Build(1000);
		Publish(network, 100);
		for (std::size_t hour = 0; hour < 4; ++hour) {
			for (std::size_t i = 0; i < 100; ++i) {
				network.Remove(i * 10 + hour + 1);
				network.Add().kad.Bootstrap(network.nodes[i * 10]->network.own.datagramDest);
			}
			network.Run(1h);
		}
		Report(state, Search(network, 100));
	}
}
BENCHMARK(LookUpsWhileNodesComeAndGo)->Iterations(1)->Unit(benchmark::kSecond);

/// As full as the index of a node may become, with one very common word.
class FullIndex {
public:
	FullIndex()
	{
		const std::size_t before = mallinfo2().uordblks;
		for (uint32_t i = 0; i < Kademlia::CIndexed::MAX_ENTRIES; ++i) {
			Kademlia::CKeyEntry entry;
			entry.m_sourceID = CUInt128(i);
			entry.m_lifetime = NOW + 86400;
			const wxString name = CFormat("A File Name of usual length, number %d.avi") % i;
			entry.TakeTags({CTagString(TAG_FILENAME, name), CTagInt64(TAG_FILESIZE, 700'000 + i),
			    CTagInt64(TAG_COMPLETE_SOURCES, 3), CTagInt64(TAG_SOURCES, 5),
			    CTagString(TAG_FILETYPE, "Video")});
			index.AddKeyword(i < 50'000 ? KEYWORD : CUInt128(i), std::move(entry), i % 5000, NOW);
		}
		bytes = mallinfo2().uordblks - before;
	}

	Kademlia::CIndexed index;
	std::size_t bytes = 0;
};

void SearchInAFullIndex(benchmark::State& state)
{
	FullIndex full;
	CMemFile packed;
	packed.WriteUInt8(1);
	packed.WriteString("length 4999 avi");
	packed.Seek(0);
	const auto condition = Kademlia::CreateSearchExpressionTree(packed);
	for (auto _ : state) {
		benchmark::DoNotOptimize(full.index.GetKeywordResults(KEYWORD, condition.get(), 0, NOW));
	}
	state.counters["MB"] = static_cast<double>(full.bytes) / 1e6;
}
BENCHMARK(SearchInAFullIndex)->Unit(benchmark::kMillisecond);

} // namespace
