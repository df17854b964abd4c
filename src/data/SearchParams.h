#pragma once

#include <cstdint>

#include <wx/string.h>

/// Where a search looks. Remote controls know these numbers.
enum SearchPlace : uint32_t {
	LocalSearch = 0,  ///< on the server that we are connected to
	GlobalSearch = 1, ///< there, and then on all others, one after another
	KadSearch = 2,
};

/// What a file must be like to be found. Empty texts and 0 leave it open.
struct CSearchParams {
	wxString text{};          ///< words, and expressions that join them
	wxString fileType{};      ///< "Arc", "Audio", "Doc", "Image", "Iso", "Pro", "Video" or "Any"
	wxString fileExtension{}; ///< without a dot
	uint64_t minSize = 0;
	uint64_t maxSize = 0;
	uint32_t minAvailability = 0; ///< sources

	[[nodiscard]] bool operator==(const CSearchParams&) const = default;
};
