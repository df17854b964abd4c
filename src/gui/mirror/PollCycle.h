#pragma once

#include <cstdint>

/// The pages of the main window, by their numbers. Hidden says that nobody sees any of them.
enum class Page : uint8_t { Transfers, Networks, Search, SharedFiles, Messages, Statistics, Hidden };

enum class PollRequest : uint8_t { Nothing, Statistics, Update, SearchResults, StatisticsTree, History };

/// What the window asks the daemon for by itself, and when.
struct PollCycle {
	/// Seconds since the last request of a kind, and between two of them; 0 is never.
	struct Interval {
		int64_t passed = 0;
		int64_t wanted = 0;

		[[nodiscard]] bool IsOver() const { return wanted > 0 && passed >= wanted; }
	};

	unsigned step = 0;            ///< 0, 1 or 2: each second the next one
	Page page = Page::Transfers;  ///< which the user looks at
	bool awaitsDownloads = false; ///< something is to happen when one ends, whatever he looks at
	bool isSearching = false;     ///< the user may look at something else until it ends
	Interval tree{};
	Interval history{};

	/// At most one request a second: the numbers every third, what the page shows another third.
	[[nodiscard]] PollRequest GetDueRequest() const;
};
