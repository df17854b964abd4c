#include "daemon/transfers/peers/ClientCredits.h"

#include <algorithm>
#include <cmath>
#include <utility>

CClientCredits::CClientCredits(CreditData data)
    : m_data(std::move(data)), m_publicKey(m_data.secureIdent),
      m_identState(m_publicKey.empty() ? IdentState::NotAvailable : IdentState::Needed)
{
}

bool CClientCredits::MayEarn(const CI2PAddress& dest, bool cryptoAvailable) const
{
	const IdentState state = GetCurrentIdentState(dest);
	return !cryptoAvailable || state == IdentState::NotAvailable || state == IdentState::Identified;
}

void CClientCredits::AddUploaded(uint32_t bytes, const CI2PAddress& dest, bool cryptoAvailable)
{
	if (MayEarn(dest, cryptoAvailable)) {
		m_data.uploaded += bytes;
	}
}

void CClientCredits::AddDownloaded(uint32_t bytes, const CI2PAddress& dest, bool cryptoAvailable)
{
	if (MayEarn(dest, cryptoAvailable)) {
		m_data.downloaded += bytes;
	}
}

float CClientCredits::GetScoreRatio(const CI2PAddress& dest, bool cryptoAvailable) const
{
	constexpr uint64_t FIRST_BYTES = 1'000'000; ///< that are worth nothing yet
	constexpr double MEGABYTE = 1'048'576;
	constexpr float BEST = 10;
	if (!MayEarn(dest, cryptoAvailable) || m_data.downloaded < FIRST_BYTES) {
		return 1;
	}
	const float byBalance = m_data.uploaded == 0 ? BEST
	                                             : 2 * static_cast<float>(m_data.downloaded) /
	                                                   static_cast<float>(m_data.uploaded);
	const auto byAmount =
	    static_cast<float>(std::sqrt(static_cast<double>(m_data.downloaded) / MEGABYTE + 2));
	return std::clamp(std::min(byBalance, byAmount), 1.0F, BEST);
}

IdentState CClientCredits::GetCurrentIdentState(const CI2PAddress& dest) const
{
	return m_identState == IdentState::Identified && !(dest == m_identDest) ? IdentState::BadGuy
	                                                                        : m_identState;
}

bool CClientCredits::SetSecureIdent(std::vector<uint8_t> publicKey)
{
	if (publicKey.empty() || publicKey.size() > CreditData::MAX_KEY_SIZE || !m_data.secureIdent.empty()) {
		return false;
	}
	m_publicKey = std::move(publicKey);
	m_identState = IdentState::Needed;
	return true;
}

bool CClientCredits::Verified(const CI2PAddress& dest)
{
	m_identDest = dest;
	m_identState = IdentState::Identified;
	if (!m_data.secureIdent.empty()) {
		return false;
	}
	m_data.secureIdent = m_publicKey;
	if (m_data.downloaded == 0) {
		return false;
	}
	m_data.uploaded = m_data.downloaded = 1; // what a stranger has earned under this hash; the record stays
	return true;
}

void CClientCredits::SetFailed()
{
	if (m_identState == IdentState::Needed) {
		m_identState = IdentState::Failed;
	}
}

void CClientCredits::SetWaitStartTime(const CI2PAddress& dest, std::chrono::milliseconds now)
{
	m_secureWaitTime = m_unsecureWaitTime = now;
	m_waitTimeDest = dest;
}

std::chrono::milliseconds CClientCredits::GetSecureWaitStartTime(
    const CI2PAddress& dest, std::chrono::milliseconds now)
{
	if (!m_secureWaitTime || !m_unsecureWaitTime) {
		SetWaitStartTime(dest, now);
	}
	if (!m_data.secureIdent.empty()) {
		if (GetCurrentIdentState(dest) == IdentState::Identified) {
			return *m_secureWaitTime;
		}
		if (!(dest ==
		        m_waitTimeDest)) { // somebody who can't prove who he is begins anew wherever he comes from
			m_unsecureWaitTime = now;
			m_waitTimeDest = dest;
		}
	}
	return *m_unsecureWaitTime;
}
