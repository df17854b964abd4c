#include "daemon/transfers/downloads/DownloadBudget.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "prefs/Preferences.h"

std::vector<uint64_t> ShareFairly(uint64_t bytes, std::span<const uint64_t> wishes)
{
	std::vector<std::size_t> byWish(wishes.size());
	std::iota(byWish.begin(), byWish.end(), std::size_t{0});
	std::ranges::sort(byWish, {}, [&](std::size_t i) { return wishes[i]; });
	std::vector<uint64_t> shares(wishes.size());
	std::size_t left = wishes.size();
	for (const std::size_t i : byWish) {
		shares[i] = std::min(wishes[i], bytes / left--);
		bytes -= shares[i];
	}
	return shares;
}

void CDownloadBudget::Share(std::span<const CClientRef> senders, std::chrono::milliseconds now)
{
	constexpr std::chrono::milliseconds SECOND{1'000};
	const uint64_t limit = uint64_t{CPreferences::GetDownloadLimit()} * 1024; // per second
	const std::chrono::milliseconds passed = std::min(now - std::exchange(m_lastTick, now), SECOND);
	m_bytes += limit * static_cast<uint64_t>(passed.count()) / 1000;
	m_unpacked = 0;
	// All who send nothing together leave half of it to the others, who then soon have the rest, too.
	constexpr uint64_t LEAST = 16;
	constexpr uint64_t ENOUGH = 4'096;
	const uint64_t first = std::clamp(limit / (2 * senders.size() + 1), LEAST, ENOUGH);
	std::vector<uint64_t> wishes;
	for (const CClientRef& sender : senders) {
		wishes.push_back(TakeWish(*sender, first));
	}
	m_bytes = std::min(m_bytes, limit); // what nobody has used is soon lost
	const std::vector<uint64_t> shares = ShareFairly(m_bytes, wishes);
	m_shares.clear();
	for (std::size_t i = 0; i < senders.size(); ++i) {
		CClientTCPSocket* socket = senders[i]->GetSocket();
		if (socket != nullptr && limit == 0) {
			socket->DisableDownloadLimit();
		} else if (socket != nullptr) {
			socket->SetDownloadLimit(static_cast<uint32_t>(shares[i]));
			m_shares[senders[i]->GetECID()] = shares[i];
			m_bytes -= shares[i];
		}
	}
}

bool CDownloadBudget::MayUnpack() const
{
	constexpr uint64_t MAX_UNPACKED = 8'000'000; // a small part of a tick's time, but 25 MB/s
	return m_unpacked < MAX_UNPACKED;
}

/// Whoever has used his last share may send twice as much. Takes back what he hasn't used.
uint64_t CDownloadBudget::TakeWish(const CUpDownClient& sender, uint64_t first)
{
	const auto share = m_shares.find(sender.GetECID());
	if (share == m_shares.end() || sender.GetSocket() == nullptr) {
		return first;
	}
	const uint64_t unused = sender.GetSocket()->GetDownloadLimit().value_or(0);
	m_bytes += unused;
	return std::max(first, 2 * (share->second - std::min(share->second, unused)));
}
