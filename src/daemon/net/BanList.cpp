#include "daemon/net/BanList.h"

#include "daemon/statistics/Statistics.h"

void CBanList::AddBannedClient(uint32_t hash)
{
	const auto end = m_statistics.GetUptime() + BAN_TIME;
	if (m_bannedList.insert_or_assign(hash, end).second) {
		m_statistics.AddBannedClient();
	}
}

void CBanList::RemoveBannedClient(uint32_t hash)
{
	if (m_bannedList.erase(hash) != 0) {
		m_statistics.RemoveBannedClient();
	}
}

bool CBanList::IsBannedClient(uint32_t hash) const
{
	const auto ban = m_bannedList.find(hash);
	return ban != m_bannedList.end() && m_statistics.GetUptime() < ban->second;
}

void CBanList::Process()
{
	const auto now = m_statistics.GetUptime();
	const std::size_t ended =
	    std::erase_if(m_bannedList, [now](const auto& ban) { return ban.second <= now; });
	for (std::size_t i = 0; i < ended; ++i) {
		m_statistics.RemoveBannedClient();
	}
}
