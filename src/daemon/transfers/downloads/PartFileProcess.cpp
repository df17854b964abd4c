// What a running download does by itself, and which blocks it asks for.

#include <algorithm>
#include <ctime>
#include <random>

#include "daemon/prefs/Preferences.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartChoice.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "data/FileTypes.h"
#include "data/PartSize.h"

using std::chrono::milliseconds;

namespace {

// How often sources are asked, by where we stand with them.
constexpr std::chrono::seconds REASK_IN_QUEUE{280};
constexpr std::chrono::seconds REASK{300};
constexpr std::chrono::seconds REASK_WITHOUT_PARTS{600};
// How often one is dropped.
constexpr std::chrono::seconds DROP_PAUSE_FULL{60};
constexpr std::chrono::seconds DROP_PAUSE_WITHOUT_PARTS{40};
constexpr std::chrono::minutes SWAP_PAUSE{15};

unsigned Random()
{
	static std::minstd_rand generator{std::random_device()()};
	return std::uniform_int_distribution<unsigned>(0, 32'767)(generator);
}

bool HasManySources(std::size_t count)
{
	return static_cast<double>(count) >= 0.8 * CPreferences::MaxSourcesPerFile;
}

} // namespace

uint32_t CPartFile::Process(uint32_t rateFactor, milliseconds now, bool isFullPass)
{
	m_rate = 0;
	if (!isFullPass) {
		for (const CClientRef& source : std::set(m_sendingSources)) {
			m_rate += source->Download().SetDownloadLimit(rateFactor);
		}
		return static_cast<uint32_t>(m_rate * 1024);
	}
	for (const CClientRef& source : std::vector(m_SrcList->begin(), m_SrcList->end())) {
		if (source->Download().GetRequestFile() == this) { // else one before him has made him go
			ProcessSource(*source, rateFactor, now);
		}
	}
	if (m_isAutoSwapA4AF && (!m_lastA4AFSwap || now - *m_lastA4AFSwap > SWAP_PAUSE)) {
		m_lastA4AFSwap = now;
		SwapToThisFile();
	}
	SearchKad(now);
	UpdateAutoDownPriority();
	m_data.ReleaseWhenIdle();
	return static_cast<uint32_t>(m_rate * 1024);
}

void CPartFile::ProcessSource(CUpDownClient& source, uint32_t rateFactor, milliseconds now)
{
	DownloadSide& download = source.Download();
	const auto isDue = [&](milliseconds pause) {
		return !download.GetLastAskedTime() || now - *download.GetLastAskedTime() > pause;
	};
	const auto mayDrop = [&](milliseconds pause) {
		return !m_lastSourceDrop || now - *m_lastSourceDrop > pause;
	};
	switch (download.GetDownloadState()) {
	case DS_DOWNLOADING:
		m_rate += download.SetDownloadLimit(rateFactor);
		return;
	case DS_ONQUEUE:
		if (download.IsRemoteQueueFull() && mayDrop(DROP_PAUSE_FULL) && HasManySources(m_SrcList->size())) {
			m_lastSourceDrop = now;
			DropSource(source);
			return;
		}
		if (m_transfers.IsConnected() && isDue(REASK_IN_QUEUE)) {
			download.UDPReaskForDownload();
		}
		break;
	case DS_NONEEDEDPARTS:
		if (mayDrop(DROP_PAUSE_WITHOUT_PARTS)) {
			if (download.SwapToAnotherFile({})) {
				m_lastSourceDrop = now;
				return;
			}
			if (HasManySources(m_SrcList->size())) {
				m_lastSourceDrop = now;
				DropSource(source);
				return;
			}
		}
		if (isDue(REASK_WITHOUT_PARTS)) {
			download.SetDownloadState(DS_NONE);
		}
		return;
	case DS_CONNECTING:
	case DS_TOOMANYCONNS:
	case DS_NONE:
		break;
	default:
		return;
	}
	if (m_transfers.IsConnected() && isDue(REASK)) {
		(void)download.AskForDownload();
	}
}

void CPartFile::SwapToThisFile()
{
	for (const CClientRef& source : std::set(*m_A4AFSrcList)) {
		const CPartFile* other = source->Download().GetRequestFile();
		const DownloadState state = source->Download().GetDownloadState();
		if (other != nullptr && state != DS_DOWNLOADING &&
		    (!other->m_isAutoSwapA4AF || state == DS_NONEEDEDPARTS)) {
			(void)source->Download().SwapToAnotherFile({}, this);
		}
	}
}

/// Only files with few sources are worth a search.
void CPartFile::SearchKad(milliseconds now)
{
	constexpr std::size_t FEW_SOURCES = 50;
	const std::size_t limit = std::min<std::size_t>(CPreferences::MaxSourcesPerFile * 3 / 4, FEW_SOURCES);
	if (m_SrcList->size() < limit) {
		m_transfers.downloadqueue->StartKadSearch(*this, now);
	} else {
		m_transfers.downloadqueue->StopKadSearch(*this);
	}
}

void CPartFile::UpdateSourcePartCounts(const PartStatus& parts, bool add)
{
	m_partSourceCounts.resize(GetPartCount());
	if (parts.size() != GetED2KPartCount()) {
		return; // he means another file
	}
	for (unsigned part = 0; part < m_partSourceCounts.size(); ++part) {
		uint16_t& count = m_partSourceCounts[part];
		if (parts.get(part) && (add || count > 0)) {
			count = static_cast<uint16_t>(add ? count + 1 : count - 1);
		}
	}
	const auto available = static_cast<unsigned>(
	    m_partSourceCounts.size() - static_cast<std::size_t>(std::ranges::count(m_partSourceCounts, 0)));
	if (available == GetPartCount() && m_partsAvailable < available) {
		m_lastSeenComplete = static_cast<uint32_t>(std::time(nullptr));
		SavePartFile();
	}
	m_partsAvailable = available;
}

std::vector<ByteRange> CPartFile::GetNextRequestedBlock(const CUpDownClient& client, unsigned count)
{
	std::vector<ByteRange> blocks;
	const PartStatus& offered = client.Download().GetPartStatus();
	if (!IsReadyForData() || offered.size() != GetED2KPartCount()) {
		return blocks;
	}
	while (blocks.size() < count) {
		const auto current = m_currentParts.find(client.GetECID());
		if (current != m_currentParts.end()) {
			if (const auto block =
			        m_requestedBlocks.FindFreeBlockInPart(m_data.GetMissing(), current->second)) {
				m_requestedBlocks.Add(*block);
				blocks.push_back(*block);
				continue;
			}
			m_currentParts.erase(current);
		}
		const std::optional<unsigned> next = ChoosePart(offered);
		if (!next) {
			break;
		}
		m_currentParts[client.GetECID()] = *next;
	}
	return blocks;
}

std::optional<unsigned> CPartFile::ChoosePart(const PartStatus& offered) const
{
	constexpr uint64_t PREVIEWED_END = 3'242'665;
	const CGapList& missing = m_data.GetMissing();
	const unsigned type = GetFileTypeIndex(GetFileName());
	const bool wantsPreview = CPreferences::PreviewPrio && (type == 1 || type == 3); // videos and archives
	const unsigned partCount = GetPartCount();
	std::vector<PartCandidate> candidates;
	for (unsigned part = 0; part < partCount; ++part) {
		if (!offered.get(part) || missing.IsComplete(part) ||
		    !m_requestedBlocks.FindFreeBlockInPart(missing, part)) {
			continue;
		}
		const ByteRange range = missing.RangeOf(part);
		const bool isAtBorder = part == 0 || part + 1 == partCount ||
		                        (part + 2 == partCount && GetFileSize() - range.end <= PREVIEWED_END);
		candidates.push_back({.part = part,
		    .sources = part < m_partSourceCounts.size() ? m_partSourceCounts[part] : 0U,
		    .filled = static_cast<unsigned>((PARTSIZE - missing.GetGapSize(part)) / 1024 / 95),
		    .isForPreview = wantsPreview && isAtBorder,
		    .isRequested = m_requestedBlocks.IsRangeRequested(range)});
	}
	return ::ChoosePart(candidates, m_SrcList->size(), Random());
}
