#include "daemon/transfers/downloads/DeadSourceList.h"

#include <algorithm>

#include "daemon/transfers/peers/UpDownClient.h"

namespace {

constexpr std::chrono::hours CLEAN_UP{1};

} // namespace

/// Somebody without a destination is like nobody.
bool CDeadSourceList::Entry::IsSame(const Entry& other) const
{
	return (userDest != 0 && userDest == other.userDest) || (udpDest != 0 && udpDest == other.udpDest) ||
	       (userDest == 0 && udpDest == 0 && other.userDest == 0 && other.udpDest == 0);
}

CDeadSourceList::Entry CDeadSourceList::MakeEntry(const CUpDownClient& source)
{
	return {.userDest = source.GetUserDest().hashCode(), .udpDest = source.GetUDPDest().hashCode()};
}

void CDeadSourceList::AddDeadSource(const CUpDownClient& source, std::chrono::milliseconds now)
{
	if (now - m_lastCleanUp > CLEAN_UP) {
		m_lastCleanUp = now;
		std::erase_if(m_entries, [&](const auto& entry) { return entry.second.end < now; });
	}
	Entry dead = MakeEntry(source);
	dead.end = now + m_deadTime;
	const uint32_t key = source.GetConnectDest().hashCode();
	const auto [first, last] = m_entries.equal_range(key);
	const auto old = std::find_if(first, last, [&](const auto& entry) { return entry.second.IsSame(dead); });
	if (old != last) {
		old->second = dead;
	} else {
		m_entries.emplace(key, dead);
	}
}

bool CDeadSourceList::IsDeadSource(const CUpDownClient& source, std::chrono::milliseconds now) const
{
	const Entry wanted = MakeEntry(source);
	const auto [first, last] = m_entries.equal_range(source.GetConnectDest().hashCode());
	return std::any_of(first, last,
	    [&](const auto& entry) { return entry.second.end > now && entry.second.IsSame(wanted); });
}
