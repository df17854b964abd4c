/*
 * Runs networks of test nodes in this process to see whether searches find what others published,
 * and at what cost. Publish and Search spread their files over the nodes, start the lookups and
 * let the network run; Report turns the averages into counters. Further benchmarks feed one node
 * with damaged datagrams and time each of them, and search an index that is full. For these the
 * index is filled under one shared keyword, so that a search meets a great many entries.
 */
#include <chrono>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <functional>
#include <map>
#include <random>

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <wx/init.h>

#include "daemon/net/ReceivedDatagram.h"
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
// The costly searches must ask for the word under which the index was filled, or they would have
// nothing to compare.
const CUInt128 KEYWORD(5);

CMD4Hash HashOf(uint32_t number)
{
	CMD4Hash hash;
	for (unsigned i = 0; i < 4; ++i) {
		// The factor is odd, so different numbers give different values in 32 bits, and neighbours
		// land far apart. The lowest byte comes first: number 0 gives B1 79 37 9E. Adding one
		// keeps number 0 from giving zeros. The other bytes of the hash stay as they were.
		hash[i] = static_cast<uint8_t>((number + 1) * 2654435761U >> 8 * i);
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
		// Spreads the files evenly: with 1,000 nodes and 100 files, every tenth node publishes
		// one.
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
		// Starts half the network away from the publisher and one further. With 1,000 nodes, file
		// 0 is published by node 0 and sought by node 501.
		std::size_t index =
		    (i * network.nodes.size() / files + network.nodes.size() / 2 + 1) % network.nodes.size();
		// The places of removed nodes are empty and are passed over. At least one node has to be
		// left, or this never ends.
		while (!network.nodes[index]) {
			index = (index + 1) % network.nodes.size();
		}
		TestNode& node = *network.nodes[index];
		searchers.push_back(&node);
		// Forgets what the node sent while publishing, so that just the questions of the search
		// are counted.
		node.sent.clear();
		node.foundSources.clear();
		node.Share("x", HashOf(i));
		node.kad.GetSearches().PrepareLookup(SearchType::File, CUInt128(HashOf(i).GetHash()), node);
	}
	// All searches run side by side, and the results are collected afterwards.
	network.Run(4min);
	for (uint32_t i = 0; i < files; ++i) {
		// A file counts once, however many sources were found, so the average is a share between 0
		// and 1.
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
		// One file not found is enough for the label. The limit is about 15 questions for 1,000
		// nodes and 20 for 10,000. The run itself goes on.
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
				// Removes nodes 1, 11, 21 and so on in the first hour, 2, 12, 22 in the second.
				// The multiples of ten, which published the files, stay and serve the newcomers as
				// first contacts.
				network.Remove(i * 10 + hour + 1);
				network.Add().kad.Bootstrap(network.nodes[i * 10]->network.own.datagramDest);
			}
			network.Run(1h);
		}
		Report(state, Search(network, 100));
	}
}
BENCHMARK(LookUpsWhileNodesComeAndGo)->Iterations(1)->Unit(benchmark::kSecond);

/// Somebody publishes as many files under one word as the index takes.
void FillIndex(TestNode& node, uint32_t& stranger)
{
	constexpr uint16_t FILES = 150;
	// Each datagram carries 150 files, so 334 of them bring 50,100, a little more than the limit
	// of the loop.
	for (uint32_t count = 0; count < 50'000; count += FILES) {
		CMemFile out;
		out.WriteUInt8(OP_KADEMLIAHEADER);
		out.WriteUInt8(KADEMLIA2_PUBLISH_KEY_REQ);
		out.WriteUInt128(KEYWORD);
		out.WriteUInt16(FILES);
		for (uint32_t i = 0; i < FILES; ++i) {
			out.WriteUInt128(CUInt128(count + i));
			const wxString name = CFormat("A File Name of usual length, number %d.avi") % (count + i);
			TagList{CTagString(TAG_FILENAME, name), CTagInt64(TAG_FILESIZE, 700'000 + i),
			    CTagString(TAG_FILETYPE, "Video")}
			    .WriteTo(out);
		}
		// Every datagram has another sender. The counter belongs to the caller, who goes on from
		// it, so no sender comes twice.
		node.kad.ProcessPacket({.bytes = out.GetData(), .sender = DestOf(++stranger)});
	}
}

enum class Costly { Words, Types };
/// As many comparisons as a condition may have, and none of them fits.
std::vector<uint8_t> MakeCostlySearch(Costly kind)
{
	CMemFile out;
	out.WriteUInt8(OP_KADEMLIAHEADER);
	out.WriteUInt8(KADEMLIA2_SEARCH_KEY_REQ);
	out.WriteUInt128(KEYWORD);
	out.WriteUInt16(0x8000);
	// Writes a balanced tree, the operator before its two sides: 3 comparisons are split into 1
	// and 2. Since they are joined by OR and none fits, no result can end the evaluation early.
	const std::function<void(unsigned)> write = [&](unsigned comparisons) {
		if (comparisons > 1) {
			out.WriteUInt8(0);
			out.WriteUInt8(1); // OR
			write(comparisons / 2);
			write(comparisons - comparisons / 2);
		} else if (kind == Costly::Words) {
			out.WriteUInt8(1);
			// Close to the "length" in the names, but not in them.
			out.WriteString("lengthy");
		} else {
			out.WriteUInt8(2);
			// Differs from the stored "Video" in its last letter.
			out.WriteString("videx");
			out.WriteUInt8(TAG_FILETYPE);
		}
	};
	// 33 words take 32 operators, and 50 types take 49.
	write(kind == Costly::Words ? 33 : 50);
	const auto bytes = out.GetData();
	return {bytes.begin(), bytes.end()};
}

/// While a datagram is read nobody else is served, not even when the index has to make room.
void StrangersWhoSendNonsense(benchmark::State& state)
{
	// A fixed seed, so that each run draws the same numbers.
	std::mt19937 random(1);
	for (auto _ : state) {
		const wxInitializer toolkit;
		TestNetwork network;
		network.Build(30);
		std::map<uint8_t, std::vector<std::vector<uint8_t>>> samples;
		// Collects real datagrams by their opcode, the second byte, while the network publishes
		// and searches.
		network.tamper = [&](const std::vector<uint8_t>& bytes) { samples[bytes[1]].push_back(bytes); };
		Publish(network, 30);
		(void)Search(network, 30);
		// Adds a search by keyword to the samples, which the file searches before it do not make.
		network.nodes[1]->kad.GetSearches().PrepareFindKeywords("harbour", {}, *network.nodes[1]);
		network.Run(1min);

		TestNode& node = *network.nodes[0];
		uint32_t stranger = 1'000'000;
		FillIndex(node, stranger);
		// Replaces the collected searches by the two costly ones, so that every search drawn for
		// this opcode is expensive.
		samples[KADEMLIA2_SEARCH_KEY_REQ] = {
		    MakeCostlySearch(Costly::Words), MakeCostlySearch(Costly::Types)};
		std::map<uint8_t, double> longest;
		for (int i = 0; i < 10'000; ++i) {
			auto sample = samples.begin();
			// The opcode is drawn first and then one of its samples, so rare kinds come as often
			// as frequent ones.
			std::advance(sample, random() % samples.size());
			std::vector<uint8_t> bytes = sample->second[random() % sample->second.size()];
			// Overwrites up to three bytes. The first two stay, so the datagram still reaches the
			// handler of its opcode. The size check also avoids a remainder by zero.
			for (unsigned flips = random() % 4; flips > 0 && bytes.size() > 2; --flips) {
				bytes[2 + random() % (bytes.size() - 2)] = static_cast<uint8_t>(random());
			}
			const std::clock_t start = std::clock(); // of this process: others may be busy too
			// Damaged input may be refused with this exception, and the time until then counts
			// too.
			try {
				node.kad.ProcessPacket({.bytes = bytes, .sender = DestOf(++stranger)});
			} catch (const CVarkException&) {
			}
			const double time = 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
			// Kept per opcode, so a slow handler can be told from the others.
			longest[bytes[1]] = std::max(longest[bytes[1]], time);
		}
		double worst = 0;
		for (const auto& [opcode, time] : longest) {
			std::printf("opcode %02x: %.2f ms\n", opcode, time);
			worst = std::max(worst, time);
		}
		state.counters["longest ms"] = worst;
		if (worst > 50) {
			state.SetLabel("remote controls have to wait");
		}
	}
}
BENCHMARK(StrangersWhoSendNonsense)->Iterations(1)->Unit(benchmark::kSecond);

/// As full as the index of a node may become, with one very common word.
class FullIndex {
public:
	FullIndex()
	{
		// The heap in use before and after gives what the index really occupies, including the
		// overhead of its containers.
		const std::size_t before = mallinfo2().uordblks;
		// The largest number of entries possible, reached if each counts with the smallest size.
		constexpr std::size_t ENTRIES =
		    Kademlia::CPublications::MAX_BYTES / Kademlia::CPublications::MIN_BYTES;
		for (uint32_t i = 0; i < ENTRIES; ++i) {
			Kademlia::CEntry entry;
			entry.m_sourceID = CUInt128(i);
			entry.m_lifetime = NOW + 86400;
			entry.m_udpdest = DestOf(1 + i % 5000);
			const wxString name = CFormat("A File Name of usual length, number %d.avi") % i;
			entry.TakeTags({CTagString(TAG_FILENAME, name), CTagInt64(TAG_FILESIZE, 700'000 + i),
			    CTagInt64(TAG_COMPLETE_SOURCES, 3), CTagInt64(TAG_SOURCES, 5),
			    CTagString(TAG_FILETYPE, "Video")});
			// The first 50,000 share one keyword; each later one has a keyword of its own, which
			// cannot be KEYWORD because its number is higher.
			index.AddKeyword(i < 50'000 ? KEYWORD : CUInt128(i), std::move(entry), NOW);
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
	// Back to the start, since the expression is read from where the file stands.
	packed.Seek(0);
	// Parsed once before the loop, so the time is that of the search alone.
	const auto condition = Kademlia::CreateSearchExpressionTree(packed);
	for (auto _ : state) {
		benchmark::DoNotOptimize(
		    full.index.GetKeywordResults(KEYWORD, condition.get(), 0, [] { return true; }));
	}
	state.counters["MB"] = static_cast<double>(full.bytes) / 1e6;
}
BENCHMARK(SearchInAFullIndex)->Unit(benchmark::kMillisecond);

} // namespace
