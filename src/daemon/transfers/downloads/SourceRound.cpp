#include "daemon/transfers/downloads/SourceRound.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>
#include <vector>

#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "libs/common/RandomPool.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

namespace {

// How often sources are asked, by where we stand with them.
constexpr std::chrono::seconds REASK_IN_QUEUE{280};
constexpr std::chrono::seconds REASK_WITHOUT_PARTS{600};
constexpr std::chrono::minutes REASK_AMONG_FEW{1};
/// For whoever keeps the connection, but doesn't say what he has of the file.
constexpr std::chrono::minutes ANSWER_TIME{10};
/// Others say within seconds what they have.
constexpr std::chrono::minutes USUAL_ANSWER_TIME{1};
/// Until others are asked for the hashes of the parts, too.
constexpr std::chrono::minutes HASH_SET_TIME{1};
// How often one is dropped.
constexpr std::chrono::seconds DROP_PAUSE_FULL{60};
constexpr std::chrono::seconds DROP_PAUSE_WITHOUT_PARTS{40};
constexpr std::chrono::minutes SWAP_PAUSE{15};

bool HasPassed(milliseconds pause, const std::optional<milliseconds>& since, milliseconds now)
{
	return !since || now - *since > pause;
}

/// How long the senders of each part may take, by who else has it and has nothing to do.
PartPatience GetPatience(const CPartFile& file, const CBlockChoice& blocks)
{
	constexpr std::chrono::seconds SOON{60};
	// A corrupt part has one sender. A stranger who takes it from him may spoil it again, and then the next
	// one. This is twice what a block takes through a slot of the usual 2 kB/s.
	constexpr std::chrono::seconds SOON_FOR_STRANGERS{180};
	PartPatience patience(file.GetPartCount());
	for (const CClientRef& source : file.GetSources()) {
		if (source->Download().GetDownloadState() != DS_NONEEDEDPARTS) {
			continue;
		}
		const PartStatus& parts = source->Download().GetPartStatus();
		const bool hasGiven = file.Sources().HasGiven(source->GetUserDest());
		for (unsigned part = 0; part < std::min<std::size_t>(parts.size(), patience.size()); ++part) {
			if (!parts.get(part) || blocks.IsLeftToOthers(part, *source)) {
				continue;
			}
			if (hasGiven || !file.GetParts().IsCorrupt(part)) {
				patience[part] = SOON;
			} else if (patience[part].count() == 0) {
				patience[part] = SOON_FOR_STRANGERS;
			}
		}
	}
	return patience;
}

} // namespace

void CSourceRound::Process(milliseconds now)
{
	m_blocks.LookAtOthers();
	DropVain(now);
	const bool hasMoreToAsk = std::exchange(m_hasMoreToAsk, m_file.GetParts().GetSpoilers().AreThereAny());
	for (const CClientRef& source : std::vector(m_file.GetSources().begin(), m_file.GetSources().end())) {
		if (source->Download().GetRequestFile() == &m_file) { // else one before him has made him go
			ProcessSource(*source, now, hasMoreToAsk);
		}
	}
	ShareSlowBlocks();
	if (m_file.IsAutoSwapA4AF() && HasPassed(SWAP_PAUSE, m_lastSwap, now)) {
		m_lastSwap = now;
		SwapToThisFile();
	}
	SearchKad(now);
}

void CSourceRound::ProcessSource(CUpDownClient& source, milliseconds now, bool hasMoreToAsk)
{
	DownloadSide& download = source.Download();
	const auto isDue = [&](milliseconds pause) { return HasPassed(pause, download.GetLastAskedTime(), now); };
	switch (download.GetDownloadState()) {
	case DS_ONQUEUE:
		if (download.IsRemoteQueueFull() && MayDrop(DROP_PAUSE_FULL, now)) {
			Drop(source, now);
			return;
		}
		if (MayAsk(source) && isDue(REASK_IN_QUEUE)) {
			download.UDPReaskForDownload();
		}
		break;
	case DS_ASKING:
		if (isDue(USUAL_ANSWER_TIME) && download.LeaveSilentStream()) {
			return;
		}
		[[fallthrough]];
	case DS_REQHASHSET:
		if (isDue(ANSWER_TIME)) {
			download.Leave(m_file);
		} else if (download.GetDownloadState() == DS_REQHASHSET && isDue(HASH_SET_TIME)) {
			m_file.OnHashSetOwed();
		}
		return;
	case DS_NONEEDEDPARTS:
		ProcessSourceWithoutParts(source, now, hasMoreToAsk);
		return;
	case DS_CONNECTING:
	case DS_TOOMANYCONNS:
	case DS_NONE:
		break;
	default:
		return;
	}
	if (MayAsk(source) && isDue(download.GetAskPause())) {
		(void)download.AskForDownload();
	}
}

/// He had nothing that we lack. That may have changed; else he makes room for others.
void CSourceRound::ProcessSourceWithoutParts(CUpDownClient& source, milliseconds now, bool hasMoreToAsk)
{
	DownloadSide& download = source.Download();
	const auto isDue = [&](milliseconds pause) { return HasPassed(pause, download.GetLastAskedTime(), now); };
	if (hasMoreToAsk && download.GetPartStatus().size() > 0 && m_blocks.HasAnyFor(source)) {
		if (source.IsConnected()) {
			download.AskForSlot();
		} else if (MayAsk(source)) {
			(void)download.AskForDownload();
		} else {
			download.SetDownloadState(DS_NONE);
		}
		return;
	}
	if (HasPassed(DROP_PAUSE_WITHOUT_PARTS, m_lastDrop, now) && download.SwapToAnotherFile({})) {
		m_lastDrop = now;
		return;
	}
	if (MayDrop(DROP_PAUSE_WITHOUT_PARTS, now)) {
		Drop(source, now);
		return;
	}
	if (m_file.Sources().MayHaveMoreSoon(now) && MayAsk(source) && isDue(REASK_AMONG_FEW)) {
		(void)download.AskForDownload();
	} else if (isDue(REASK_WITHOUT_PARTS)) {
		download.SetDownloadState(DS_NONE);
	}
}

/// Without a server and Kad the user wants to be left alone, but for sources that he has named himself, or
/// that we know from the last run: a download may begin with nothing else.
bool CSourceRound::MayAsk(const CUpDownClient& source) const
{
	const SourceOrigin origin = source.GetSourceFrom();
	return m_transfers.IsConnected() ||
	       (m_transfers.network.endpoints.m_networkReady &&
	           (origin == SourceOrigin::Link || origin == SourceOrigin::SourceSeeds));
}

/// There are many, and nobody had to go a moment ago.
bool CSourceRound::MayDrop(milliseconds pause, milliseconds now) const
{
	return m_file.GetSourceCount() >= GetManySources() && HasPassed(pause, m_lastDrop, now);
}

void CSourceRound::Drop(CUpDownClient& source, milliseconds now)
{
	m_lastDrop = now;
	m_transfers.downloadqueue->DropSource(source);
}

/// When none of many has sent anything for hours, one of them makes room for others. Chance chooses him: if
/// the oldest always went, nobody would keep his place in a long queue until it is our turn.
void CSourceRound::DropVain(milliseconds now)
{
	if (!m_file.Sources().AreVain(now) || !MayDrop(DROP_PAUSE_FULL, now)) {
		return;
	}
	std::vector<CClientRef> waiting;
	std::ranges::copy_if(m_file.GetSources(), std::back_inserter(waiting),
	    [](const CClientRef& source) { return source->Download().GetDownloadState() == DS_ONQUEUE; });
	if (!waiting.empty()) {
		Drop(*waiting[GetRandomUint16() % waiting.size()], now);
	}
}

/// Near the end all blocks are asked for. Whoever has nothing to do is asked, too, for those of slow sources.
/// They keep their slots: pauses are nothing special, and he may be out of reach.
void CSourceRound::ShareSlowBlocks()
{
	const std::set<CClientRef> senders = m_file.Sources().GetSending(); // who goes may take others with him
	if (senders.empty()) {
		return;
	}
	const PartPatience patience = GetPatience(m_file, m_blocks);
	for (const CClientRef& source : senders) {
		source->Download().ShareSlowBlocks(patience);
	}
}

void CSourceRound::SwapToThisFile()
{
	for (const CClientRef& source : std::set(m_file.Sources().GetBusyElsewhere())) {
		const CPartFile* other = source->Download().GetRequestFile();
		const DownloadState state = source->Download().GetDownloadState();
		if (other != nullptr && (!other->IsAutoSwapA4AF() || state == DS_NONEEDEDPARTS)) {
			(void)source->Download().SwapToAnotherFile({.ignoreSuspension = true, .target = &m_file});
		}
	}
}

/// Only files with few sources are worth a search, or those that get nothing from many: they may only say
/// that they have it. Those whom we have yet to reach don't count, since somebody may have invented them.
void CSourceRound::SearchKad(milliseconds now)
{
	constexpr std::size_t FEW_SOURCES = 50;
	const std::size_t limit = std::min<std::size_t>(CPreferences::MaxSourcesPerFile * 3 / 4, FEW_SOURCES);
	if (m_file.Sources().GetCurrentCount() < limit || !m_file.Sources().HasGiver()) {
		m_transfers.downloadqueue->kadSearches.Start(m_file, now);
	} else {
		m_transfers.downloadqueue->kadSearches.Stop(m_file);
	}
}
