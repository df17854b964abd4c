#pragma once

#include <cstdint>
#include <span>
#include <vector>

class BitVector;

/// How many complete copies of a file there may be.
struct CompleteCopies {
	uint16_t low = 0;
	uint16_t likely = 0;
	uint16_t high = 0;

	[[nodiscard]] bool operator==(const CompleteCopies&) const = default;
};

// How many peers have each part.
/// Counts the parts of one peer, or takes them away again.
void UpdatePartCounts(std::vector<uint16_t>& counts, const BitVector& parts, bool add);
/// 0 when there are no counts.
[[nodiscard]] uint16_t CountRarestPart(std::span<const uint16_t> counts);

// Both hold what others report against what we see ourselves: how many have the rarest part.
[[nodiscard]] CompleteCopies EstimateCopiesOfShared(std::vector<uint16_t> reported, uint16_t seen);
/// Trusts the others less: everybody can be asked by ourselves.
[[nodiscard]] CompleteCopies EstimateCopiesOfDownload(std::vector<uint16_t> reported, uint16_t seen);
