#include "daemon/transfers/downloads/TransferRate.h"

#include <algorithm>

namespace {

constexpr float PERIOD = 10; ///< seconds

} // namespace

void CTransferRate::Start(std::chrono::milliseconds now)
{
	m_kBps = 0;
	m_bytes = 0;
	m_start = m_lastUpdate = now;
}

void CTransferRate::Update(std::chrono::milliseconds now)
{
	constexpr float SHORTEST = 0.01F;
	if (m_bytes == 0) {
		return;
	}
	const std::chrono::milliseconds passed = now - m_lastUpdate;
	const float seconds = std::max(std::chrono::duration<float>(passed).count(), SHORTEST);
	const float rate = static_cast<float>(m_bytes) / 1024 / seconds;
	m_kBps = seconds >= PERIOD ? rate : ((PERIOD - seconds) * m_kBps + seconds * rate) / PERIOD;
	m_duration += passed;
	m_bytes = 0;
	m_lastUpdate = now;
}

bool CTransferRate::IsSilent(std::chrono::milliseconds now) const
{
	return m_bytes == 0 && std::chrono::duration<float>(now - m_lastUpdate).count() >= PERIOD;
}
