#include "daemon/transfers/peers/ClientCredits.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace {

constexpr uint16_t PROVES_DESTINATION = 1; ///< a flag: his program covers it, so a proof without it isn't his

} // namespace

void CClientCredits::StampLastSeen()
{
	m_data.lastSeen = static_cast<uint32_t>(std::time(nullptr));
}

void CClientCredits::AddUploaded(uint64_t bytes)
{
	m_data.uploaded += bytes;
	StampLastSeen();
}

void CClientCredits::AddDownloaded(uint64_t bytes)
{
	m_data.downloaded += bytes;
	StampLastSeen();
}

float CClientCredits::GetScoreRatio() const
{
	constexpr uint64_t FIRST_BYTES = 1'000'000; ///< that are worth nothing yet
	constexpr double MEGABYTE = 1'048'576;
	constexpr float BEST = 10;
	if (m_data.downloaded < FIRST_BYTES) {
		return 1;
	}
	const float byBalance = m_data.uploaded == 0 ? BEST
	                                             : 2 * static_cast<float>(m_data.downloaded) /
	                                                   static_cast<float>(m_data.uploaded);
	const auto byAmount =
	    static_cast<float>(std::sqrt(static_cast<double>(m_data.downloaded) / MEGABYTE + 2));
	return std::clamp(std::min(byBalance, byAmount), 1.0F, BEST);
}

bool CClientCredits::SetOwner(const CI2PAddress& dest, bool coversDest)
{
	const bool isElsewhere = m_owner.IsValid() && !(m_owner == dest);
	if (!coversDest && (isElsewhere || (m_data.flags & PROVES_DESTINATION) != 0)) {
		return false;
	}
	m_owner = dest;
	m_data.flags |= coversDest ? PROVES_DESTINATION : 0;
	return true;
}
