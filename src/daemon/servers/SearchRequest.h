#pragma once

#include <cstdint>
#include <vector>

#include <wx/string.h>

#include "daemon/servers/SearchExpression.h"

/// What a file must be like to be found. Empty texts and 0 leave it open.
struct CSearchParams {
	wxString text;          ///< see ParseSearchExpression
	wxString fileType;      ///< "Arc", "Audio", "Doc", "Image", "Iso", "Pro", "Video" or "Any"
	wxString fileExtension; ///< without a dot
	uint64_t minSize = 0;
	uint64_t maxSize = 0;
	uint32_t minAvailability = 0; ///< sources
};

/// Who is to read a request: each has a form of his own for everything but texts.
enum class SearchReader { Server, Kad };

struct SearchRequest {
	std::vector<uint8_t> bytes;
	std::vector<wxString> errors; ///< for the user; there is no request when there is one
};

[[nodiscard]] SearchRequest CreateSearchData(const CSearchParams& params, SearchReader reader);
