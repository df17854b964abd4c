#pragma once

#include <cstdint>
#include <vector>

#include <wx/string.h>

#include "daemon/servers/SearchExpression.h"
#include "data/SearchParams.h"

/// Who is to read a request: each has a form of his own for everything but texts.
enum class SearchReader { Server, Kad };

struct SearchRequest {
	std::vector<uint8_t> bytes;
	std::vector<wxString> errors; ///< for the user; there is no request when there is one
};

/// People type "mp3", ".mp3" or "*.mp3".
[[nodiscard]] wxString ReadExtension(const wxString& typed);

[[nodiscard]] SearchRequest CreateSearchData(const CSearchParams& params, SearchReader reader);
