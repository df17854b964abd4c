/*
 * Keeps bans by destination, each with its end in uptime.
 */
#include "daemon/net/BanList.h"

#include "daemon/statistics/Statistics.h"

void CBanList::AddBannedClient(const CI2PAddress& dest)
{
	const auto end = m_statistics.GetUptime() + BAN_TIME;
	if (dest.IsValid()) {
		m_bannedList.insert_or_assign(dest, end);
	}
}

bool CBanList::IsBannedClient(const CI2PAddress& dest) const
{
	const auto ban = m_bannedList.find(dest);
	// Compares the time itself, as a ban that is over stays in the map until Process runs.
	return ban != m_bannedList.end() && m_statistics.GetUptime() < ban->second;
}

void CBanList::Process()
{
	const auto now = m_statistics.GetUptime();
	std::erase_if(m_bannedList, [now](const auto& ban) { return ban.second <= now; });
}
