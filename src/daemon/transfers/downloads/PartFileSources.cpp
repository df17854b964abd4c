// The sources of a download, and their blocks.

#include <ctime>
#include <set>
#include <utility>

#include "daemon/files/PartAvailability.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"

using std::chrono::milliseconds;

void CPartFile::Process(milliseconds now, bool isFullPass)
{
	// The rate is summed anew in each call, also in those that are not a full pass.
	m_rate = 0;
	// The loops over sources in this file run over a copy, so that a call may take the source out
	// of the real list without breaking the iteration.
	for (const CClientRef& source : std::set(m_sources.GetSending())) {
		source->Download().WatchTransfer();
		m_rate += source->Download().GetKBpsDown();
	}
	if (isFullPass) {
		m_sourceRound.Process(now);
		m_transfers.sharedfiles->UpdateCopies(*this);
		UpdateAutoDownPriority();
	}
}

// True when some source has a part that we still need, or somebody is sending. With the counts 0,
// 2, 1 and only the middle part complete, the last one decides it.
bool CPartFile::IsSupplied() const
{
	const std::vector<uint16_t>& counts = m_sources.GetPartCounts();
	for (unsigned part = 0; part < counts.size(); ++part) {
		// Bytes that wait in memory for the disk are not missing any more, though they are still
		// gaps, as HasUnsaved shows.
		if (counts[part] > 0 && !m_data.GetMissing().IsComplete(part)) {
			return true;
		}
	}
	return !m_sources.GetSending().empty();
}

bool CPartFile::RemoveSource(CUpDownClient& source)
{
	// His reservations are given up as well, or the blocks would stay with somebody who is no
	// longer a source.
	m_blocks.EndPart(source);
	return m_sources.Remove(source);
}

void CPartFile::CancelTransfers()
{
	for (const CClientRef& source : std::set(m_sources.GetSending())) {
		source->Download().SuspendTransfer();
	}
}

/// Those who have something of a download that runs are asked for that.
void CPartFile::LendSources()
{
	for (const CClientRef& source : std::set(GetSources())) {
		// The result doesn't matter here: whoever has no other download simply stays a source of
		// this one.
		source->Download().SwapToAnotherFile({.ignoreSuspension = true});
	}
}

/// Those who have another download, too, go there.
void CPartFile::RemoveAllSources()
{
	CancelTransfers(); // nobody is swapped while he sends
	const DownloadSide::SwapOptions options{
	    .ignoreNoNeeded = true, .ignoreSuspension = true, .removeCompletely = true};
	for (const CClientRef& source : std::set(GetSources())) {
		// The copy may hold somebody who asks for another file by now, and he must not be swapped
		// away from that.
		if (source->Download().GetRequestFile() != this) {
			continue;
		}
		// Without another download to go to, the source is dropped from the queue altogether.
		if (!source->Download().SwapToAnotherFile(options)) {
			m_transfers.downloadqueue->DropSource(*source);
		} else if (source->IsConnected()) {
			(void)source->Download().AskForDownload(); // the next file comes without a pause
		}
	}
	// These ask for another file at present and have this one only as a further request, so just
	// that request is removed.
	for (const CClientRef& source : std::set(m_sources.GetBusyElsewhere())) {
		source->Download().RemoveRequestForAnotherFile(*this);
	}
}

void CPartFile::UpdateSourcePartCounts(const PartStatus& parts, bool add)
{
	const unsigned before = m_sources.GetAvailablePartCount();
	m_sources.CountParts(parts, GetPartCount(), add);
	// Only the step to full availability counts. With 10 parts, going from 9 available ones to 10
	// sets the time and saves; the next complete source finds 10 before and changes nothing.
	if (before < GetPartCount() && m_sources.GetAvailablePartCount() == GetPartCount()) {
		m_lastSeenComplete = static_cast<uint32_t>(std::time(nullptr));
		SavePartFile();
	}
}

CompleteCopies CPartFile::EstimateCopies(std::vector<uint16_t> reported) const
{
	// A complete file has no use for the counts of its sources; a download adds how often its
	// rarest part is found among them.
	if (!IsPartFile()) {
		return CKnownFile::EstimateCopies(std::move(reported));
	}
	return EstimateCopiesOfDownload(std::move(reported), CountRarestPart(m_sources.GetPartCounts()));
}

std::vector<ByteRange> CPartFile::ReserveBlocks(const CUpDownClient& client, unsigned count)
{
	// While the disk is behind, too: who gets no blocks counts as somebody who has nothing for us.
	return IsRunning() ? m_blocks.Reserve(client, count) : std::vector<ByteRange>();
}

std::vector<ByteRange> CPartFile::FindOverdueBlocks(const CUpDownClient& client, std::size_t count) const
{
	// Unlike ReserveBlocks this changes nothing: the blocks found stay reserved as they were.
	return IsRunning() ? m_blocks.FindOverdue(client, count) : std::vector<ByteRange>();
}

void CPartFile::ReleaseBlock(const ByteRange& block, bool hasSent)
{
	m_blocks.Release(block, hasSent);
	// A block that has fully arrived frees nothing. Only when some of it is still missing is there
	// something for other sources to ask for.
	if (!m_data.GetMissing().IsComplete(block.start, block.end)) {
		m_sourceRound.OnFreeBlocks();
	}
}
