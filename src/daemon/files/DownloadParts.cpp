#include "daemon/files/DownloadParts.h"

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "daemon/files/HashedFile.h"
#include "daemon/files/KnownFile.h"
#include "daemon/files/PartData.h"
#include "data/SizeText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

void CDownloadParts::Init(const std::vector<uint16_t>& doubtful)
{
	m_parts.assign(m_file.GetPartCount(), {});
	for (unsigned part = 0; part < m_parts.size(); ++part) {
		const bool isDoubtful = std::ranges::find(doubtful, part) != doubtful.end();
		const bool isThere = m_data.GetGaps().IsComplete(part);
		m_parts[part].isUnchecked = isThere && (isDoubtful || !HasHashSet());
		m_parts[part].isCorrupt = !isThere && isDoubtful;
	}
}

std::vector<uint16_t> CDownloadParts::GetDoubtful() const
{
	std::vector<uint16_t> doubtful;
	for (uint16_t part = 0; part < m_parts.size(); ++part) {
		if (m_parts[part].isCorrupt || (m_parts[part].isUnchecked && HasHashSet())) {
			doubtful.push_back(part);
		}
	}
	return doubtful;
}

bool CDownloadParts::HasHashSet() const
{
	return m_file.GetHashList().size() == m_file.GetED2KPartHashCount();
}

ByteRange CDownloadParts::RangeOf(unsigned part) const
{
	return m_data.GetGaps().RangeOf(part);
}

bool CDownloadParts::IsProved(unsigned part) const
{
	return m_data.GetGaps().IsComplete(part) && !(part < m_parts.size() && m_parts[part].isUnchecked);
}

bool CDownloadParts::HasProved() const
{
	for (unsigned part = 0; part < m_parts.size(); ++part) {
		if (IsProved(part)) {
			return true;
		}
	}
	return false;
}

BitVector CDownloadParts::GetProved() const
{
	BitVector proved;
	proved.setsize(m_file.GetED2KPartCount(), false);
	for (unsigned part = 0; part < proved.size(); ++part) {
		proved.set(part, IsProved(part));
	}
	return proved;
}

bool CDownloadParts::IsDone() const
{
	return m_data.GetGaps().size() == 0 &&
	       (!HasHashSet() || std::ranges::none_of(m_parts, &Part::isUnchecked));
}

// --- What comes in

void CDownloadParts::OnReceived(const ByteRange& range, const CI2PAddress& sender)
{
	m_senders.TransferredData(range.start, range.end, sender);
}

bool CDownloadParts::OnWritten()
{
	const std::set<unsigned> written = m_data.TakeChangedParts();
	for (const unsigned part : written) {
		if (m_data.GetGaps().IsComplete(part)) {
			m_parts[part].isUnchecked = true;
		} else if (m_parts[part].isCorrupt) {
			m_parts[part].mayBeRescued = true;
		}
	}
	return !written.empty();
}

void CDownloadParts::DoubtAll()
{
	for (unsigned part = 0; part < m_parts.size(); ++part) {
		m_parts[part].isUnchecked = m_data.GetGaps().IsComplete(part);
	}
}

// --- What it is worth

std::optional<unsigned> CDownloadParts::TakePartToCheck(std::chrono::milliseconds now)
{
	/// Hashing costs ten megabytes of reading, and each new byte may be the one that makes the part right.
	constexpr std::chrono::seconds RESCUE_PAUSE{5};
	const auto find = [this](bool Part::*isDue) -> std::optional<unsigned> {
		const auto found = std::ranges::find(m_parts, true, isDue);
		return found == m_parts.end() ? std::nullopt : std::optional(found - m_parts.begin());
	};
	if (const std::optional<unsigned> part = find(&Part::isRecoverable)) {
		return part;
	}
	if (!HasHashSet()) {
		return std::nullopt; // they are proved when it comes, or all at once when the file is complete
	}
	if (const std::optional<unsigned> part = find(&Part::isUnchecked)) {
		return part;
	}
	const std::optional<unsigned> candidate = find(&Part::mayBeRescued);
	if (!candidate || !CPreferences::ICH || now - m_lastRescue < RESCUE_PAUSE) {
		return std::nullopt;
	}
	m_lastRescue = now;
	m_parts[*candidate].mayBeRescued = false;
	return candidate;
}

CDownloadParts::Judgement CDownloadParts::OnPartHashed(unsigned part, const HashedPart& actual)
{
	if (m_parts[part].isRecoverable) {
		RecoverBlocks(part, actual.blocks);
		return {};
	}
	Judgement judgement{.verdict = JudgePart(m_file, part, actual.hash), .suspects = {}};
	if (judgement.verdict == PartVerdict::Good) {
		OnRight(part);
		judgement.suspects = m_senders.OnRightPart(RangeOf(part), actual.blocks);
	} else if (judgement.verdict == PartVerdict::Corrupt && m_data.GetGaps().IsComplete(part)) {
		m_senders.OnWrongPart(RangeOf(part), actual.blocks);
		judgement.needsTree = OnWrong(part);
	} else {
		judgement.verdict = PartVerdict::Unknown; // what is missing may make it right
	}
	return judgement;
}

void CDownloadParts::OnRight(unsigned part)
{
	const wxString name = m_file.GetFileName().GetPrintable();
	const uint32_t saved = m_data.GetGaps().GetGapSize(part);
	if (saved > 0) {
		m_data.Accept(RangeOf(part));
		++m_rescued;
		AddLogLine(CFormat(_("ICH: Recovered corrupted part %i for %s -> Saved bytes: %s")) % part % name %
		               FormatByteCount(saved),
		    LOG_CRITICAL);
	} else {
		LOG_DEBUG(LogCategory::PartFile, CFormat("Finished part %u of '%s'") % part % name);
	}
	if (m_parts[part].isRecovered) {
		LOG_DEBUG(LogCategory::AichRecovery, CFormat("Processing AICH Recovery data: The part (%u) got "
		                                             "completed while recovering and MD4 agrees") %
		                                         part);
	}
	m_parts[part] = {};
}

/// Returns whether the hash tree may help.
bool CDownloadParts::OnWrong(unsigned part)
{
	constexpr unsigned MAX_RECOVERIES = 3;
	AddLogLine(
	    CFormat(_("Downloaded part %i is corrupt in file: %s")) % part % m_file.GetFileName().GetPrintable(),
	    LOG_CRITICAL);
	m_data.Discard(RangeOf(part));
	m_lostBytes += RangeOf(part).GetLength();
	const Part before =
	    std::exchange(m_parts[part], {.isCorrupt = true, .wrongTimes = m_parts[part].wrongTimes + 1});
	if (before.isRecovered) {
		LOG_DEBUG(LogCategory::AichRecovery,
		    CFormat("Processing AICH Recovery data: The part (%u) got completed while recovering - but MD4 "
		            "says it corrupt! Setting hashset to error state, deleting part") %
		        part);
		m_file.GetAICHHashSet().SetStatus(AICHSET_ERROR); // it is the tree of another file
		return false;
	}
	// A tree that is wrong about one block would have it fetched for ever.
	return m_parts[part].wrongTimes % (MAX_RECOVERIES + 1) != 0;
}

void CDownloadParts::Hold(unsigned part, std::chrono::milliseconds until)
{
	if (m_parts[part].heldUntil.count() == 0) {
		m_parts[part].heldUntil = until;
	}
}

bool CDownloadParts::HasHeld(std::chrono::milliseconds now) const
{
	return std::ranges::any_of(m_parts, [now](const Part& part) { return part.heldUntil > now; });
}

void CDownloadParts::OnTreeAvailable(unsigned part)
{
	if (part >= m_parts.size() || !m_parts[part].isCorrupt) {
		return;
	}
	if (m_data.GetGaps().IsComplete(part)) {
		LOG_DEBUG(LogCategory::AichRecovery,
		    CFormat("Processing AICH Recovery data: The part (%u) is already complete, canceling") % part);
		return;
	}
	m_parts[part].isRecoverable = true;
}

void CDownloadParts::RecoverBlocks(unsigned part, const std::vector<CAICHHash>& actual)
{
	const ByteRange range = RangeOf(part);
	uint64_t goodBytes = 0;
	for (const ByteRange& block : FindGoodBlocks(m_file.GetAICHHashSet().GetRoot(), range, actual)) {
		m_data.Accept(block);
		goodBytes += block.GetLength();
	}
	m_parts[part] = {.isUnchecked = m_data.GetGaps().IsComplete(part),
	    .isRecovered = goodBytes == range.GetLength(), // else a block that has come meanwhile may be wrong
	    .wrongTimes = m_parts[part].wrongTimes};
	AddLogLine(LogCategory::AichRecovery,
	    CFormat("AICH successfully recovered %s of %s from part %u for %s") % FormatByteCount(goodBytes) %
	        FormatByteCount(range.GetLength()) % part % m_file.GetFileName().GetPrintable(),
	    LOG_CRITICAL);
}

bool CDownloadParts::OnAllHashed(const HashedFile& actual)
{
	const std::vector<PartVerdict> verdicts = JudgeParts(m_file, actual);
	bool isGood = true;
	const auto discard = [&](unsigned part) {
		m_data.Discard(RangeOf(part));
		isGood = false;
	};
	for (unsigned part = 0; part < m_parts.size(); ++part) {
		const bool isThere = m_data.GetGaps().IsComplete(part);
		m_parts[part].isUnchecked = isThere && verdicts[part] == PartVerdict::Unknown;
		if (verdicts[part] == PartVerdict::Good) {
			m_parts[part].isCorrupt = false;
			if (!isThere) {
				AddLogLine(CFormat(_("Found completed part (%i) in %s")) % (part + 1) %
				           m_file.GetFileName().GetPrintable());
				m_data.Accept(RangeOf(part));
			}
		} else if (isThere && verdicts[part] == PartVerdict::Corrupt) {
			LogFoundCorrupt(part, actual);
			discard(part);
		}
	}
	if (m_data.GetGaps().size() == 0 && m_parts.back().isUnchecked) {
		m_parts.back().isUnchecked = false; // something is wrong, and nobody can tell what
		discard(static_cast<unsigned>(m_parts.size() - 1));
	}
	return isGood;
}

void CDownloadParts::LogFoundCorrupt(unsigned part, const HashedFile& actual) const
{
	const unsigned hashCount = m_file.GetED2KPartHashCount();
	const CMD4Hash partHash = part < actual.partHashes.size() ? actual.partHashes[part] : CMD4Hash();
	AddLogLine(
	    CFormat(wxPLURAL("Found corrupted part (%d) in %d part file %s - FileResultHash |%s| FileHash |%s|",
	        "Found corrupted part (%d) in %d parts file %s - FileResultHash |%s| FileHash |%s|", hashCount)) %
	    (part + 1) % hashCount % m_file.GetFileName().GetPrintable() %
	    (hashCount == 0 ? actual.fileHash : partHash).Encode() %
	    (hashCount == 0 ? m_file.GetFileHash() : m_file.GetPartHash(part)).Encode());
}
