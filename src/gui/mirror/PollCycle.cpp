#include "gui/mirror/PollCycle.h"

PollRequest PollCycle::GetDueRequest() const
{
	const bool hasGraphs = page == Page::Statistics || page == Page::Networks;
	const int64_t turn = isSearching ? 3 : 0; // in seconds: a search gets every second one of the graphs
	switch (step) {
	case 0:
		if (page == Page::Search || (page == Page::Hidden && awaitsDownloads)) {
			return PollRequest::Update; // what becomes of older results, and the name of our server
		}
		if (hasGraphs && Interval{history.passed - turn, history.wanted}.IsOver()) {
			return PollRequest::History;
		}
		return isSearching && page != Page::Hidden ? PollRequest::SearchResults : PollRequest::Nothing;
	case 1:
		return PollRequest::Statistics;
	default:
		switch (page) {
		case Page::Hidden:
			return PollRequest::Nothing;
		case Page::Search:
			return PollRequest::SearchResults;
		case Page::Statistics:
			// Its graphs also count who uploads and downloads.
			return tree.IsOver() ? PollRequest::StatisticsTree : PollRequest::Update;
		default:
			return PollRequest::Update;
		}
	}
}
