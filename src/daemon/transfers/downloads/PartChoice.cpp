/*
 * Gives each candidate part a number and picks among those with the lowest. The ranks lie in
 * bands, so rarity, preview and requests outweigh how full a part is.
 */
#include "daemon/transfers/downloads/PartChoice.h"

#include <algorithm>
#include <vector>

unsigned RankPart(const PartCandidate& candidate, std::size_t sourceCount)
{
	const unsigned percent = sourceCount <= 200 ? 10 : sourceCount <= 800 ? 5 : 2;
	// At least 1: of 300 sources 5 percent are 15, but of 5 sources 10 percent would be 0.
	const std::size_t veryRare = std::max<std::size_t>(sourceCount * percent / 100, 1);
	const unsigned missing = 100 - candidate.filled;
	if (candidate.sources <= veryRare) {
		return 25 * candidate.sources + missing + (candidate.isForPreview ? 0 : 1);
	}
	if (candidate.isForPreview) {
		return (candidate.isRequested ? 30'000 : 10'000) + missing;
	}
	if (candidate.sources <= 2 * veryRare) {
		// The 101 keeps these behind previews, whose worst rank is 10'100, or 30'100 when
		// requested.
		return (candidate.isRequested ? 30'101 : 10'101) + 25 * candidate.sources + missing;
	}
	return candidate.isRequested ? 40'000 + candidate.filled : 20'000 + missing;
}

std::optional<unsigned> ChoosePart(
    std::span<const PartCandidate> candidates, std::size_t sourceCount, unsigned random)
{
	unsigned bestRank = ~0U;
	std::vector<unsigned> best;
	for (const PartCandidate& candidate : candidates) {
		const unsigned rank = RankPart(candidate, sourceCount);
		if (rank < bestRank) {
			bestRank = rank;
			best.clear();
		}
		if (rank == bestRank) {
			best.push_back(candidate.part);
		}
	}
	return best.empty() ? std::nullopt : std::optional(best[random * (best.size() - 1) / 32'768]);
}
