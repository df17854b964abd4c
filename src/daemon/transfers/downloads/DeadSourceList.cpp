/*
 * Maps addresses to the time until which they count as dead, and forgets expired ones now and then
 * while adding.
 */
#include "daemon/transfers/downloads/DeadSourceList.h"

#include "daemon/transfers/peers/UpDownClient.h"

void CDeadSourceList::AddDeadSource(const CUpDownClient& source, std::chrono::milliseconds now)
{
	Add(source.GetDest(), now);
}

void CDeadSourceList::Add(const CI2PAddress& source, std::chrono::milliseconds now)
{
	constexpr std::chrono::hours CLEAN_UP{1};
	if (now - m_lastCleanUp > CLEAN_UP) {
		m_lastCleanUp = now;
		// Only saves memory, as IsDeadSource compares the time itself.
		std::erase_if(m_ends, [now](const auto& entry) { return entry.second < now; });
	}
	if (source.IsValid()) {
		// Another failure starts the full time again from now.
		m_ends[source] = now + m_deadTime;
	}
}

void CDeadSourceList::RemoveDeadSource(const CUpDownClient& source)
{
	m_ends.erase(source.GetDest());
}

bool CDeadSourceList::IsDeadSource(const CUpDownClient& source, std::chrono::milliseconds now) const
{
	const auto found = m_ends.find(source.GetDest());
	return found != m_ends.end() && found->second > now;
}
