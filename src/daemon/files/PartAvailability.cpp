/*
 * Counts how many peers have each part of a file, and estimates from that how many complete copies
 * exist. The rarest part limits what we have seen ourselves; this number joins the sorted reports
 * of others, and the estimate is read from fixed places in that list. Shared files and downloads
 * weigh the two sides differently.
 */
#include "daemon/files/PartAvailability.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "daemon/files/KnownFile.h"
#include "data/BitVector.h"

namespace {

constexpr uint32_t ESTIMATE_INTERVAL = 60;
constexpr std::size_t MANY_REPORTS = 20;

} // namespace

void CKnownFile::UpdateUploadPartCounts(const BitVector& parts, bool add)
{
	std::vector<uint16_t>& counts = m_shown.Change().partAvailability;
	if (counts.size() != GetPartCount()) {
		// The first peer, or a changed number of parts, starts all counts at 0.
		counts.assign(GetPartCount(), 0);
	}
	if (parts.size() == counts.size()) { // else he means another file
		UpdatePartCounts(counts, parts, add);
	}
}

void CKnownFile::ReportSources(uint32_t total, uint32_t complete)
{
	constexpr uint32_t MAX = std::numeric_limits<uint16_t>::max();
	Shown& shown = m_shown.Change();
	// Capped, since a plain cast would wrap: 70'000 becomes 65'535 and not 4'464.
	shown.totalSources = static_cast<uint16_t>(std::min(total, MAX));
	shown.copies.likely = static_cast<uint16_t>(std::min(complete, MAX));
}

void CKnownFile::UpdatePartsInfo(std::vector<uint16_t> reported, uint32_t now)
{
	if (IsEstimateDue(now)) {
		m_completeSourcesDue = now + ESTIMATE_INTERVAL;
		const CompleteCopies copies = EstimateCopies(std::move(reported));
		if (copies != m_shown->copies) {
			m_shown.Change().copies = copies;
		}
	}
}

CompleteCopies CKnownFile::EstimateCopies(std::vector<uint16_t> reported) const
{
	return EstimateCopiesOfShared(std::move(reported), CountRarestPart(GetPartAvailability()));
}

void UpdatePartCounts(std::vector<uint16_t>& counts, const BitVector& parts, bool add)
{
	for (std::size_t part = 0; part < counts.size(); ++part) {
		uint16_t& count = counts[part];
		// Taking away stops at 0, as a peer may be removed whose parts were counted before the
		// counts were reset.
		if (parts.get(part) && (add || count > 0)) {
			count = static_cast<uint16_t>(add ? count + 1 : count - 1);
		}
	}
}

uint16_t CountRarestPart(std::span<const uint16_t> counts)
{
	return counts.empty() ? uint16_t{0} : std::ranges::min(counts);
}

CompleteCopies EstimateCopiesOfShared(std::vector<uint16_t> reported, uint16_t seen)
{
	reported.push_back(seen);
	std::ranges::sort(reported);
	const std::size_t count = reported.size();
	const uint16_t median = std::max(reported[count / 2], seen);
	const uint16_t upperQuartile = reported[count * 3 / 4];
	// Reports 1, 3 and 4 with 2 seen are sorted to 1, 2, 3, 4: the median is 3 and the upper
	// quartile 4, so low and likely are 3 and high is 4.
	if (count < MANY_REPORTS) {
		return {.low = median, .likely = median, .high = std::max(upperQuartile, median)};
	}
	const uint16_t likely = std::max(upperQuartile, seen);
	return {.low = seen, .likely = likely, .high = std::max(reported[count * 7 / 8], likely)};
}

CompleteCopies EstimateCopiesOfDownload(std::vector<uint16_t> reported, uint16_t seen)
{
	constexpr std::size_t FEW_REPORTS = 5;
	const auto mix = [](uint16_t others, uint16_t own) {
		// The sum is cut, not rounded: 4 from others and 2 of our own make 3.2 + 0.4, thus 3.
		return static_cast<uint16_t>(static_cast<float>(others * 0.8) + static_cast<float>(own * 0.2));
	};
	reported.push_back(seen);
	std::ranges::sort(reported);
	const std::size_t count = reported.size();
	if (count < FEW_REPORTS) {
		return {.low = seen, .likely = seen, .high = seen};
	}
	const uint16_t upperQuartile = reported[count * 3 / 4];
	if (count < MANY_REPORTS) {
		const uint16_t median = reported[count / 2];
		// Reports 2, 6, 8 and 10 with 4 seen have the median 6, which mixes with 4 to 5; the upper
		// quartile 8 then mixes with 5 to a high of 7. A median below what we see is taken
		// unmixed.
		const uint16_t likely = median < seen ? median : mix(median, seen);
		return {.low = likely, .likely = likely, .high = std::max(likely, mix(upperQuartile, likely))};
	}
	const uint16_t likely = std::max(seen, mix(upperQuartile, seen));
	return {.low = seen, .likely = likely, .high = std::max(likely, mix(reported[count * 7 / 8], likely))};
}
