#pragma once

#include <cstdint>
#include <vector>

#include <wx/string.h>

/// What one answer of the daemon has touched, told when all of it stands in the mirror. An id stands here
/// when its object is new, has changed or is gone: whoever looks it up sees which.
struct MirrorChanges {
	using Ids = std::vector<uint64_t>;

	Ids files{};          ///< downloads and shared files
	Ids endedDownloads{}; ///< are complete since the last answer, or can't be completed
	Ids clients{};
	Ids servers{};
	Ids friends{};
	Ids results{};               ///< of the search with the number below
	uint32_t search = 0;         ///< whose results or progress are new; 0 is none
	bool searchProgress = false; ///< of that search
	bool daemon = false;         ///< the connection to it has broken, or is there again
	bool connection = false;     ///< which networks the daemon is in
	bool statistics = false;     ///< the numbers
	bool statisticsTree = false;
	bool history = false; ///< points of the graphs
	bool categories = false;
	bool settings = false;
	/// New lines of the daemon's log. Each begins with " ", or with "!" when it is for the user's eyes.
	std::vector<wxString> log{};
};
