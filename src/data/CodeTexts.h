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
/// Of a file: excellent. 1 is a fake, and 0 no rating.
inline constexpr uint8_t BEST_RATING = 5;
[[nodiscard]] wxString GetRatingText(unsigned rating);
