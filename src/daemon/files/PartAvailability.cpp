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
	if (m_partAvailability.size() != GetPartCount()) {
		m_partAvailability.assign(GetPartCount(), 0);
	}
	if (parts.size() != m_partAvailability.size()) {
		return; // he means another file
	}
	for (std::size_t part = 0; part < parts.size(); ++part) {
		uint16_t& count = m_partAvailability[part];
		if (parts.get(part) && (add || count > 0)) {
			count = static_cast<uint16_t>(add ? count + 1 : count - 1);
		}
	}
}

void CKnownFile::ReportSources(uint32_t total, uint32_t complete)
{
	constexpr uint32_t MAX = std::numeric_limits<uint16_t>::max();
	m_totalSources = std::max(m_totalSources, static_cast<uint16_t>(std::min(total, MAX)));
	m_completeSources = std::max(m_completeSources, static_cast<uint16_t>(std::min(complete, MAX)));
}

void CKnownFile::UpdatePartsInfo(std::vector<uint16_t> reported, uint32_t now)
{
	if (now <= m_completeSourcesDue) {
		return;
	}
	m_completeSourcesDue = now + ESTIMATE_INTERVAL;

	const auto rarest = std::ranges::min_element(m_partAvailability);
	const uint16_t seen = rarest != m_partAvailability.end() ? *rarest : 0;
	reported.push_back(seen);
	std::ranges::sort(reported);
	const std::size_t count = reported.size();
	const uint16_t median = std::max(reported[count / 2], seen);
	const uint16_t upperQuartile = reported[count * 3 / 4];
	if (count < MANY_REPORTS) {
		m_completeSourcesLow = median;
		m_completeSources = median;
		m_completeSourcesHigh = std::max(upperQuartile, median);
	} else {
		m_completeSourcesLow = seen;
		m_completeSources = std::max(upperQuartile, seen);
		m_completeSourcesHigh = std::max(reported[count * 7 / 8], m_completeSources);
	}
}
