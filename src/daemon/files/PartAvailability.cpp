#include <algorithm>
#include <limits>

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
		counts.assign(GetPartCount(), 0);
	}
	if (parts.size() != counts.size()) {
		return; // he means another file
	}
	for (std::size_t part = 0; part < parts.size(); ++part) {
		uint16_t& count = counts[part];
		if (parts.get(part) && (add || count > 0)) {
			count = static_cast<uint16_t>(add ? count + 1 : count - 1);
		}
	}
}

void CKnownFile::ReportSources(uint32_t total, uint32_t complete)
{
	constexpr uint32_t MAX = std::numeric_limits<uint16_t>::max();
	Shown& shown = m_shown.Change();
	shown.totalSources = std::max(shown.totalSources, static_cast<uint16_t>(std::min(total, MAX)));
	shown.completeSources = std::max(shown.completeSources, static_cast<uint16_t>(std::min(complete, MAX)));
}

void CKnownFile::UpdatePartsInfo(std::vector<uint16_t> reported, uint32_t now)
{
	if (now <= m_completeSourcesDue) {
		return;
	}
	m_completeSourcesDue = now + ESTIMATE_INTERVAL;

	const std::span<const uint16_t> counts = GetPartAvailability();
	const auto rarest = std::ranges::min_element(counts);
	const uint16_t seen = rarest != counts.end() ? *rarest : 0;
	reported.push_back(seen);
	std::ranges::sort(reported);
	const std::size_t count = reported.size();
	const uint16_t median = std::max(reported[count / 2], seen);
	const uint16_t upperQuartile = reported[count * 3 / 4];
	Shown& shown = m_shown.Change();
	if (count < MANY_REPORTS) {
		shown.completeSourcesLow = median;
		shown.completeSources = median;
		shown.completeSourcesHigh = std::max(upperQuartile, median);
	} else {
		shown.completeSourcesLow = seen;
		shown.completeSources = std::max(upperQuartile, seen);
		shown.completeSourcesHigh = std::max(reported[count * 7 / 8], shown.completeSources);
	}
}
