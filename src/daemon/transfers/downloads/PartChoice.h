#pragma once

#include <cstddef>
#include <optional>
#include <span>

/// A part of which something can be asked for.
struct PartCandidate {
	unsigned part = 0;
	unsigned sources = 0;      ///< how many have it
	unsigned filled = 0;       ///< from 0 for an empty part to 100
	bool isForPreview = false; ///< the user wants to look at the file before it is complete
	bool isRequested = false;  ///< somebody was asked for a block of it
};

/// Rare parts are fetched first, then those that nobody is asked for yet, and begun ones before empty ones. A
/// lower rank is better.
/// @param sourceCount of the whole file
[[nodiscard]] unsigned RankPart(const PartCandidate& candidate, std::size_t sourceCount);

/// One of the best. Nothing when there are none.
/// @param random from 0 to 32767
[[nodiscard]] std::optional<unsigned> ChoosePart(
    std::span<const PartCandidate> candidates, std::size_t sourceCount, unsigned random);
