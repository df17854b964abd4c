/*
 * Times the list of sources, with 50,000 clients below 10,000 files, when it is shown and when
 * sources change. SourceList puts files and clients into one answer and passes it to the mirror
 * through the fake core; the list, which exists by then, reads from that mirror.
 */
#include <benchmark/benchmark.h>

#include "Toolkit.h"
#include "gui/clients/SourceListCtrl.h"
#include "gui/mirror/FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

constexpr int LIST = 4711;
constexpr uint32_t FILES = 10'000;
constexpr uint32_t CLIENTS = 50'000;
// Files have the ids 1 to 10,000 and clients 10,001 to 60,000, so no id is used twice.
constexpr uint32_t FIRST_CLIENT = FILES + 1;

/// So many sources below so many downloads, all of which are selected. Every fifth is a source of two.
class SourceList {
public:
	SourceList()
	{
		std::vector<CECTag> tags;
		for (uint32_t i = 0; i < FILES; ++i) {
			CECTag others = CECEmptyTag(EC_TAG_PARTFILE_A4AF_SOURCES);
			others.AddTag(CECTag(EC_TAG_ECID, FIRST_CLIENT + i));
			tags.push_back(WithChildren(CECTag(EC_TAG_PARTFILE, i + 1), {others}));
			files.push_back(i + 1);
		}
		CECTag clients = CECEmptyTag(EC_TAG_CLIENT);
		for (uint32_t i = 0; i < CLIENTS; ++i) {
			// Each file is requested by five clients: file 1 by numbers 0, 10,000, 20,000, 30,000
			// and 40,000. The names are all different but out of order, "peer 0", "peer 7919",
			// "peer 15838", so that sorting has work to do.
			clients.AddTag(WithChildren(CECTag(EC_TAG_CLIENT, FIRST_CLIENT + i),
			    {CECTag(EC_TAG_CLIENT_NAME, "peer " + std::to_string(i * 7919 % 65537)),
			        CECTag(EC_TAG_CLIENT_REQUEST_FILE, i % FILES + 1),
			        CECTag(EC_TAG_CLIENT_DOWNLOAD_STATE, static_cast<uint8_t>(i % 2))}));
			changes.clients.push_back(FIRST_CLIENT + i);
		}
		tags.push_back(std::move(clients));
		mirror.RequestUpdate();
		m_core.Answer(EC_OP_GET_UPDATE, Files(std::move(tags)));
	}

	std::vector<uint64_t> files;
	MirrorChanges changes; ///< all sources

private:
	const wxInitializer& m_toolkit = StartToolkit();
	EventLoop m_loop;
	FakeCore m_core;

public:
	CMirror mirror{m_core};

private:
	TestWindow m_window{[this](wxWindow* parent) { return new CSourceListCtrl(parent, LIST, mirror); }};

public:
	CSourceListCtrl& list = m_window.Get<CSourceListCtrl>(LIST);
};

void Show(benchmark::State& state)
{
	SourceList sources;
	for (auto _ : state) {
		sources.list.ShowSources(sources.files);
		PaintAll();
		state.PauseTiming();
		// Emptied outside the timing, so that each round builds all rows again.
		sources.list.ShowSources({});
		state.ResumeTiming();
	}
}
BENCHMARK(Show)->Unit(benchmark::kMillisecond);

/// @param state its argument: how many have changed
void Update(benchmark::State& state)
{
	SourceList sources;
	CPreferences::AutoSortDownloads = true;
	sources.list.ShowSources(sources.files);
	// With 100, only the clients 10,001 to 10,100 are reported as changed.
	sources.changes.clients.resize(static_cast<std::size_t>(state.range(0)));
	for (auto _ : state) {
		sources.list.UpdateSources(sources.changes);
		PaintAll();
	}
}
BENCHMARK(Update)->Unit(benchmark::kMillisecond)->Arg(100)->Arg(CLIENTS);

} // namespace
