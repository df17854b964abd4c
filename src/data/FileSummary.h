#pragma once

#include <cstdint>

#include <wx/string.h>

/// What the user sees of a shared file in a few lines. Counts are ever and since the start of the program.
struct FileSummary {
	wxString name;
	uint64_t size = 0;
	uint64_t uploaded = 0;
	uint64_t uploadedNow = 0;
	uint32_t requested = 0;
	uint32_t requestedNow = 0;
	uint32_t accepted = 0;
	uint32_t acceptedNow = 0;
	uint32_t onQueue = 0; ///< clients that upload the file or wait for it
	uint32_t completeSources = 0;
	uint32_t totalSources = 0;

	/// Translated; every line ends with a line feed.
	[[nodiscard]] wxString GetText() const;
};
