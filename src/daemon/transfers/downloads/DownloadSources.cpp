/*
 * Keeps the books on a download's sources: who they are, who is sending, what they say of the file
 * and which parts they have. DownloadSide reports each move of a source to OnStateChanged, which
 * keeps the counters, the set of senders and the times when sending ended. From that set and those
 * times come the answers about givers, vain waiting and slow senders. Gifts and opinions meet by
 * address: who has given enough has his opinion marked, and it outlasts those of strangers when
 * room is short.
 */
#include "daemon/transfers/downloads/DownloadSources.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "daemon/files/PartAvailability.h"
#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

/// In his present or last slot. Some have one for us, and send nothing.
bool HasSent(const CClientRef& source)
{
	return source->Download().GetTransfer().HasSent();
}

} // namespace

std::size_t GetManySources()
{
	// With a limit of 300, say, this gives 240; a limit below 5 comes back whole, as the division
	// yields 0.
	const std::size_t limit = CPreferences::MaxSourcesPerFile;
	return limit - limit / 5;
}

void CDownloadSources::Add(CUpDownClient& source)
{
	// The three hours of AreVain begin with the first source, not while there was nobody to send.
	if (m_all->empty()) {
		m_lastSent = source.GetTransfers().Now();
	}
	if (m_all.Change().insert(source.GetRef()).second) {
		source.GetTransfers().network.statistics.AddSourceOrigin(
		    static_cast<uint8_t>(source.GetSourceFrom()));
	}
}

bool CDownloadSources::Remove(CUpDownClient& source)
{
	const bool wasThere = m_all.Change().erase(source.GetRef()) != 0;
	if (wasThere) {
		source.GetTransfers().network.statistics.RemoveSourceOrigin(
		    static_cast<uint8_t>(source.GetSourceFrom()));
	}
	return wasThere;
}

void CDownloadSources::AddDead(const CUpDownClient& source)
{
	m_dead.AddDeadSource(source, source.GetTransfers().Now());
}

bool CDownloadSources::IsDead(const CUpDownClient& source) const
{
	return m_dead.IsDeadSource(source, source.GetTransfers().Now());
}

/// Counts how many stand where, so that nobody has to look at all of them.
void CDownloadSources::OnStateChanged(
    CUpDownClient& source, std::optional<DownloadState> before, std::optional<DownloadState> now)
{
	const auto count = [](std::size_t& counter, bool was, bool is) {
		counter += is && !was ? 1 : 0;
		counter -= was && !is ? 1 : 0;
	};
	// DS_ASKING counts as both valid and idle. The comparisons depend on the order of the
	// enumerators, and a wrong "before" would let a counter drift or wrap below zero.
	const auto isValid = [](std::optional<DownloadState> state) { return state && *state <= DS_ASKING; };
	const auto isIdle = [](std::optional<DownloadState> state) { return state && *state >= DS_ASKING; };
	count(m_valid, isValid(before), isValid(now));
	count(m_idle, isIdle(before), isIdle(now));
	if (!before || !now) {
		OnNews();
	}
	if (now == DS_DOWNLOADING) {
		m_sending.insert(source.GetRef());
	} else if (m_sending.erase(source.GetRef()) != 0) {
		m_ranDry = source.GetTransfers().Now();
		// A slot without data moves m_ranDry only, so that such slots can't put off AreVain.
		m_lastSent = HasSent(source.GetRef()) ? *m_ranDry : m_lastSent;
	}
}

bool CDownloadSources::HasGiver() const
{
	constexpr float LITTLE = 1; ///< kB/s
	return std::ranges::any_of(
	    m_sending, [](const CClientRef& source) { return source->Download().GetKBpsDown() >= LITTLE; });
}

bool CDownloadSources::AreVain(milliseconds now) const
{
	constexpr std::chrono::hours LONG{3};
	return std::ranges::none_of(m_sending, HasSent) && now - m_lastSent > LONG;
}

bool CDownloadSources::MayHaveMoreSoon(milliseconds now) const
{
	constexpr std::chrono::minutes SHORT{15};
	constexpr std::size_t FEW = 10;
	const bool isComing = !m_sending.empty() || (m_ranDry && now - *m_ranDry < SHORT);
	return isComing && m_all->size() <= FEW;
}

CUpDownClient* CDownloadSources::FindSlower(uint32_t speed, const CUpDownClient& asker) const
{
	constexpr std::chrono::seconds FAIR_TIME{30}; // nobody is fast from the first moment on
	const milliseconds now = asker.GetTransfers().Now();
	const auto found = std::ranges::find_if(m_sending, [&](const CClientRef& source) {
		const CTransferRate& rate = source->Download().GetTransfer().GetRate();
		// Takes the first match, not the slowest: one who gives 10 kB/s is passed over unless
		// speed is above 20480 bytes per second, twice his rate.
		return source.Get() != &asker && now - rate.GetStart() > FAIR_TIME &&
		       static_cast<uint32_t>(rate.GetKBps() * 1024 * 2) < speed;
	});
	return found == m_sending.end() ? nullptr : found->Get();
}

void CDownloadSources::TakeOpinion(SourceOpinion opinion)
{
	constexpr std::size_t MAX_OPINIONS = 50;
	std::erase_if(m_opinions, [&](const SourceOpinion& earlier) { return earlier.source == opinion.source; });
	// An empty opinion only withdraws his earlier one.
	if (opinion.said.rating != 0 || !opinion.said.comment.empty()) {
		opinion.hasGiven = m_givers.contains(opinion.source);
		m_opinions.push_back(std::move(opinion));
	}
	if (m_opinions.size() > MAX_OPINIONS) {
		// Searched from the back, so the newest stranger's goes: a 51st opinion from a stranger
		// drops itself. When all have given, the oldest goes.
		const auto stranger =
		    std::ranges::find(m_opinions.rbegin(), m_opinions.rend(), false, &SourceOpinion::hasGiven);
		m_opinions.erase(stranger == m_opinions.rend() ? m_opinions.begin() : std::prev(stranger.base()));
	}
	OnNews();
}

void CDownloadSources::OnGift(const CI2PAddress& giver, uint64_t bytes, uint64_t enough)
{
	// Passes once for each giver, when his sum first reaches enough. He must be in m_givers before
	// TakeOpinion looks there.
	if ((m_gifts[giver] += bytes) < enough || !m_givers.insert(giver).second) {
		return;
	}
	const auto his = std::ranges::find(m_opinions, giver, &SourceOpinion::source);
	if (his != m_opinions.end()) {
		his->hasGiven = true;
		OnNews();
		return;
	}
	const auto source =
	    std::ranges::find(*m_all, giver, [](const CClientRef& each) { return each->GetUserDest(); });
	if (source != m_all->end()) { // strangers may have left no room for his
		TakeOpinion((*source)->Download().GetOpinion());
	}
}

void CDownloadSources::CountParts(const PartStatus& parts, unsigned partCount, bool add)
{
	OnNews();
	m_partCounts.resize(partCount);
	UpdatePartCounts(m_partCounts, parts, add);
	// Counts of 2, 0 and 1 for three parts make two available.
	m_availableParts = partCount - static_cast<unsigned>(std::ranges::count(m_partCounts, 0));
}
