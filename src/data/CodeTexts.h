#pragma once

#include <cstdint>

#include <wx/string.h>

/// Which downloads a category view shows. Stored as a number.
enum class AllCategoryFilter : uint32_t {
	All,
	AllOthers,
	Incomplete,
	Completed,
	Waiting,
	Downloading,
	Erroneous,
	Paused,
	Stopped,
	Video,
	Audio,
	Archive,
	CDImages,
	Pictures,
	Text,
	Active,
};

[[nodiscard]] wxString GetCategoryFilterName(AllCategoryFilter filter);
/// @param rating from 1, a fake, to 5, excellent
[[nodiscard]] wxString GetRatingText(unsigned rating);
