#pragma once

#include <cstdint>
#include <vector>

/// How many complete copies of a file there may be.
struct CompleteCopies {
	uint16_t low = 0;
	uint16_t likely = 0;
	uint16_t high = 0;

	[[nodiscard]] bool operator==(const CompleteCopies&) const = default;
};

// Both hold what others report against what we see ourselves: how many have the rarest part.
[[nodiscard]] CompleteCopies EstimateCopiesOfShared(std::vector<uint16_t> reported, uint16_t seen);
/// Trusts the others less: everybody can be asked by ourselves.
[[nodiscard]] CompleteCopies EstimateCopiesOfDownload(std::vector<uint16_t> reported, uint16_t seen);
