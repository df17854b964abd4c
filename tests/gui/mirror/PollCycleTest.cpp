/*
 * Checks which single request a window sends to the daemon at each poll. PollCycle chooses it from
 * the step, the open page and the intervals that have run out, and CMirror::Poll carries the
 * choice out. The first two tests question hand-made cycles; the last two poll a CMirror over a
 * FakeCore and read the opcodes waiting there.
 */
#include "gui/mirror/PollCycle.h"

#include <gtest/gtest.h>

#include "FakeCore.h"
#include "gui/mirror/Mirror.h"

namespace {

TEST(PollCycle, AsksForWhatThePageShows)
{
	// An interval is due once passed reaches wanted, so 30 of 30 is due and 29 is not. Wanted 0
	// switches it off, however much time has passed.
	const PollCycle::Interval over{.passed = 30, .wanted = 30};
	const PollCycle::Interval notYet{.passed = 29, .wanted = 30};
	const PollCycle::Interval never{.passed = 99, .wanted = 0};
	for (const auto& [cycle, request] : std::vector<std::pair<PollCycle, PollRequest>>{
	         {{.step = 0, .page = Page::Transfers, .history = over}, PollRequest::Nothing},
	         {{.step = 0, .page = Page::Networks, .history = over}, PollRequest::History},
	         {{.step = 0, .page = Page::Transfers, .isSearching = true}, PollRequest::SearchResults},
	         {{.step = 0, .page = Page::Statistics, .history = never}, PollRequest::Nothing},
	         {{.step = 1, .page = Page::Search}, PollRequest::Statistics},
	         {{.step = 2, .page = Page::Messages}, PollRequest::Update},
	         {{.step = 2, .page = Page::Search}, PollRequest::SearchResults},
	         {{.step = 2, .page = Page::Hidden}, PollRequest::Nothing},
	         {{.step = 0, .page = Page::Hidden, .awaitsDownloads = true}, PollRequest::Update},
	         {{.step = 0, .page = Page::Hidden}, PollRequest::Nothing},
	         {{.step = 0, .page = Page::Search}, PollRequest::Update},
	         {{.step = 2, .page = Page::Statistics, .tree = over}, PollRequest::StatisticsTree},
	         {{.step = 2, .page = Page::Statistics, .tree = notYet}, PollRequest::Update},
	     }) {
		EXPECT_EQ(cycle.GetDueRequest(), request) << cycle.step << " " << static_cast<unsigned>(cycle.page);
	}
}

TEST(PollCycle, GraphsAndASearchTakeTurns)
{
	PollCycle cycle{.page = Page::Networks, .isSearching = true, .history = {.passed = 0, .wanted = 3}};
	std::vector<PollRequest> requests;
	for (int turn = 0; turn < 4; ++turn) {
		// The step stays the same here, so the turns come from the time alone. While a search
		// runs, 3 of 3 still yields to the results; at 6 the graphs win and passed returns to 0.
		// Without this, one of the two would starve the other.
		cycle.history.passed += 3;
		requests.push_back(cycle.GetDueRequest());
		cycle.history.passed = requests.back() == PollRequest::History ? 0 : cycle.history.passed;
	}
	using enum PollRequest;
	EXPECT_EQ(requests, std::vector({SearchResults, History, SearchResults, History}));
}

TEST(PollCycle, WaitsForADaemonThatIsBehind)
{
	FakeCore core;
	CMirror mirror(core);
	mirror.Poll(Page::Transfers);
	core.isQueueFull = true;
	mirror.Poll(Page::Transfers);
	// A poll that meets a full queue must not use up its step: afterwards the statistics of step 1
	// still come before the update of step 2.
	EXPECT_TRUE(core.GetWaiting().empty());
	core.isQueueFull = false;
	mirror.Poll(Page::Transfers);
	mirror.Poll(Page::Transfers);
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_GET_STATISTICS, EC_OP_GET_UPDATE}));
}

TEST(PollCycle, APageThatOpensComesFirst)
{
	FakeCore core;
	CMirror mirror(core);
	mirror.Poll(Page::Transfers);
	mirror.Poll(Page::SharedFiles);
	// On an unchanged page the second poll would ask for statistics, as in the test above. The
	// change of page puts the update first.
	EXPECT_EQ(core.GetWaiting(), std::vector<uint8_t>({EC_OP_GET_UPDATE}));
}

} // namespace
