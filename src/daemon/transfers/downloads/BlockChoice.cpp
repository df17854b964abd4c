/*
 * Decides which blocks each source is asked for next and takes them back. Reserve keeps a source
 * on one part until it has no free block for him, then ChoosePart collects candidates among the
 * parts that he offers. A reserved block stays in m_requested until Release, and one that comes
 * back unfinished may be noted in m_waitedFor, from which FindOverdue serves idle sources. Doubts
 * about who spoils a part are compared through a cache that LookAtOthers and the EndPart overloads
 * empty, wholly or in part.
 */
#include "daemon/transfers/downloads/BlockChoice.h"

#include <algorithm>

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartChoice.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "data/FileTypes.h"
#include "data/PartSize.h"
#include "libs/common/RandomPool.h"
#include "prefs/Preferences.h"

using std::chrono::milliseconds;

std::vector<ByteRange> CBlockChoice::Reserve(const CUpDownClient& source, unsigned count)
{
	std::vector<ByteRange> blocks;
	const PartStatus& offered = source.Download().GetPartStatus();
	if (offered.size() == 0) {
		return blocks;
	}
	while (blocks.size() < count) {
		const auto current = m_currentParts.find(source.GetECID());
		if (current == m_currentParts.end()) {
			// A candidate needs a free block, so the next round finds one in the new part and the
			// loop moves on instead of choosing for ever.
			const std::optional<unsigned> next = ChoosePart(source);
			if (!next) {
				break;
			}
			m_parts.OnSenderChosen(*next, source.GetUserDest());
			m_currentParts.emplace(source.GetECID(), *next);
			continue;
		}
		// The part stays his over many calls, so each round checks it against what he offers now.
		const std::optional<ByteRange> block =
		    offered.get(current->second)
		        ? m_requested.FindFreeBlockInPart(m_file.GetData().GetMissing(), current->second)
		        : std::nullopt;
		if (block) {
			m_requested.Add(*block);
			blocks.push_back(*block);
		} else {
			m_currentParts.erase(current);
		}
	}
	return blocks;
}

void CBlockChoice::Release(const ByteRange& block, bool hasSent)
{
	// The block becomes free for Reserve again, whether or not any of it has come.
	m_requested.Remove(block);
	if (m_file.GetData().GetMissing().IsComplete(block.start, block.end)) {
		return;
	}
	// Ends serve as keys because a half-filled block starts later the next time but ends at the
	// same byte. If a source who has sent something gives a block back, the first time only marks
	// it here; the second time, or the first from a silent source, puts it into m_waitedFor.
	const bool isFirstTime = m_givenBack.insert(block.end).second;
	if (!hasSent || !isFirstTime) {
		m_waitedFor.insert(block.end);
	}
}

std::vector<ByteRange> CBlockChoice::FindOverdue(const CUpDownClient& source, std::size_t count) const
{
	const PartStatus& offered = source.Download().GetPartStatus();
	const CGapList& missing = m_file.GetData().GetMissing();
	std::vector<ByteRange> blocks;
	for (const ByteRange& block : m_requested) {
		if (blocks.size() == count || offered.size() == 0) {
			break;
		}
		const auto part = static_cast<unsigned>(block.start / PARTSIZE);
		// Corrupt parts are left out, since they come from one source at a time.
		if (m_waitedFor.contains(block.end) && offered.get(part) && !m_parts.IsCorrupt(part) &&
		    !missing.IsComplete(block.start, block.end)) {
			// Only what is missing is asked for: of a block 0 to 999 whose first 400 bytes are
			// there, 400 to 999. The check above has found a gap in the block, on which the
			// dereference relies.
			blocks.push_back(
			    {.start = std::max(block.start, missing.From(block.start)->start), .end = block.end});
		}
	}
	return blocks;
}

std::optional<unsigned> CBlockChoice::ChoosePart(const CUpDownClient& source) const
{
	constexpr uint64_t PREVIEWED_END = 3'242'665;
	const PartStatus& offered = source.Download().GetPartStatus();
	const std::vector<uint16_t>& counts = m_file.Sources().GetPartCounts();
	const CGapList& missing = m_file.GetData().GetMissing();
	const unsigned type = GetFileTypeIndex(m_file.GetFileName());
	const bool wantsPreview = CPreferences::PreviewPrio && (type == 1 || type == 3); // videos and archives
	const unsigned partCount = m_file.GetPartCount();
	const milliseconds now = source.GetTransfers().Now();
	// On FAT32 and exFAT a file grows only as it is written, and is filled with zeros up to there. If its
	// short last part came first, which seems to be nearly full, the disk would be busy for minutes.
	const bool isInOrder = m_file.GetData().GetNeededSpace() > 0;
	std::vector<PartCandidate> candidates;
	for (unsigned part = 0; part < partCount; ++part) {
		if (!offered.get(part) || missing.IsComplete(part) || m_parts.IsHeld(part, now) ||
		    !m_requested.FindFreeBlockInPart(missing, part) || IsLeftToOthers(part, source)) {
			continue;
		}
		const ByteRange range = missing.RangeOf(part);
		const bool isRequested = m_requested.IsRangeRequested(range);
		// A corrupt part that somebody was already asked for gets no second sender.
		if (isRequested && m_parts.IsCorrupt(part)) {
			continue;
		}
		const uint64_t fullSize = isInOrder ? range.GetLength() : PARTSIZE;
		// The last part but one counts as a border, too, if the last is short. Ends are inclusive,
		// so the difference is one more than the length of the last part: 3,242,664 bytes still
		// qualify, 3,242,665 don't.
		const bool isAtBorder = part == 0 || part + 1 == partCount ||
		                        (part + 2 == partCount && m_file.GetFileSize() - range.end <= PREVIEWED_END);
		// One step of filled is 95 KiB, rounded down: 1,000,000 bytes present give 976 and then
		// 10.
		candidates.push_back({.part = part,
		    .sources = part < counts.size() ? counts[part] : 0U,
		    .filled = static_cast<unsigned>((fullSize - missing.GetGapSize(part)) / 1024 / 95),
		    .isForPreview = wantsPreview && isAtBorder,
		    .isRequested = isRequested});
	}
	// The global function makes the choice, with a random number from 0 to 32767, or 0 when the
	// file has to grow in order.
	return ::ChoosePart(candidates, m_file.GetSourceCount(), isInOrder ? 0 : GetRandomUint16() / 2U);
}

/// Whoever doesn't send yet may only say that he has it: a sender who may be innocent doesn't wait for him.
bool CBlockChoice::IsLeftToOthers(unsigned part, const CUpDownClient& source) const
{
	const milliseconds now = source.GetTransfers().Now();
	const unsigned doubt = m_parts.GetSpoilers().GetDoubt(part, source.GetUserDest(), now);
	if (doubt == 0) {
		return false;
	}
	// Whoever has failed on this part is also compared with those who don't send. Only a smaller
	// doubt counts: with 2 against 2 he may still be asked.
	return FindLeastDoubt(part, m_parts.GetSpoilers().HasFailed(part, source.GetUserDest()), now) < doubt;
}

/// Against those who have the part.
/// @param ofAll also of those who don't send
unsigned CBlockChoice::FindLeastDoubt(unsigned part, bool ofAll, milliseconds now) const
{
	// The entry starts at the greatest value, which stays if nobody suitable has the part, and
	// then nobody is preferred. Later calls get the stored result, whatever their time, until the
	// entry is erased.
	const auto [least, isNew] = m_leastDoubts.try_emplace({part, ofAll}, ~0U);
	if (!isNew) {
		return least->second;
	}
	for (const CClientRef& source : m_file.GetSources()) {
		const PartStatus& parts = source->Download().GetPartStatus();
		const bool isAtHand = ofAll || source->Download().GetDownloadState() == DS_DOWNLOADING;
		if (isAtHand && parts.size() > 0 && parts.get(part)) {
			least->second =
			    std::min(least->second, m_parts.GetSpoilers().GetDoubt(part, source->GetUserDest(), now));
		}
	}
	return least->second;
}

void CBlockChoice::EndPart(const CUpDownClient& source)
{
	// He may count among the senders of many parts, so the doubts of all parts are looked up anew.
	// Blocks that are already reserved stay so until Release.
	m_leastDoubts.clear();
	m_currentParts.erase(source.GetECID());
}

void CBlockChoice::EndPart(const CUpDownClient& source, unsigned part)
{
	// Both variants of this part go, with and without those who don't send; other parts keep their
	// results.
	m_leastDoubts.erase({part, false});
	m_leastDoubts.erase({part, true});
	std::erase_if(m_currentParts,
	    [&](const auto& entry) { return entry.first == source.GetECID() && entry.second == part; });
}

void CBlockChoice::EndPart(unsigned part)
{
	m_leastDoubts.clear();
	std::erase_if(m_currentParts, [part](const auto& entry) { return entry.second == part; });
}
