// What a running download does by itself.

#include <algorithm>
#include <ctime>
#include <iterator>
#include <utility>

#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"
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
/// Until others are asked for the hashes of the parts, too.
constexpr std::chrono::minutes HASH_SET_TIME{1};
// How often one is dropped.
constexpr std::chrono::seconds DROP_PAUSE_FULL{60};
constexpr std::chrono::seconds DROP_PAUSE_WITHOUT_PARTS{40};
constexpr std::chrono::minutes SWAP_PAUSE{15};

/// It is so long ago that he was asked.
bool IsDue(const DownloadSide& download, milliseconds pause, milliseconds now)
{
	return !download.GetLastAskedTime() || now - *download.GetLastAskedTime() > pause;
}

} // namespace

void CPartFile::Process(milliseconds now, bool isFullPass)
{
	m_rate = 0;
	for (const CClientRef& source : std::set(m_sources.GetSending())) {
		source->Download().WatchTransfer();
		m_rate += source->Download().GetKBpsDown();
	}
	if (!isFullPass) {
		return;
	}
	m_blocks.LookAtOthers();
	DropVainSource(now);
	const bool hasMoreToAsk = std::exchange(m_hasMoreToAsk, m_parts.HasTrouble());
	for (const CClientRef& source : std::vector(GetSources().begin(), GetSources().end())) {
		if (source->Download().GetRequestFile() == this) { // else one before him has made him go
			ProcessSource(*source, now, hasMoreToAsk);
		}
	}
	ShareSlowBlocks();
	if (m_isAutoSwapA4AF && (!m_lastA4AFSwap || now - *m_lastA4AFSwap > SWAP_PAUSE)) {
		m_lastA4AFSwap = now;
		SwapToThisFile();
	}
	SearchKad(now);
	m_transfers.sharedfiles->UpdateCopies(*this);
	UpdateAutoDownPriority();
}

void CPartFile::ProcessSource(CUpDownClient& source, milliseconds now, bool hasMoreToAsk)
{
	DownloadSide& download = source.Download();
	switch (download.GetDownloadState()) {
	case DS_ONQUEUE:
		if (download.IsRemoteQueueFull() && MayDropSource(DROP_PAUSE_FULL, now) &&
		    GetSourceCount() >= GetManySources()) {
			m_lastSourceDrop = now;
			m_transfers.downloadqueue->DropSource(source);
			return;
		}
		if (MayAsk(source) && IsDue(download, REASK_IN_QUEUE, now)) {
			download.UDPReaskForDownload();
		}
		break;
	case DS_ASKING:
	case DS_REQHASHSET:
		if (IsDue(download, ANSWER_TIME, now)) {
			download.Leave(*this);
		} else if (download.GetDownloadState() == DS_REQHASHSET && IsDue(download, HASH_SET_TIME, now)) {
			OnHashSetOwed();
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
	if (MayAsk(source) && IsDue(download, download.GetAskPause(), now)) {
		(void)download.AskForDownload();
	}
}

/// He had nothing that we lack. That may have changed; else he makes room for others.
void CPartFile::ProcessSourceWithoutParts(CUpDownClient& source, milliseconds now, bool hasMoreToAsk)
{
	DownloadSide& download = source.Download();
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
	if (MayDropSource(DROP_PAUSE_WITHOUT_PARTS, now)) {
		if (download.SwapToAnotherFile({})) {
			m_lastSourceDrop = now;
			return;
		}
		if (GetSourceCount() >= GetManySources()) {
			m_lastSourceDrop = now;
			m_transfers.downloadqueue->DropSource(source);
			return;
		}
	}
	if (m_sources.MayHaveMoreSoon(now) && MayAsk(source) && IsDue(download, REASK_AMONG_FEW, now)) {
		(void)download.AskForDownload();
	} else if (IsDue(download, REASK_WITHOUT_PARTS, now)) {
		download.SetDownloadState(DS_NONE);
	}
}

/// When none of many has sent anything for hours, one of them makes room for others. Chance chooses him: if
/// the oldest always went, nobody would keep his place in a long queue until it is our turn.
void CPartFile::DropVainSource(milliseconds now)
{
	if (!m_sources.AreVain(now) || GetSourceCount() < GetManySources() ||
	    !MayDropSource(DROP_PAUSE_FULL, now)) {
		return;
	}
	std::vector<CClientRef> waiting;
	std::ranges::copy_if(GetSources(), std::back_inserter(waiting),
	    [](const CClientRef& source) { return source->Download().GetDownloadState() == DS_ONQUEUE; });
	if (!waiting.empty()) {
		m_lastSourceDrop = now;
		m_transfers.downloadqueue->DropSource(*waiting[GetRandomUint16() % waiting.size()]);
	}
}

bool CPartFile::MayDropSource(milliseconds pause, milliseconds now) const
{
	return !m_lastSourceDrop || now - *m_lastSourceDrop > pause;
}

/// Near the end all blocks are asked for. Whoever has nothing to do is asked, too, for those of slow sources.
/// They keep their slots: pauses are nothing special, and he may be out of reach.
void CPartFile::ShareSlowBlocks()
{
	const std::set<CClientRef> senders = m_sources.GetSending(); // one that goes may take others with him
	if (senders.empty()) {
		return;
	}
	PartStatus offered;
	offered.setsize(GetPartCount(), false);
	for (const CClientRef& source : GetSources()) {
		const PartStatus& parts = source->Download().GetPartStatus();
		if (source->Download().GetDownloadState() == DS_NONEEDEDPARTS) {
			for (unsigned part = 0; part < std::min(parts.size(), offered.size()); ++part) {
				if (parts.get(part) && !m_blocks.IsLeftToOthers(part, *source)) {
					offered.set(part, true);
				}
			}
		}
	}
	for (const CClientRef& source : senders) {
		source->Download().ShareSlowBlocks(offered);
	}
}

/// Without a server and Kad the user wants to be left alone, but for sources that he has named himself, or
/// that we know from the last run: a download may begin with nothing else.
bool CPartFile::MayAsk(const CUpDownClient& source) const
{
	const SourceOrigin origin = source.GetSourceFrom();
	return m_transfers.IsConnected() ||
	       (m_transfers.network.endpoints.m_networkReady &&
	           (origin == SourceOrigin::Link || origin == SourceOrigin::SourceSeeds));
}

void CPartFile::SwapToThisFile()
{
	for (const CClientRef& source : std::set(m_sources.GetBusyElsewhere())) {
		const CPartFile* other = source->Download().GetRequestFile();
		const DownloadState state = source->Download().GetDownloadState();
		if (other != nullptr && state != DS_DOWNLOADING &&
		    (!other->m_isAutoSwapA4AF || state == DS_NONEEDEDPARTS)) {
			(void)source->Download().SwapToAnotherFile({}, this);
		}
	}
}

bool CPartFile::IsSupplied() const
{
	const std::vector<uint16_t>& counts = m_sources.GetPartCounts();
	for (unsigned part = 0; part < counts.size(); ++part) {
		if (counts[part] > 0 && !m_data.GetMissing().IsComplete(part)) {
			return true;
		}
	}
	return !m_sources.GetSending().empty();
}

/// Only files with few sources are worth a search, or those that get nothing from many: they may only say
/// that they have it.
void CPartFile::SearchKad(milliseconds now)
{
	constexpr std::size_t FEW_SOURCES = 50;
	const std::size_t limit = std::min<std::size_t>(CPreferences::MaxSourcesPerFile * 3 / 4, FEW_SOURCES);
	if (GetSourceCount() < limit || m_sources.GetSending().empty()) {
		m_transfers.downloadqueue->kadSearches.Start(*this, now);
	} else {
		m_transfers.downloadqueue->kadSearches.Stop(*this);
	}
}

void CPartFile::UpdateSourcePartCounts(const PartStatus& parts, bool add)
{
	const unsigned before = m_sources.GetAvailablePartCount();
	m_sources.CountParts(parts, GetPartCount(), add);
	if (before < GetPartCount() && m_sources.GetAvailablePartCount() == GetPartCount()) {
		m_lastSeenComplete = static_cast<uint32_t>(std::time(nullptr));
		SavePartFile();
	}
}

CompleteCopies CPartFile::EstimateCopies(std::vector<uint16_t> reported) const
{
	if (!IsPartFile()) {
		return CKnownFile::EstimateCopies(std::move(reported));
	}
	const std::vector<uint16_t>& counts = m_sources.GetPartCounts();
	const auto rarest = std::ranges::min_element(counts);
	return EstimateCopiesOfDownload(std::move(reported), rarest == counts.end() ? uint16_t{0} : *rarest);
}

std::vector<ByteRange> CPartFile::ReserveBlocks(const CUpDownClient& client, unsigned count)
{
	// While the disk is behind, too: who gets no blocks counts as somebody who has nothing for us.
	return IsPaused() || !IsCollecting() ? std::vector<ByteRange>() : m_blocks.Reserve(client, count);
}

std::vector<ByteRange> CPartFile::FindOverdueBlocks(const CUpDownClient& client, std::size_t count) const
{
	return IsPaused() || !IsCollecting() ? std::vector<ByteRange>() : m_blocks.FindOverdue(client, count);
}

void CPartFile::ReleaseBlock(const ByteRange& block, bool hasSent)
{
	m_blocks.Release(block, hasSent);
	m_hasMoreToAsk |= !m_data.GetMissing().IsComplete(block.start, block.end);
}
