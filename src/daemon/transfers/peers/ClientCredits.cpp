/*
 * Counts the bytes exchanged with a peer, and decides at which destination his credits may be
 * used.
 */
#include "daemon/transfers/peers/ClientCredits.h"

#include <ctime>

#include "data/CreditRatio.h"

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
	return GetCreditRatio(m_data.downloaded, m_data.uploaded);
}

bool CClientCredits::SetOwner(const CI2PAddress& dest, bool coversDest)
{
	const bool isElsewhere = m_owner.IsValid() && !(m_owner == dest);
	// A proof that doesn't cover the destination is refused once another destination owns the
	// credits, or once a covering one was given. That flag is stored, so it holds after a restart.
	if (!coversDest && (isElsewhere || (m_data.flags & PROVES_DESTINATION) != 0)) {
		return false;
	}
	m_owner = dest;
	m_data.flags |= coversDest ? PROVES_DESTINATION : 0;
	return true;
}
